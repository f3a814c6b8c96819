/*
 * Holds the vocabulary of each archive family as constant tables and hands out the fitting one by
 * archive type. A LetterWord turns the family's letter into the engine's, and a SwitchWord turns
 * the beginning of a switch into an Effect with an optional word. A CommandLanguage ties both
 * tables together with the rules for unknown letters and for what holds by default. It refers to
 * the tables through spans, so they have to live as long as the program, which constants at this
 * level do.
 */
#include "engine/api/command_words.h"

namespace {

using enum Effect;

// "e" is missing on purpose of the table's fallback: as an unknown letter it ends up as 'l', the
// otherLetter of this language.
constexpr LetterWord zipLetters[] = {{'x', 'x', ""}, {'t', 't', ""}, {'l', 'l', ""},
                                     {'z', 'c', ""}, {'n', 'n', ""}, {'A', 'A', ""}};
// "-gm" has to stand before "-g", or a wish for no message boxes would be read as the switch "-g".
constexpr SwitchWord zipSwitches[] = {{"--i", NoProgress, ""}, {"-gm", NoMessages, ""}, {"-g", Switch, "-g"},
                                      {"-i", Progress, ""},    {"-j", Switch, "-j"},    {"-k", TellPassword, ""},
                                      {"-o", All, ""},         {"-P", Password, ""},    {"-q", Nothing, ""},
                                      {"-t", Switch, "-stl"}};

// 'u' and 'a' both add, but "newer" makes the overwrite rule Newer. 'e' is 'x' with "-j".
constexpr LetterWord lzhLetters[] = {{'a', 'a', ""}, {'u', 'a', "newer"}, {'x', 'x', ""}, {'e', 'x', "-j"},
                                     {'t', 't', ""}, {'l', 'l', ""},      {'v', 'l', ""}, {'d', 'd', ""},
                                     {'n', 'n', ""}, {'c', 'c', ""},      {'A', 'A', ""}, {'j', 'j', ""}};
// "-a1" and "-x" remove a switch instead of giving one: the standing "-g", and the "-j" that the
// letter 'e' brings. "-jyo" is caught by "-jy", since only the beginning is compared.
constexpr SwitchWord lzhSwitches[] = {{"-a1", Without, "-g"}, {"-gm", NoMessages, ""}, {"-h", SwitchWithRest, "-h="},
                                      {"-ji", Nothing, ""},   {"-jm", Method, ""},     {"-jy", Ask, ""},
                                      {"-l", Method, ""},     {"-n", NoProgress, ""},  {"-t", Switch, "-stl"},
                                      {"-x", Without, "-j"},  {"-y2", AskUpdate, ""},  {"-yo", Ask, ""},
                                      {"-z", Store, ""}};

constexpr LetterWord cabLetters[] = {{'a', 'a', ""}, {'x', 'x', ""}, {'e', 'x', "-j"}, {'l', 'l', ""},
                                     {'t', 't', ""}, {'d', 'd', ""}, {'n', 'n', ""},   {'A', 'A', ""}};
// With SwitchWithRest the remainder is put behind the given word: "-v:1423" becomes "-v=1423", and
// a bare "-zs" becomes "-z=" with nothing behind it.
constexpr SwitchWord cabSwitches[] = {
    {"-gm", NoMessages, ""},       {"-g", Switch, "-g"},         {"-i", NoProgress, ""},
    {"-j", Switch, "-j"},          {"-k", Nothing, ""},          {"-ml:", Lzx, ""},
    {"-ms", Switch, "-mm=None"},   {"-mz", Switch, "-mm=MSZIP"}, {"-o", All, ""},
    {"-q", NoMessages, ""},        {"-t", Switch, "-stl"},       {"-v:", SwitchWithRest, "-v="},
    {"-zs", SwitchWithRest, "-z="}};

constexpr LetterWord rarLetters[] = {{'x', 'x', ""}, {'e', 'x', "-j"}, {'t', 't', ""}};
constexpr SwitchWord rarSwitches[] = {{"-gm", NoMessages, ""}, {"-g", Switch, "-g"}, {"-o", All, ""},
                                      {"-p", Password, ""},    {"-P", Password, ""}, {"-q", NoProgress, ""},
                                      {"-u", All, ""}};

constexpr LetterWord sevenZipLetters[] = {{'a', 'a', ""},   {'u', 'a', "newer"}, {'x', 'x', ""},
                                          {'e', 'x', "-j"}, {'t', 't', ""},      {'l', 'l', ""},
                                          {'v', 'l', ""},   {'d', 'd', ""},      {'n', 'n', ""}};
// Order decides here. "-m0=LZMA" must meet "-m0=" to become "-mm=LZMA"; the general "-m" behind it
// would leave "-m0=LZMA", while it rightly carries "-mx=9" over. "--confirm-overwrite=1" stands
// before the form for other values, which asks. The word "-tzip" is compared literally in
// commands.cpp when an archive is added to, so both places must keep the same spelling.
constexpr SwitchWord sevenZipSwitches[] = {{"--confirm-overwrite=1", All, ""},
                                           {"--confirm-overwrite=", Ask, ""},
                                           {"--display-dialog=0", NoProgress, ""},
                                           {"--use-directory=0", Switch, "-j"},
                                           {"--use-directory=1", Without, "-j"},
                                           {"-hide", NoProgress, ""},
                                           {"-m0=", SwitchWithRest, "-mm="},
                                           {"-mcl=", Nothing, ""},
                                           {"-mcu=", Nothing, ""},
                                           {"-m", SwitchWithRest, "-m"},
                                           {"-P", Password, ""},
                                           {"-p", Password, ""},
                                           {"-r-", Switch, "-j"},
                                           {"-r0", Trees, ""},
                                           {"-sfx", SwitchWithRest, "-sfx="},
                                           {"-stl", Switch, "-stl"},
                                           {"-t7z", Switch, "-t7z"},
                                           {"-tzip", Switch, "-tzip"},
                                           {"-y", All, ""}};

constexpr LetterWord discLetters[] = {{'x', 'x', ""}, {'e', 'x', "-j"}, {'t', 't', ""}, {'l', 'l', ""}};
constexpr SwitchWord discSwitches[] = {
    {"-gm", NoMessages, ""}, {"-g", Switch, "-g"}, {"-i", NoProgress, ""}, {"-j", Switch, "-j"}, {"-o", All, ""}};

constexpr LetterWord dgcaLetters[] = {{'a', 'a', ""}, {'l', 'l', ""}, {'m', 'm', ""},
                                      {'e', 'x', ""}, {'x', 'x', ""}, {'k', 't', ""}};
// Just the password is picked out; other switches such as "-v" go on unchanged, because this
// language passes them to another program.
constexpr SwitchWord dgcaSwitches[] = {{"-P", Password, ""}, {"-p", Password, ""}};

constexpr CommandLanguage zip{zipLetters, 'l', zipSwitches, ""};
// "-g" and overwriting hold from the start for this family, so its texts need a word to get rid of
// them.
constexpr CommandLanguage lzh{lzhLetters, 'l', lzhSwitches, "-g", true};
constexpr CommandLanguage cab{cabLetters, 'U', cabSwitches, ""};
// The zero refuses unknown letters, so a text with 'l' gives no command at all.
constexpr CommandLanguage rar{rarLetters, 0, rarSwitches, ""};
constexpr CommandLanguage sevenZip{sevenZipLetters, 'l', sevenZipSwitches, ""};
constexpr CommandLanguage disc{discLetters, 'l', discSwitches, ""};
constexpr CommandLanguage dgca{dgcaLetters, 'l', dgcaSwitches, "", false, true};

}  // namespace

// The result points to a constant and is never to be freed. Callers must check for null.
const CommandLanguage* commandLanguage(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::Lzh:
            return &lzh;
        case ArchiveTypeCode::Zip:
            return &zip;
        // Tar texts are read with the 7-Zip words; the sevenZip tables serve both types.
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::SevenZip:
            return &sevenZip;
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
            return &cab;
        case ArchiveTypeCode::Dgca:
            return &dgca;
        case ArchiveTypeCode::Rar:
            return &rar;
        case ArchiveTypeCode::Iso:
            return &disc;
        default:
            // Types without a language, such as ZipWrite and Ace, make parseCommandText return
            // nothing.
            return nullptr;
    }
}
