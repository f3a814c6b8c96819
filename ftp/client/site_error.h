#pragma once

#include <string>
#include <system_error>

// Why something failed on a site. The numbers are those that users see and that callers of the add-on get.
struct SiteError {
    enum Code {
        None = 0,
        Other = -1,    // the detail says everything
        Stopped = -2,  // the taker or giver of a transfer's bytes gave up
        Cut = -3,      // a part of a listing is missing; what came of it is good
        Timeout = 12002,
        Refused = 12003,
        NameNotResolved = 12007,
        WrongUser = 12013,
        WrongPassword = 12014,
        LoginFailed = 12015,
        CannotConnect = 12029,
        Aborted = 12030,
        Reset = 12031,
        TryAgain = 12032,
        TransferBroken = 12111,
        NoPassiveMode = 12112,
        Cancelled = 32800,
    };
    Code code = None;
    std::string detail = {};  // the server's or the system's own words
    bool isDiskFull = false;  // of this computer

    explicit operator bool() const { return code != None; }
    // Whether it concerns one item only, so that the connection lives on and the next item may be tried.
    bool concernsItem() const { return code == Refused || code == Other || code == TransferBroken || code == Cut; }
    // Whether it is the connection's, so that another try may go well.
    bool isOfLine() const { return code != None && code != Cancelled && (code == TransferBroken || !concernsItem()); }

    std::string line() const;     // for a list of failures
    std::string message() const;  // for a message box, with the number
};

SiteError LocalError(const std::error_code& reason);

// What a server wrote, fit to be shown: readable, on one line and not too long.
std::string ServerWords(const std::string& bytes);
