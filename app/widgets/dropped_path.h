#pragma once

#include <functional>

class QLineEdit;
class QString;

// What is dropped on the field of a path is given as a path; by itself the field would insert an address between its
// letters. What is of the wrong kind, more than one path, or a folder out of an archive changes nothing.
enum class PathKind { File, Folder };
void TakeDroppedPath(QLineEdit* field, PathKind kind, std::function<void(const QString& path)> take);
