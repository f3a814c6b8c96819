#pragma once

#include "app/frame/command_table.h"

class CMainFrame;

// The answers to the conditions of the command table, in its words.
CommandTable::Conditions ConditionsOf(CMainFrame& window);
