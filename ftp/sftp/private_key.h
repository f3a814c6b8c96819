#pragma once

#include <libssh/libssh.h>

#include <memory>
#include <string>

#include "ftp/client/site_error.h"

struct FreeSshKey {
    void operator()(ssh_key key) const { ssh_key_free(key); }
};
using SshKey = std::unique_ptr<ssh_key_struct, FreeSshKey>;

// Reads a key file of OpenSSH, in PEM form, or of PuTTY. WrongPassword when it is locked and the passphrase does not
// fit.
SiteError ReadPrivateKey(const std::string& file, const std::string& passphrase, SshKey& key);
