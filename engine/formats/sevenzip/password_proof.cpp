#include "engine/formats/sevenzip/password_proof.h"

#include <tuple>
#include <unordered_map>
#include <vector>

#include "engine/formats/sevenzip/trial.h"

namespace sz {

namespace {

struct Blocks {
    // The encrypted entry that is reached with the least decoding. Each block may have a password of its own, so it is
    // one of a block that has to be packed again, when there is any, else of one that an edited entry comes from.
    std::optional<uint32_t> cheapest;
    bool losesPart = false;  // an encrypted block that has to be packed again
};

Blocks lookAtBlocks(const Archive& archive, const ChangePlan& plan) {
    std::vector<bool> stays(archive.count());
    uint32_t edited = ChangePlan::None;
    for (const ChangePlan::Item& item : plan.items) {
        if (item.old != ChangePlan::None)
            stays[item.old] = true;
        else if (item.replaced != ChangePlan::None && plan.fresh[item.fresh].meant == item.replaced)
            edited = item.replaced;
    }
    struct Block {
        uint32_t first;
        uint64_t bytes;  // of the first entry
        bool keeps = false, loses = false, isEdited = false;
        bool losesPart() const { return keeps && loses; }
    };
    std::unordered_map<uint64_t, Block> blocks;
    for (uint32_t index = 0; index < archive.count(); ++index) {
        if (!archive.value(index, Encrypted).asTruth()) continue;
        const uint64_t number = archive.value(index, sz::Block).asNumber().value_or(UINT64_MAX);
        const auto [block, isNew] = blocks.try_emplace(number);
        if (isNew) block->second = {index, archive.value(index, Size).asNumber().value_or(0)};
        (stays[index] ? block->second.keeps : block->second.loses) = true;
        block->second.isEdited |= index == edited;
    }
    Blocks found;
    const Block* best = nullptr;
    for (const auto& [number, block] : blocks) {
        const auto cost = [](const Block& block) {
            return std::tuple(!block.losesPart(), !block.isEdited, block.bytes, block.first);
        };
        if (!best || cost(block) < cost(*best)) best = &block;
    }
    if (best) found = {best->first, best->losesPart()};
    return found;
}

}  // namespace

bool provePassword(EngineRun& run, const Archive& archive, const ChangePlan& plan,
                   std::optional<std::string>& password) {
    password = archive.namesPassword();
    if (password) return true;
    const Blocks blocks = lookAtBlocks(archive, plan);
    if (!blocks.cheapest) {
        // Nothing is encrypted yet: what comes is when the command says so.
        if (run.command.password && !run.command.password->empty()) password = run.command.password;
        return true;
    }
    const bool staysPlain = run.command.password && run.command.password->empty();
    if ((plan.fresh.empty() || staysPlain) && !blocks.losesPart) return true;
    const uint32_t index = *blocks.cheapest;
    std::string next;
    const auto use = staysPlain ? EngineRun::PasswordFor::OldEntries : EngineRun::PasswordFor::Any;
    while (run.password(archive.path(index), password, next, use) == EngineRun::Answer::Given) {
        password = next;
        const auto trial = make<Trial>(run, next);
        if (archive->Extract(&index, 1, 1, trial.get()) == Ok && trial->fits()) {
            run.passwordAccepted(next);
            return true;
        }
        if (run.cancelled()) break;
    }
    return false;
}

bool opensItsBlock(EngineRun& run, const Archive& archive, uint32_t unread, const std::string& password) {
    constexpr size_t tries = 3;
    const auto numberOf = [&](uint32_t index, Property id) { return archive.value(index, id).asNumber(); };
    const std::optional<uint64_t> block = numberOf(unread, sz::Block);
    std::vector<uint32_t> others;
    for (uint32_t index = 0; block && index < archive.count() && others.size() < tries; ++index) {
        if (index != unread && numberOf(index, sz::Block) == block && numberOf(index, Crc)) others.push_back(index);
    }
    if (others.empty()) return false;
    const auto trial = make<Trial>(run, password);
    archive->Extract(others.data(), static_cast<uint32_t>(others.size()), 1, trial.get());
    return trial->hasOpened();
}

}  // namespace sz
