#pragma once

#include <QWidget>
#include <cstdint>
#include <functional>
#include <string>

class QPushButton;
class QSpinBox;

// The size of the pieces: a number, its unit, and menus with the sizes of media and of the drives that are plugged in.
class PieceSizeBox : public QWidget {
    Q_OBJECT

public:
    // The drive that holds `destination` is marked in its menu.
    explicit PieceSizeBox(std::function<std::string()> destination);

    void proposeFor(uint64_t fileSize);  // which also decides between what units the button switches
    uint64_t bytes() const;              // as typed: may be less than a piece must have
    void setBytes(uint64_t bytes);       // rounded down; in a smaller unit where the present one is too large

signals:
    void changed();

private:
    void setSize(uint64_t count, uint64_t unit);
    void OnUnitButton();
    QPushButton* makeMediaButton();
    QPushButton* makeDriveButton();
    void askDriveSize(const std::string& root);

    const std::function<std::string()> m_destination;
    QSpinBox* m_count;
    QPushButton* m_unitButton;
    uint64_t m_unit = 0, m_fileSize = 0;
};
