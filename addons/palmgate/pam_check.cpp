/*
 * Runs one PAM authentication for the current user and sums it up as a verdict. PAM calls converse
 * for its questions and pauseAfterFailure after a refusal; both reach the same Talk through the
 * data pointer. What they note there lets CheckUserWithPam tell a cancelled or wrong answer from a
 * refusal without any question.
 */
#include "addons/palmgate/pam_check.h"

#include <pwd.h>
#include <security/pam_appl.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <vector>

#include "common/secrets/cipher.h"

namespace {

struct Talk {
    const PamConversation& conversation;
    bool asked = false, cancelled = false;
};

void freeResponses(pam_response* responses, int count) {
    for (int at = 0; at < count; ++at) {
        // explicit_bzero, since a compiler may drop a plain memset just before free.
        if (responses[at].resp) explicit_bzero(responses[at].resp, std::strlen(responses[at].resp));
        std::free(responses[at].resp);
    }
    std::free(responses);
}

// PAM frees the responses itself, so they come from malloc.
int converse(int count, const pam_message** messages, pam_response** result, void* data) {
    Talk& talk = *static_cast<Talk*>(data);
    // Zeroed, so messages that need no answer keep a null resp, and freeResponses can walk the
    // array after a cancel halfway through.
    auto* responses = static_cast<pam_response*>(std::calloc(static_cast<size_t>(count), sizeof(pam_response)));
    if (!responses) return PAM_BUF_ERR;
    for (int at = 0; at < count; ++at) {
        const int style = messages[at]->msg_style;
        const std::string text = messages[at]->msg ? messages[at]->msg : "";
        if (style != PAM_PROMPT_ECHO_OFF && style != PAM_PROMPT_ECHO_ON) {
            talk.conversation.tell(text);
            continue;
        }
        talk.asked = true;
        auto answer = talk.conversation.ask(text, style == PAM_PROMPT_ECHO_OFF);
        if (!answer) {
            talk.cancelled = true;
            freeResponses(responses, count);
            return PAM_CONV_ERR;
        }
        // PAM gets a malloc copy of its own; ours is wiped right after.
        responses[at].resp = strdup(answer->c_str());
        Cleanse(*answer);
    }
    *result = responses;
    return PAM_SUCCESS;
}

// PAM's pause after a failure slows down guessing. Whoever cancels has guessed nothing.
void pauseAfterFailure(int status, unsigned microseconds, void* data) {
    if (status != PAM_SUCCESS && !static_cast<Talk*>(data)->cancelled) usleep(microseconds);
}

std::string userName() {
    std::vector<char> room(16384);
    // found stays null when the user has no entry or the entry does not fit into room. The empty
    // name then ends as Unavailable.
    passwd entry{}, *found = nullptr;
    getpwuid_r(getuid(), &entry, room.data(), room.size(), &found);
    return found ? found->pw_name : "";
}

}  // namespace

PamVerdict CheckUserWithPam(const PamConversation& conversation) {
    Talk talk{conversation};
    const pam_conv callbacks = {converse, &talk};
    const std::string user = userName();
    pam_handle_t* handle = nullptr;
    if (user.empty() || pam_start_confdir("kavoro", user.c_str(), &callbacks, PamFolder(), &handle) != PAM_SUCCESS)
        return PamVerdict::Unavailable;
    pam_set_item(handle, PAM_FAIL_DELAY, reinterpret_cast<const void*>(pauseAfterFailure));
    const int status = pam_authenticate(handle, PAM_DISALLOW_NULL_AUTHTOK);
    pam_end(handle, status);
    // Checked first: a cancel makes converse return an error after asked was set, which would
    // otherwise count as a wrong answer.
    if (talk.cancelled) return PamVerdict::Cancelled;
    if (status == PAM_SUCCESS) return PamVerdict::Verified;
    return talk.asked ? PamVerdict::WrongAnswer : PamVerdict::Unavailable;
}
