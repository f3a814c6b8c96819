#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "engine/codecs/inflate.h"
#include "engine/zip/decryption.h"
#include "engine/zip/directory.h"
#include "engine/zip/strong_data.h"

enum class ZipState {
    Good,
    NeedsPassword,
    WrongPassword,
    UnknownMethod,
    BadHeader,
    Overlapping,
    Cut,
    BadData,
    Unreadable,  // the disk gives no more
    Stopped
};

// Why an entry could not be read, in the user's words.
std::string ZipStateText(ZipState state, const ZipEntry& entry);

// Gives the contents of entries, checked. One for each thread; the directory is shared.
class ZipReader {
public:
    // Packed data may give nothing for long, so `cancelled` is asked while it is read.
    explicit ZipReader(const ZipDirectory& directory, ZipDirectory::Cancelled cancelled = {})
        : m_directory(directory), m_cancelled(std::move(cancelled)) {}

    // The entries of this stretch are read next: one read for all of them.
    void prepare(uint64_t from, uint64_t to);

    // For encrypted entries; the bytes as the archive's maker had them.
    void usePassword(std::string bytes) { m_password = std::move(bytes); }

    // For entries up to this size, packed and unpacked. `limit` is where the next entry begins: data that goes beyond
    // it is refused. The contents are valid until the next call.
    static constexpr uint64_t Small = 4 * 1024 * 1024;
    ZipState contents(const ZipEntry& entry, uint64_t limit, std::string_view& contents);

    // For entries of any size. The sink is called on another thread and answers false to stop; what it got counts only
    // when the result is Good. Where the method allows it, so many threads unpack.
    using Sink = std::function<bool(std::string_view)>;
    ZipState stream(const ZipEntry& entry, uint64_t limit, const Sink& sink, unsigned threads = 1);

    // macOS writes no long sizes: of an entry beyond 4 GiB the headers tell only the lower half, and the data the rest.
    static bool mayBeLonger(const ZipEntry& entry);

    uint64_t sizeRead() const { return m_sizeRead; }  // of the last entry that was Good

    // For who needs an entry as it is packed. What is encrypted is to be deciphered in order.
    struct Data {
        uint64_t at = 0, size = 0;  // what is packed, without what encryption adds
        bool encrypted = false;
    };
    ZipState locate(const ZipEntry& entry, uint64_t limit, Data& data);
    void decipher(char* bytes, size_t length) {
        m_isStrong ? m_strong.run(bytes, length) : m_decryption.run(bytes, length);
    }

    bool isUnreadable() const { return m_isUnreadable; }  // the disk has failed in the last entry
    bool sawOtherName() const { return m_otherName; }  // the two headers of the last entry differ in its name's length
    bool sawPlainSecret() const {
        return m_plainSecret;
    }  // an entry was marked as encrypted, and everybody can read it

private:
    class DataSource;
    ZipState unlock(const ZipEntry& entry, Data& data);
    ZipState unlockStrong(Data& data);
    ZipState findData(const ZipEntry& entry, uint64_t& at);
    bool isPlain(const ZipEntry& entry, Data& data);
    bool proves(const ZipEntry& entry, const Data& data);
    bool readAt(uint64_t at, char* buffer, size_t length);
    bool bytesAt(uint64_t at, size_t length, std::string_view& bytes);
    bool unpackSmall(const ZipEntry& entry, std::string_view packed);

    const ZipDirectory& m_directory;
    const ZipDirectory::Cancelled m_cancelled;
    MemoryInflater m_inflater;
    ZipDecryption m_decryption;
    ZipStrongData m_strong{m_directory};
    bool m_isStrong = false;  // the entry that was unlocked last
    std::string m_password;
    std::string m_room, m_single, m_plain, m_unpacked;  // they only grow
    std::string_view m_block;                           // what prepare() read
    uint64_t m_blockAt = 0, m_sizeRead = 0;
    bool m_plainSecret = false, m_otherName = false;
    std::atomic<bool> m_isUnreadable = false;  // decoders may read on threads of their own
};
