// Texts of Windows are UTF-16, those of the library UTF-8.
#pragma once

#include <string>
#include <string_view>

std::wstring wide(std::string_view text);
std::string narrow(std::wstring_view text);
