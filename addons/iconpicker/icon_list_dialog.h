#pragma once

#include <cstddef>
#include <functional>
#include <optional>

#include "common/modules/icons.h"

class QWidget;

using IconAt = std::function<std::optional<IconGroup>(size_t index)>;

// Lists the icons of a file with a picture of the selected one. The number of the chosen one; nothing when cancelled.
std::optional<size_t> AskIcon(QWidget* owner, size_t count, size_t selected, const IconAt& iconAt);
