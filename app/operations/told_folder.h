#pragma once

#include <QObject>
#include <QString>
#include <semaphore>

class QWidget;
class TransferData;
class TransferFolder;

// KDE's file manager and desktop wait one second for dragged files, and for the whole drag there are none when that was
// too short. Where the data offers it, they don't take files at the drop: they tell the folder, and the program brings
// its files there itself. One of these accompanies such a drag.
class ToldFolder : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.kde.ark.DndExtract")

public:
    explicit ToldFolder(TransferData& data);  // gets the offer

    // After the drag: a path, or a URL of KDE. Empty: others have got the data.
    QString place();

public slots:
    Q_SCRIPTABLE void extractSelectedFilesTo(const QString& place);

private:
    QString m_place;
    bool m_isAccepted = false;  // the offer; a folder follows, if only after the end of the drag
    std::binary_semaphore m_told{0};
};

// Brings what was made for the drag to the told place, and asks about what is there already. Failures have been told.
void BringToPlace(QWidget* owner, const QString& place, TransferFolder& made);
