/*
 * Gives the controls of the dialogs fixed int constants, in a namespace for each dialog or group
 * of pages. The code that builds a control passes its constant to a helper such as Numbered or
 * IconButton. A number is unique within its namespace but not across them: 1006 is Pattern in
 * DateFormatControl and Size in VolumeSizeControl. So a search by number has to start from the
 * right dialog, and a new constant must be checked against the others that can stand in the same
 * window.
 */
#pragma once

// The numbers of the controls in this folder's dialogs. A control's number is its objectName, by which tests find it.

namespace CompressControl {
// Besides the buttons of makeFolderButtons, Folder, Name and NameMenu are given out in makeFields.
constexpr int Help = 1026, SortByName = 1571, BelowFolder = 1640, OneEach = 1858, Exclude = 1723, NewerOnly = 1007,
              OpenAfter = 1085, RemoveSources = 1086, RemoveForGood = 1334, TestAfter = 1087, SplitAfter = 1200,
              KeepActions = 1331, KeepFormat = 1332, Folder = 1314, Name = 1333, NameMenu = 1572, FormatTabs = 1292,
              NextFormat = 1343, ShowFormats = 1329, CommonOptions = 1092, Up = 1239, Desktop = 1238, Documents = 1237,
              SourceFolder = 1272, Browse = 1293;
}  // namespace CompressControl

namespace FormatPageControl {
// None of these numbers occurs in CompressControl, so controls of both sets can be told apart
// within one window. Keep it so when adding one.
constexpr int Settings = 1639, Lh0 = 1060, Lh5 = 1061, Lh6 = 1062, Lh7 = 1063, LzhSfx = 1296, LzhSfxKind = 1687,
              ZipLevel = 1305, ZipEncrypt = 1298, ByEngine = 1612, BySevenZip = 1613, ZipSfx = 1615, ZipSfxKind = 1884,
              CabLevel = 1312, CabVolumes = 1270, VolumeSize = 1313, MsZip = 1463, Lzx = 1464, CabStored = 1462,
              CabSfx = 1608, CabSfxKind = 1268, TarLevel = 1096, Tar = 1299, TarGz = 1300, TarBz2 = 1301,
              TarLzma = 1303, TarXz = 1302, TarZst = 1304, ShortEnding = 1525, LongEnding = 1526, DgcaEncrypt = 1499,
              DgcaPassword = 1500, DgcaKeyFile = 1501, RarSfx = 1545, RarLevel = 1560, RecoveryPercent = 1029,
              RarEncrypt = 1541, Recovery = 1556, RarVolumes = 1546, PauseBetweenVolumes = 1619, Solid = 1566,
              Lock = 1567, LevelLabel = 1360, SevenZipSfx = 1573, SevenZipSfxKind = 1713, SevenZipLevel = 1579,
              PackHeader = 1578, SevenZipEncrypt = 1711;
}  // namespace FormatPageControl

namespace FormatChoiceControl {
// The numbers do not follow the order of the names: TarLzma is 1125 and TarXz 1124. Do not count
// from one format to the next.
constexpr int Lzh = 1113, Zip = 1115, SevenZip = 1119, Cab = 1117, Rar = 1118, Dgca = 1120, Tar = 1121, TarGz = 1122,
              TarBz2 = 1123, TarLzma = 1125, TarXz = 1124, TarZst = 1126, Encrypt = 1160, Remember = 1588,
              Settings = 1172, Question = 1147;
}  // namespace FormatChoiceControl

namespace VolumeSizeControl {
// Disk1440 has the number of TestAfter in CompressControl, 1087, so the two sets do not mix.
constexpr int Unit = 1645, Size = 1006, OwnSize = 1027, Disk720 = 1022, Disk1250 = 1088, Disk1440 = 1087;
}  // namespace VolumeSizeControl

namespace DateFormatControl {
// ShowExample, 1230, is ShowInTree in ExtractControl and EditUnpacked in FormatSettingControl.
constexpr int Close = 8, Pattern = 1006, Example = 1518, ShowExample = 1230, Help = 1991;
}  // namespace DateFormatControl

namespace PickerControl {
// RemoveSources has the same number as in CompressControl.
constexpr int Take = 1718, Cancel = 1719, RemoveSources = 1086;
}  // namespace PickerControl

namespace ExtractControl {
// Up, Desktop and Documents have the numbers they have in CompressControl, and ArchiveFolder has
// that of SourceFolder there, 1272.
constexpr int FreeSpace = 1247, Folder = 1001, MakeFolder = 1041, WithoutNumber = 1504, ConfirmOverwrite = 1002,
              Flat = 1259, NextVolumes = 1166, OpenAfter = 1009, TreeFollows = 1234, Tree = 1229, MoveArchive = 1262,
              MoveTo = 1265, Up = 1239, ShowInTree = 1230, Desktop = 1238, Documents = 1237, ArchiveFolder = 1272,
              NewFolder = 1233, RenameFolder = 1231, DeleteFolder = 1232, ClearHistory = 1003, ArchiveGroup = 1268;
}  // namespace ExtractControl

namespace QuickExtractControl {
// The names recur from ExtractControl with other numbers: Folder is 1006 here and 1001 there.
constexpr int MakeFolder = 1782, OpenAfter = 1461, Folder = 1006, Icon = 1171;
}  // namespace QuickExtractControl

namespace FolderNameControl {
// Task shares 1147 with Question in FormatChoiceControl.
constexpr int Name = 1006, Parent = 1861, Task = 1147, Icon = 1095;
}  // namespace FolderNameControl

namespace FormatSettingControl {
// Apart from Encrypt, which is 1451 in ZipSettingControl too, no number here recurs in the setting
// namespaces below.
constexpr int Help = 9, Count = 1029, ThreadRange = 1961, StoreSomeUnpacked = 1465, EditUnpacked = 1230,
              UseDefaultPassword = 1460, DefaultPassword = 1459, Encrypt = 1451, EncryptNames = 1712, Recovery = 1556;
}  // namespace FormatSettingControl

namespace ZipSettingControl {
// BZip2, Lzma and Xz equal Bz2, Lzma and Xz in TarSettingControl, but Zstd is 1685 and Zst there
// 1970.
constexpr int Deflate = 1679, Deflate64 = 1680, BZip2 = 1681, Ppmd = 1682, Lzma = 1683, Xz = 1684, Zstd = 1685,
              EmptyFolders = 1461, ExactTimes = 1774, SymbolicLinks = 2008, OfficeAsZip = 1888, UnpackedPatterns = 1006,
              ByEngine = 1612, BySevenZip = 1613, Level = 1096, Encrypt = 1451, ZipCrypto = 1690, Aes128 = 1692,
              Aes256 = 1694, PlainFolders = 1462, SfxKind = 1001;
}  // namespace ZipSettingControl

namespace LzhCabSettingControl {
// EmptyFolders is 1189 here, but 1461 in the zip, 7z, tar and rar settings.
constexpr int Lh0 = 1060, Lh5 = 1061, Lh6 = 1062, Lh7 = 1063, HeaderLevel = 1636, EmptyFolders = 1189,
              UnpackedPatterns = 1006, MsZip = 1463, Lzx = 1464, Stored = 1462, Level = 1096, LzhSfxKind = 1687,
              CabSfxKind = 1001;
}  // namespace LzhCabSettingControl

namespace SevenZipSettingControl {
// Level, Solid, PackHeader and SfxKind repeat the numbers that these choices have in
// FormatPageControl.
constexpr int Level = 1579, Method = 1580, Solid = 1566, PackHeader = 1578, TypeSwitches = 1643, Switches = 1642,
              EmptyFolders = 1461, CreationTimes = 1960, SortByType = 1962, SfxKind = 1713;
}  // namespace SevenZipSettingControl

namespace TarSettingControl {
// CreationTimes is 1462 here and 1960 in SevenZipSettingControl; 1462 is PlainFolders for zip.
constexpr int Zopfli = 3900, Level = 1096, Tar = 1009, Gz = 1012, Bz2 = 1681, Lzma = 1683, Xz = 1684, Zst = 1970,
              Gnu = 1527, Posix = 1528, PaxHeaders = 1948, ShortEnding = 1525, LongEnding = 1526, EmptyFolders = 1461,
              CreationTimes = 1462, SymbolicLinks = 2008, HardLinks = 2009;
}  // namespace TarSettingControl

namespace RarSettingControl {
// Level equals RarLevel in FormatPageControl, 1560, but Solid is 1554 here and 1566 there.
constexpr int Program = 1006, Browse = 1293, Rar5 = 1951, Dictionary = 1563, Level = 1560, Solid = 1554,
              Multimedia = 1557, EmptyFolders = 1461, SymbolicLinks = 2008, HardLinks = 2009, UnpackedPatterns = 1008,
              Switches = 1642, ShowSwitches = 1720, Owners = 1558;
}  // namespace RarSettingControl

namespace DgcaSettingControl {
// KeyFile has 1461, the number of EmptyFolders in four other setting namespaces.
constexpr int Program = 1869, BrowseProgram = 1868, Solid = 1454, Stored = 1452, UnpackedPatterns = 1008,
              Encrypt = 1455, ByPassword = 1458, ByKeyFile = 1457, KeyFile = 1461, BrowseKeyFile = 1293;
}  // namespace DgcaSettingControl
