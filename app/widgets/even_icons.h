#pragma once

#include <QStyledItemDelegate>

// For lists whose icons come in several sizes: all take the same room, so that the texts stand in line.
class EvenIcons : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        const QSize room = option->decorationSize;
        QStyledItemDelegate::initStyleOption(option, index);
        option->decorationSize = room;
    }
};
