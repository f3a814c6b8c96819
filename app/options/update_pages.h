#pragma once

class SettingsPage;

// The pages of the group "自動アップデート".
SettingsPage* MakeUpdatePage();         // 1073: when to check, and what happens to a download
SettingsPage* MakeProxyPage();          // 1100
SettingsPage* MakeUpdateDetailsPage();  // 1103: libraries on one tab, the program on the other

namespace ProxyControl {
constexpr int Use = 1401, FromSystem = 1402, Host = 1403, Port = 1404, User = 1405, Password = 1406, Cache = 1407,
              TimeOut = 1408;
}
