#pragma once

#include <string_view>

// Whether an old name that the Japanese code page explains is a Thai one: "เอกสาร" reads as "猩｡ﾊﾒﾃ".
bool IsThaiName(std::string_view name);
