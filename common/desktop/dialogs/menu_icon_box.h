#pragma once

#include <QSpinBox>
#include <QWidget>

// Chooses the icon of the fixed commands' menu by its number (ShellExt/Icon) and shows it.
class MenuIconBox : public QWidget {
public:
    explicit MenuIconBox(int spinNumber);
    void load();
    void store() const;
    QSpinBox* spin() const { return m_spin; }

private:
    QSpinBox* m_spin;
};
