// Libraries of the host that the process has loaded, by their names on Windows. Elsewhere there are none.
#pragma once

bool isModuleLoaded(const char* module);
// Null without the module or the function.
void (*functionOfModule(const char* module, const char* name))();
