/*
 * Draws each character in two steps, first one of the allowed sets and then a character of that
 * set, both with the system's random numbers, so the size of a set has no influence on how often
 * it is chosen.
 */
#include "app/security/password_generator.h"

#include <QRandomGenerator>
#include <algorithm>
#include <string_view>
#include <vector>

namespace {

constexpr int longest = 128;

struct Set {
    int kind;
    std::string_view characters;
};
// Each with the same chance, digits twice as often.
constexpr Set sets[] = {
    {PasswordLetters, "ABCDEFGHIJKLMNOPQRSTUVWXYZ"},
    {PasswordLetters, "abcdefghijklmnopqrstuvwxyz"},
    {PasswordDigits, "0123456789"},
    {PasswordDigits, "0123456789"},
    {PasswordSymbols, "`~!@#$%^&*()_-+={}"},
    {PasswordSymbols, "[]\\|:;'<>,.?/"},
};

template <typename List>
auto& oneOf(const List& list) {
    return list[QRandomGenerator::system()->bounded(static_cast<quint32>(list.size()))];
}

}  // namespace

std::string GeneratePassword(int characters, int length) {
    std::vector<std::string_view> allowed;
    for (const Set& set : sets) {
        if (characters & set.kind) allowed.push_back(set.characters);
    }
    std::string password;
    if (allowed.empty()) return password;
    // A negative length never enters the loop and gives an empty password; a length of 200 is cut
    // to 128.
    for (int count = std::min(length, longest); count > 0; --count) password += oneOf(oneOf(allowed));
    return password;
}
