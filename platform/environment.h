// What the process finds around it: environment variables, and the folder for temporary files. Texts are UTF-8.
#pragma once

#include <optional>
#include <string>

// None when it does not exist.
std::optional<std::string> environmentVariable(const char* name);
std::string temporaryFolder();
