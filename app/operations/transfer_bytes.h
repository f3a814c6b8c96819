#pragma once

#include <QByteArray>
#include <optional>

#include "app/operations/transfer.h"

// Entries on their way from one window of this program to another, which takes them out of their archive itself.
QByteArray TransferToBytes(const Transfer& transfer);
// Nothing for what another version has made.
std::optional<Transfer> TransferFromBytes(const QByteArray& bytes);
