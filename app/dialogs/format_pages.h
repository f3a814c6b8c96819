#pragma once

#include <QWidget>
#include <vector>

#include "app/archiver/operation.h"

class QCheckBox;
class QVBoxLayout;
class SfxKindBox;

// A page of the creation dialog: the choices of a format that differ from one archive to the next. What a page does not
// offer comes from the format's settings, which its button opens.
class FormatPage : public QWidget {
    Q_OBJECT

public:
    virtual CompressFormat format() const = 0;
    virtual void choose(CompressFormat format) = 0;  // one of the page's own
    virtual void reload() = 0;                       // from the settings
    virtual void addTo(ArcChoices& choices) const = 0;
    virtual void encrypt(bool) {}  // ticks the box; formats without encryption have none
    virtual bool encrypts() const { return false; }
    virtual void store() const {}                   // the kind of self-extractor, which others look up
    virtual bool canSort() const { return false; }  // whether files go in by name
    virtual bool canTest() const { return true; }
    virtual bool longTar() const { return false; }

signals:
    void formatChanged();

protected:
    FormatPage();
    void add(QWidget* part);
    void addSettingsButton();  // the last part

    // The box that makes a self-extractor, and which one; neither is shown where no module is installed.
    struct SelfExtractor {
        QCheckBox* box;
        SfxKindBox* kinds;
        void choose(bool on) const;
        void reload() const;
        void addTo(ArcChoices& choices) const;
        void store() const;
    };
    SelfExtractor addSelfExtractor(int box, int kinds, ArchiveTypeCode type);

private:
    QVBoxLayout* m_parts;
};

struct FormatFamily {
    const char *title, *extension;
    FormatPage* page;
};
// In the order of the tabs; RAR and DGCA only where their programs are. gz and its kin pack a single file as it is, and
// are called so then.
std::vector<FormatFamily> MakeFormatPages(bool oneFile);

// The single pages, for MakeFormatPages.
FormatPage* MakeLzhPage();
FormatPage* MakeZipPage();
FormatPage* MakeCabPage();
FormatPage* MakeTarPage(bool oneFile);
FormatPage* MakeDgcaPage();
FormatPage* MakeRarPage();
FormatPage* MakeSevenZipPage();
