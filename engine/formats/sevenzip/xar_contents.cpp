/*
 * Gives the items of an XAR archive their full paths and hard links by reading its table of
 * contents once more. CompleteXar takes the table from the last item, ReadXarContents turns its
 * tags into a flat list, and NamedArchive wraps the engine's archive, answers paths and links from
 * that list and passes the rest on. List and items are matched by index alone, so the archive is
 * wrapped only when their numbers agree.
 */
#include "engine/formats/sevenzip/xar_contents.h"

#include <openssl/evp.h>

#include <algorithm>
#include <unordered_map>

#include "engine/bridge/values.h"

namespace sz {

namespace {

std::string fromBase64(std::string_view text) {
    std::string letters;
    std::ranges::copy_if(text, std::back_inserter(letters), [](unsigned char letter) { return letter > ' '; });
    std::string bytes(letters.size() / 4 * 3, 0);
    const int length =
        EVP_DecodeBlock(reinterpret_cast<uint8_t*>(bytes.data()), reinterpret_cast<const uint8_t*>(letters.data()),
                        static_cast<int>(letters.size()));
    // EVP_DecodeBlock counts the filling as decoded bytes: "YWI=" gives 3, and taking off one "="
    // leaves the 2 bytes of "ab". It returns -1 for bad input, which is below any count of
    // fillings and so gives an empty name.
    const auto filling = std::count(letters.begin(), letters.end(), '=');
    bytes.resize(length < filling ? 0 : static_cast<size_t>(length - filling));
    return bytes;
}

// `tag` is what stands between < and >.
std::string_view attributeOf(std::string_view tag, std::string_view name) {
    // The space in front keeps a search for "id" from ending up inside a longer name such as
    // "uid".
    const std::string begin = " " + std::string(name) + "=\"";
    const size_t at = tag.find(begin);
    if (at == tag.npos) return {};
    tag.remove_prefix(at + begin.size());
    return tag.substr(0, tag.find('"'));
}

std::string tableOf(const Ref<InArchive>& archive, uint32_t index) {
    // Tested before each piece of 64 KiB, so a table can pass these 256 MiB by less than one
    // piece. A read that fails ends the table, and what came before it is kept.
    constexpr size_t longest = 1 << 28;
    const auto streams = archive.as<ItemStreams>();
    Ref<SequentialInStream> stream;
    if (!streams || streams->GetStream(index, reinterpret_cast<SequentialInStream**>(stream.receive())) != Ok)
        return {};
    std::string table, piece(1 << 16, 0);
    uint32_t got = 0;
    while (stream && table.size() < longest &&
           stream->Read(piece.data(), static_cast<uint32_t>(piece.size()), &got) == Ok && got > 0) {
        table.append(piece, 0, got);
    }
    return table;
}

std::string pathOf(const Ref<InArchive>& archive, uint32_t index) {
    OwnValue value;
    archive->GetProperty(index, Path, &value);
    return value.asText();
}

class NamedArchive final : public Served<InArchive> {
public:
    NamedArchive(Ref<InArchive> archive, const std::vector<XarFile>& files) : m_archive(std::move(archive)) {
        std::unordered_map<std::string_view, uint32_t> ids;
        for (uint32_t index = 0; index < files.size(); ++index) {
            const XarFile& file = files[index];
            ids.emplace(file.id, index);
            const bool isOnTop = file.folder == XarFile::None;
            const std::string stored = pathOf(this->m_archive, index);
            // The engine's path begins with that of the folder and a separator. For
            // "docs/other.txt" in "docs", 4 + 1 characters go and "other.txt" is left. The min
            // below keeps substr from throwing when the stored path is shorter than that.
            const size_t folderLength = isOnTop ? 0 : pathOf(this->m_archive, file.folder).size() + 1;
            std::string name = file.name ? *file.name : stored.substr(std::min(folderLength, stored.size()));
            if (!name.starts_with(' ')) name.insert(0, file.blanks);
            // A folder stands before its files in the list, so its full path is already there.
            m_paths.push_back(isOnTop ? name : m_paths[file.folder] + "/" + name);
        }
        // A second pass, since a link may name a file that comes later in the table. An id that no
        // file has gives None, as if there were no link.
        for (const XarFile& file : files) {
            const auto other = file.linkedTo.empty() ? ids.end() : ids.find(file.linkedTo);
            m_links.push_back(other == ids.end() ? XarFile::None : other->second);
        }
    }

    Result Open(InStream*, const uint64_t*, OpenCallback*) override { return Failed; }  // it is
    Result Close() override { return m_archive->Close(); }
    Result GetNumberOfItems(uint32_t* count) override {
        *count = static_cast<uint32_t>(m_paths.size());
        return Ok;
    }
    Result GetArchiveProperty(uint32_t property, Value* value) override {
        return m_archive->GetArchiveProperty(property, value);
    }
    Result GetProperty(uint32_t index, uint32_t property, Value* value) override {
        return guarded([&] {
            if (property == Path) return OwnValue::set(*value, m_paths[index]), Ok;
            if (property != HardLinkTarget) return m_archive->GetProperty(index, property, value);
            if (m_links[index] != XarFile::None) OwnValue::set(*value, m_paths[m_links[index]]);
            return Ok;
        });
    }
    Result Extract(const uint32_t* indices, uint32_t count, int32_t test, ExtractCallback* callback) override {
        return m_archive->Extract(indices, count, test, callback);
    }

private:
    const Ref<InArchive> m_archive;
    std::vector<std::string> m_paths;
    std::vector<uint32_t> m_links;  // the item with the contents
};

}  // namespace

std::vector<XarFile> ReadXarContents(std::string_view table) {
    std::vector<XarFile> files;
    // Views into `table`, which must outlive the loop.
    std::vector<std::string_view> elements;  // the open ones; a file's name stands right below it
    // Indices of the file elements that are still open, the innermost last; that one is the parent
    // of the next file.
    std::vector<uint32_t> folders;
    while (true) {
        table.remove_prefix(std::min(table.find('<'), table.size()));
        const size_t end = table.find('>');
        if (end == table.npos) return files;
        const std::string_view tag = table.substr(1, end - 1);
        table.remove_prefix(end + 1);
        // The search starts at 1 so that the slash of a closing tag stays: "/file" and not an
        // empty name.
        const std::string_view element = tag.substr(0, tag.find_first_of(" \t\r\n/", 1));
        if (tag.starts_with('/')) {
            if (!elements.empty()) elements.pop_back();
            if (element == "/file" && !folders.empty()) folders.pop_back();
            continue;
        }
        if (tag.starts_with('?') || tag.starts_with('!') || tag.ends_with('/')) continue;
        // Taken before the push, while back() is still the parent. A name or type deeper inside a
        // file, or outside of one, is thus ignored.
        const bool isOfFile = !elements.empty() && elements.back() == "file" && !folders.empty();
        elements.push_back(element);
        if (element == "file") {
            files.push_back({.folder = folders.empty() ? XarFile::None : folders.back(),
                             .name = {},
                             .blanks = {},
                             .id = std::string(attributeOf(tag, "id")),
                             .linkedTo = {}});
            folders.push_back(static_cast<uint32_t>(files.size() - 1));
        } else if (isOfFile && element == "name" && attributeOf(tag, "enctype") == "base64") {
            files[folders.back()].name = fromBase64(table.substr(0, table.find('<')));
        } else if (isOfFile && element == "name") {
            files[folders.back()].blanks = table.substr(0, std::min(table.find_first_not_of(' '), table.size()));
        } else if (isOfFile && element == "type") {
            const std::string_view other = attributeOf(tag, "link");
            // The one marked "original" has the contents itself. A file with link="2" gets the id
            // "2", which NamedArchive turns into an index.
            if (other != "original") files[folders.back()].linkedTo = other;
        }
    }
}

Ref<InArchive> CompleteXar(const Ref<InArchive>& archive) {
    uint32_t count = 0;
    archive->GetNumberOfItems(&count);
    if (count == 0 || pathOf(archive, count - 1) != "[TOC].xml") return archive;
    const std::vector<XarFile> files = ReadXarContents(tableOf(archive, count - 1));
    // With 4 items the list must have 3 files. Otherwise names would go to the wrong items, and
    // the archive stays as the engine shows it.
    if (files.size() != count - 1) return archive;
    return Ref<InArchive>(make<NamedArchive>(archive, files).get());
}

}  // namespace sz
