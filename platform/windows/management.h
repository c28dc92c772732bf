// The system's management interface, which can take seconds to answer.
#pragma once

#include "platform/machine.h"

// Connects the calling thread, which alone may use the tables and let them go. None when a step fails.
WmiTables connectManagement(Machine::WmiStep& failure);
// Comes first. A program that ends while a thread asks waits for that: Wine crashes when it has to stop it.
void endManagementInOrder();
// Whether the calling thread may ask the system for what takes long. The program waits for that, too.
bool mayAsk();
