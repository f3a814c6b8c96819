#pragma once

#include <QDialog>
#include <string>

class QCheckBox;
class QLineEdit;
class QSlider;

// Confirms the recompression of Office documents. OK stores the picture settings, which the work then reads.
class CJPegConfirmComp : public QDialog {
    Q_OBJECT

public:
    CJPegConfirmComp(QWidget* owner, const std::string& folder);

    const std::string& folder() const { return m_folder; }
    bool opensFolder() const;

protected:
    void accept() override;

private:
    std::string m_folder;
    QLineEdit* m_field;
    QCheckBox *m_open, *m_toShownSize, *m_zopfli;
    QSlider *m_quality, *m_ratio;
};
