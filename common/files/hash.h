#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

struct evp_md_ctx_st;

// SHA-256 of a file or of pieces of data.
class CCalcHash {
public:
    CCalcHash();
    ~CCalcHash();
    CCalcHash(const CCalcHash&) = delete;
    CCalcHash& operator=(const CCalcHash&) = delete;

    void Init();
    void Update(std::string_view bytes);
    bool HashFile(const std::filesystem::path& path, const std::atomic<bool>* cancel, std::error_code& reason);
    std::string FinalHex();  // 64 digits, empty when a file could not be read; then a new digest begins

private:
    evp_md_ctx_st* m_context;
    bool m_failed = false;
};

// CRC-32, as most archives keep it. Nothing when the file could not be read to its end.
std::optional<uint32_t> Crc32Of(const std::filesystem::path& file, const std::atomic<bool>* cancel = nullptr);
std::optional<uint32_t> Crc32Of(const std::filesystem::path& file, const std::function<bool()>& isStopped);

// Only for names that other programs make in this way: it protects nothing. 32 lower-case digits.
std::string Md5Text(std::string_view bytes);

// XXH64 with seed 0 as 16 lower-case digits.
std::string Xxh64Text(std::string_view bytes);
