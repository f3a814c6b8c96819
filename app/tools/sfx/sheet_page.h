#pragma once

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>
#include <functional>
#include <string>
#include <vector>

#include "app/tools/sfx/build_options.h"

// A page of the self-extractor's sheet. Its controls write into the options at once, and after each change all pages
// show the options again, so that no page needs to know another.
class SfxSheetPage : public QWidget {
    Q_OBJECT

public:
    SfxSheetPage(QString title, const char* helpTopic);

    void fill();
    void onFill(std::function<void()> show) { m_fills.push_back(std::move(show)); }
    void add(QWidget* part) { m_parts->insertWidget(m_parts->count() - 1, part); }
    void addNote(const QString& text);

    // The values must live as long as the page.
    QCheckBox* box(int number, const QString& text, bool& value);
    QLineEdit* field(int number, std::string& value, size_t most);
    QComboBox* editableList(int number, const QStringList& items, std::string& value, size_t most);
    QPushButton* button(int number, const QString& text, const std::function<void()>& work);

    const QString title;
    const char* const helpTopic;

signals:
    void changed();

private:
    void bind(QLineEdit* edit, std::string& value, size_t most);

    QVBoxLayout* m_parts;
    std::vector<std::function<void()>> m_fills;
};

SfxSheetPage* MakeSfxBasicPage(CBudSfxSetOpt& build);
SfxSheetPage* MakeSfxAutoInstallPage(CBudSfxSetOpt& build);
SfxSheetPage* MakeSfxIconPage(CBudSfxSetOpt& build);
SfxSheetPage* MakeSfxVersionPage(CBudSfxSetOpt& build);
