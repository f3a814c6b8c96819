#pragma once

#include <vector>

#include "app/sites/ftp_site.h"

class QWidget;

// The logins of all sites are enciphered with one master password, which is held in memory only. Without one no login
// is stored. All of this belongs to the window's thread.

bool HasSealedLogins();  // among the stored sites
bool HoldsFtpMasterPassword();
void ForgetFtpMasterPassword();

// Asks for the master password when stored logins need one that is not held. False when the user cancels; who gives up
// after a wrong one goes on without it.
bool UnlockFtpLogins(QWidget* owner);
// Fills the user name, the password and the key file of a site that was loaded. False when the user cancels.
bool ReadSiteCredentials(QWidget* owner, CMyFtp& site);
// Stores a login that the user has corrected while connecting, if the site's password is stored at all.
void StoreCorrectedLogin(CMyFtp corrected);
// Enciphers the site's login for SaveFtpSite. Without a master password what was sealed before stays.
void SealSiteCredentials(CMyFtp& site);

// Lets the user set the master password, or change it for all stored sites together. The logins of `loaded`, which may
// not be stored yet, are sealed anew too.
void OnMasterPassword(QWidget* owner, const std::vector<CMyFtp*>& loaded, bool masked);
