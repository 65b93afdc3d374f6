// What a unit is: type, addresses, versions, role.
#pragma once

#include "subject.h"

KELVANE_SUBJECT(identity)

// "a.b.c.d" into four bytes.
bool parseVersion(std::string_view text, uint8_t* out);
std::string versionText(const uint8_t* version);
// The model's name with its variant, "Kelvane Wren v7".
std::string modelText(int32_t type);
