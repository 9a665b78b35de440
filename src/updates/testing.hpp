// Makes packages and signatures for tests, as a publisher does.
#pragma once

#include <archive.h>
#include <archive_entry.h>
#include <openssl/evp.h>

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "core/testing.hpp"

namespace ravo::updates {

// Base64 makes 4 characters from every 3 bytes or part of them, and EVP_EncodeBlock adds a NUL.
// For 32 bytes, the buffer has 32 / 3 * 4 + 5 = 45 characters: 44 of text and the NUL. The
// returned length leaves out the NUL, so resize() cuts it off.
inline std::string base64(const std::vector<unsigned char>& bytes) {
    std::string text(bytes.size() / 3 * 4 + 5, '\0');
    text.resize(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes.data(),
                                static_cast<int>(bytes.size())));
    return text;
}

// Holds a new Ed25519 key pair for its whole life. What sign() returns can be checked with the
// text from public_key() of the same object, but not with that of another.
class Publisher {
public:
    Publisher() {
        EVP_PKEY_CTX* making = EVP_PKEY_CTX_new_id(EVP_PKEY_ED25519, nullptr);
        EVP_PKEY_keygen_init(making);
        EVP_PKEY_keygen(making, &key_);
        EVP_PKEY_CTX_free(making);
    }
    ~Publisher() { EVP_PKEY_free(key_); }
    // A copy would hold the same key pointer, and both destructors would free it.
    Publisher(const Publisher&) = delete;

    std::string public_key() const {
        std::vector<unsigned char> bytes(32);
        // OpenSSL reads the size of the buffer from here and writes back the length of the key.
        std::size_t size = bytes.size();
        EVP_PKEY_get_raw_public_key(key_, bytes.data(), &size);
        return base64(bytes);
    }
    std::string sign(const std::string& text) const {
        std::vector<unsigned char> bytes(64);
        std::size_t size = bytes.size();
        EVP_MD_CTX* signing = EVP_MD_CTX_new();
        // Ed25519 hashes the text itself, so the digest type must be null, and the whole text goes
        // into one call.
        EVP_DigestSignInit(signing, nullptr, nullptr, nullptr, key_);
        EVP_DigestSign(signing, bytes.data(), &size,
                       reinterpret_cast<const unsigned char*>(text.data()), text.size());
        EVP_MD_CTX_free(signing);
        return base64(bytes);
    }

private:
    EVP_PKEY* key_ = nullptr;
};

// Makes a zip file of executable files. A name with "@" at its end is a link, and its text the
// target.
inline std::string zip(const std::map<std::string, std::string>& files) {
    const core::TempDir folder;
    archive* writing = archive_write_new();
    archive_write_set_format_zip(writing);
    archive_write_open_filename(writing, (folder / "package.zip").c_str());
    for (const auto& [name, text] : files) {
        archive_entry* entry = archive_entry_new();
        const bool link = name.ends_with('@');
        // `link` counts as 1 here, so "Current@" is stored as "Current", and other names stay
        // whole.
        archive_entry_set_pathname(entry, name.substr(0, name.size() - link).c_str());
        archive_entry_set_perm(entry, 0755);
        archive_entry_set_filetype(entry, link ? AE_IFLNK : AE_IFREG);
        if (link)
            archive_entry_set_symlink(entry, text.c_str());
        else
            archive_entry_set_size(entry, static_cast<la_int64_t>(text.size()));
        // The header takes the type, size and target from the entry, so they must be set before
        // it. A link has no data behind it.
        archive_write_header(writing, entry);
        if (!link) archive_write_data(writing, text.data(), text.size());
        archive_entry_free(entry);
    }
    // This also finishes the zip file, so it must come before the file is read.
    archive_write_free(writing);
    return core::read_text(folder / "package.zip");
}

}  // namespace ravo::updates
