#pragma once

#include <span>
#include <string_view>

#include "common/archives/kinds.h"

// The languages of command texts: what letters and switches of each family mean in the engine's own words.
enum class Effect {
    Nothing,
    Switch,
    SwitchWithRest,
    Without,
    All,
    Ask,
    AskUpdate,
    Trees,
    Password,
    TellPassword,
    NoMessages,
    NoProgress,
    Progress,
    Method,
    Lzx,
    Store
};

struct LetterWord {
    char text, letter;
    std::string_view adds;  // a switch, or "newer"
};
struct SwitchWord {
    std::string_view text;  // its beginning; longer ones stand before shorter ones
    Effect effect;
    std::string_view gives;
};
struct CommandLanguage {
    std::span<const LetterWord> letters;
    char otherLetter;  // 0: the text is refused
    std::span<const SwitchWord> switches;
    std::string_view standing;    // a switch that holds unless a word takes it away
    bool overwrites = false;      // without a word about it
    bool passesSwitches = false;  // to another program
};

const CommandLanguage* commandLanguage(ArchiveTypeCode type);
