#pragma once

// The control numbers of the menus' items, which are the same in the options and in the installer's dialog.
namespace MenuBox {
constexpr int QuickExtract = 1016, MakeArchive = 1017, ConvertZip = 1059, Open = 1020, Test = 1246, Split = 1034,
              Setup = 1261, List = 1037, Decode = 1058, Hash = 1420, Office = 1539, Repair = 1419, Upload = 1421,
              Expand = 1422, SubMenu = 1286;
constexpr int ExtractHere = 1015, CreateHere = 1018, HereFormats = 1521, DefaultHere = 1520, Link = 1060;
constexpr int SendToSplit = 1039, DesktopItems = 1004, FixedCommands = 1066;
}  // namespace MenuBox
