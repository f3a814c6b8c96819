/*
 * Checks that a label for a whole row passes its access letter on to the field that is the row's
 * focus proxy.
 */
#include "app/widgets/parts.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <memory>

TEST(Parts, TheLetterOfALabelLeadsToTheFieldInARow) {
    auto* field = new QLineEdit;
    const std::unique_ptr<QWidget> row(Row({field, new QCheckBox}));
    row->setFocusProxy(field);
    const std::unique_ptr<QLabel> label(LabelFor("パスワード(&A):", row.get()));
    EXPECT_EQ(label->buddy(), field);
}
