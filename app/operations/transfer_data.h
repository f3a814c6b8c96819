#pragma once

#include <QMimeData>
#include <functional>
#include <string>
#include <vector>

#include "app/operations/transfer.h"

// Entries on the clipboard or under the mouse. This window takes the Transfer; other programs see files, which lie in
// its private folder. That goes with the data, or some time later when another program may still be copying from it.
class TransferData : public QMimeData {
    Q_OBJECT

public:
    TransferData(Transfer transfer, const std::vector<std::string>& files);
    ~TransferData() override;

    const Transfer& transfer() const { return m_transfer; }
    void setLent() { m_isLent = true; }  // another program got the files
    // Where nothing tells when the mouse is released, the files are made when somebody first asks for them.
    void makeWhenRead(std::function<void()> make) { m_make = std::move(make); }

protected:
    QVariant retrieveData(const QString& type, QMetaType preferred) const override;

private:
    const Transfer m_transfer;
    bool m_isLent = false;
    mutable std::function<void()> m_make;
};

// What was dropped or lies on the clipboard: entries of ours or files of the disk. Neither: nothing for an archive.
Transfer ReadTransfer(const QMimeData& data);
bool HoldsTransfer(const QMimeData* data);
