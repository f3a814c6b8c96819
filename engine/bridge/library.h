#pragma once

#include <string>
#include <string_view>

#include "common/archives/kinds.h"
#include "engine/bridge/objects.h"

namespace sz {

// The 7-Zip engine library. What is missing once is looked for again, so that a user may install it meanwhile.
class Library {
public:
    static Library find(std::string_view logicalName = "7z.dll");

    explicit operator bool() const { return m_create; }
    const std::string& trouble() const { return m_reason; }  // what is missing and which package brings it

    // An object that reads or writes this format; null when the library has no such.
    template <typename Interface>
    Ref<Interface> object(SevenZipFormatId format) const {
        return create<Interface>(formatId(static_cast<uint8_t>(format)));
    }
    // BLAKE2sp, which RAR archives may have in place of a CRC; null when the library has none.
    Ref<Hasher> blake2sp() const { return create<Hasher>(hasherId(0x202)); }

private:
    template <typename Interface>
    Ref<Interface> create(const Guid& id) const {
        Ref<Interface> made;
        if (m_create) m_create(&id, &Interface::id, made.receive());
        return made;
    }

    Result (*m_create)(const Guid* object, const Guid* interface, void** made) = nullptr;
    std::string m_reason;
};

}  // namespace sz
