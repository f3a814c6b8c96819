#pragma once

#include <string>
#include <vector>

class ArcEntryMap;
class SelectionStays;
struct StoredFiles;
struct Transfer;

// Where each of the files is in the archive, once they have been stored in `folder` there. An entry that had a file's
// name already may have given it another one.
std::vector<std::string> PlacesOf(const std::vector<std::string>& files, const StoredFiles& stored,
                                  const std::string& folder);

// To whoever wanted to move something that could not be stored.
void TellThatOriginalsStay();

// Once the files of a transfer have been stored: tells what stays, and selects what has arrived. `before` lists the
// target as it was. Gives each file's place in the archive; nothing when none has arrived.
std::vector<std::string> ShowStored(const Transfer& transfer, const std::vector<std::string>& files,
                                    const StoredFiles& stored, const ArcEntryMap& before,
                                    const SelectionStays& selectionStays);
