/*
 * Encodes each name in both codings and checks that the sign of the result tells which one it was,
 * with 0 for plain ASCII.
 */
#include "common/text/japanese_coding.h"

#include <gtest/gtest.h>

#include "common/text/coding.h"

TEST(JapaneseCoding, IsToldByTheLettersThatNamesHave) {
    constexpr int shiftJis = 932, eucJp = 51932;
    for (const char* name : {"写真", "議事録_莉子", "渡邊", "神﨑", "髙橋①", "メモ", "ｺﾋﾟｰﾘｽﾄ", "ﾊﾟｰﾙ･ﾊｰﾊﾞｰ"}) {
        EXPECT_LT(LikelierEucJp(EncodeText(name, shiftJis)), 0) << name;
        EXPECT_GT(LikelierEucJp(EncodeText(name, eucJp)), 0) << name;
    }
    EXPECT_EQ(LikelierEucJp("a.txt"), 0);
}
