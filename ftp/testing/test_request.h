/*
 * Fills an FtpSiteRequest from a TestServer's login, with pointers into the object's own strings;
 * a copy would still point into the source's, so copying is deleted.
 */
#pragma once

#include <string>

#include "common/archives/ftp.h"
#include "common/text/coding.h"
#include "ftp/testing/test_server.h"

// For tests: the record for a test's server, with the room that its texts need.
struct TestRequest : FtpSiteRequest {
    explicit TestRequest(const TestServer& server)
        : m_user(server.login.user), m_password(server.login.password), m_host("ftp://" + server.login.host + "/x") {
        m_user.resize(LoginRoom);
        m_password.resize(KeyFileAt);
        // The key file's path begins exactly at KeyFileAt, and the zeros that resize() puts behind
        // a shorter password end it before that.
        m_password += server.login.keyFile;
        m_folder.resize(FolderRoom);
        user = m_user.data();
        password = m_password.data();
        host = m_host.data();
        remoteFolder = m_folder.data();
        port = server.login.port;
        passive = 1;
        timeZone = 0;
        nameCoding = static_cast<uint8_t>(TextCoding::Guess);
        sftp = server.login.sftp;
    }
    TestRequest(const TestRequest&) = delete;

private:
    std::string m_user, m_password, m_host, m_folder;
};
