#pragma once

#include <QAbstractButton>

// The small cross with which tabs are closed, for other places.
class CloseButton : public QAbstractButton {
    Q_OBJECT

public:
    CloseButton(const QString& name, QWidget* parent = nullptr);
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
};
