#pragma once

#include <string>

// What the Authenticode signature of a Windows program says. Unproved: it has one, and nobody we trust vouches for it.
enum class Signature { Missing, Valid, Unproved, Broken };

// Runs osslsigncode; without it every signature is unproved. Blocks: for workers.
Signature CheckSignature(const std::string& program);
