#include "assistant/secret_files.hpp"

#include <fnmatch.h>

#include <algorithm>

#include "core/text.hpp"

namespace ravo::assistant {
namespace {

constexpr const char* kSecret[] = {
    ".env*", "*.env", "secrets.yml", "secrets.yaml", "secrets.json", "secrets.toml",
    // Private keys.
    "*.pem", "*.key", "*.ppk", "*.p12", "*.pfx", "*.jks", "*.keystore", "*.kdbx", "id_rsa*",
    "id_dsa*", "id_ecdsa*", "id_ed25519*",
    // Files in which tools store logins.
    ".netrc", "_netrc", ".git-credentials", ".npmrc", ".pypirc", ".pgpass", ".my.cnf", ".htpasswd",
    ".dockercfg", ".s3cfg", ".boto", ".vault-token", "credentials", "credentials.json",
    "credentials.toml", "application_default_credentials.json", "client_secret*.json",
    "service-account*.json", "service_account*.json", "kubeconfig", "*.kubeconfig", "*.tfvars",
    "*.tfstate", "wp-config.php"};
// Every file in these folders is secret.
constexpr std::string_view kSecretFolders[] = {".ssh",  ".aws",    ".gnupg",
                                               ".kube", ".docker", ".azure"};
// Public keys, and examples of files that would hold secrets.
constexpr const char* kPublic[] = {"*.pub", "*.example", "*.sample", "*.template", "*.dist"};
// The endings of copies. A copy holds the same secrets as its original.
constexpr std::string_view kCopies[] = {"~", ".bak", ".backup", ".old", ".orig", ".save"};

}  // namespace

bool usually_holds_secrets(const std::filesystem::path& file) {
    std::string name = core::ascii_lower(file.filename().string());
    for (const std::string_view ending : kCopies)
        if (name.ends_with(ending)) name.resize(name.size() - ending.size());
    const auto matches = [&](const char* pattern) {
        return ::fnmatch(pattern, name.c_str(), 0) == 0;
    };
    if (std::ranges::any_of(kPublic, matches)) return false;
    // "id_work" is a key, "id_map.py" is not.
    return std::ranges::any_of(kSecret, matches) ||
           (name.starts_with("id_") && !core::contains(name, ".")) ||
           std::ranges::find(kSecretFolders, file.parent_path().filename().string()) !=
               std::end(kSecretFolders);
}

}  // namespace ravo::assistant
