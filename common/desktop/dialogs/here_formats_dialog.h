#pragma once

#include <cstdint>
#include <optional>

class QWidget;

// "追加メニュー設定": the formats of the menu "ここに書庫を作成". Stores them at OK and gives their bits.
std::optional<uint32_t> AskHereFormats(QWidget* owner);
