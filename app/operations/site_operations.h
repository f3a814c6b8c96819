#pragma once

#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/sites/ftp_site.h"

class CKAVORODoc;
class QWidget;

// What is done with sites beyond the commands that they share with archives.

// Sends files and folders into the site's upload folder, named as they are below `baseFolder` or, without one, by
// themselves. Shows the log when the settings want it. False: not everything is there, and the user has been told.
bool StartFtpUpload(QWidget* owner, CMyFtp site, const std::vector<std::string>& files, const std::string& baseFolder,
                    ArcOperation& operation);

// These two work on the shown site, and without names on its shown folder.
void CompareWithLocalFiles(CKAVORODoc& document, QWidget* owner, std::vector<ArcName> names);
void ShowSiteProperties(CKAVORODoc& document, std::vector<ArcName> names);
