// The system information as a text for people.
#pragma once

#include <string>

#include "system/system_info.h"

std::string formatSysInfoReport(const SystemInfo& info, const char* prefix = "");
void logSysInfoReport(const SystemInfo& info);
