#pragma once

// A disc image is a copy of the sectors of a disc, of 2,048 bytes each. The first 16 are the system's. Then come
// descriptors of one sector each, which tell by the five letters at 1 what file systems there are. Most discs describe
// the same files in several of them:
//
//   CD001          ISO 9660 (iso9660.h) with short names, to which Rock Ridge adds those of Unix (rock_ridge.h), and
//                  Joliet, a second tree with names in UTF-16
//   NSR02 NSR03    UDF (udf.h)

#include "engine/formats/disc/disc_file.h"
#include "engine/formats/disc/disc_tree.h"

// The contents of a disc image: those of its UDF file system, else by Joliet names, unless these are cut short, else
// those of ISO 9660.
class DiscImage {
public:
    bool open(const std::string& path, std::error_code& reason, std::optional<uint64_t> session = {},
              uint64_t begin = 0) {
        return m_file.open(path, reason, session, begin);
    }
    // False for a kind of image that this reader does not know. `stopped` is asked now and then.
    bool read(const std::function<bool()>& stopped, const NameCoding& coding = NameCoding());
    const std::vector<std::string>& unmarkedNames() const {
        return m_unmarked;
    }  // by which another coding may be chosen

    const DiscTree& contents() const { return m_tree; }
    const char* method() const { return m_names; }
    const DiscFile& bytes() const { return m_file; }
    bool isSound(const DiscEntry& entry) const;  // all of it lies in the image
    // Copies of discs may end before the last sectors, which are empty. But where a part of a sector is missing, bytes
    // were lost on the way, as by a transfer as text, and all files behind them have moved. So they have where the
    // program that copied the disc left out sectors that it could not read.
    bool lacksBytes() const;
    // The files have moved the other way: a download that went on at a wrong place brought a part twice, or a message
    // of the server stands between two parts.
    bool hasAddedBytes() const;

private:
    bool readSession(const std::function<bool()>& stopped, const NameCoding& coding);
    void joinUnixFacts(const DiscTree& unixTree);
    bool hasText(uint64_t at, uint64_t length) const;  // anything but zeros
    std::vector<uint64_t> lastEnds() const;

    DiscFile m_file;
    DiscTree m_tree{0};
    std::vector<std::string> m_unmarked;
    const char* m_names = "";
    bool m_lacksSession = false;  // the folders of the last one are not where they belong
    bool m_isShort = false;       // the volume had more sectors
    uint64_t m_surplus = 0;       // bytes that the volume does not have
};
