#pragma once

#include <string>
#include <vector>

// Keys that cannot be read out, as on smart cards, lie in PKCS #11 tokens.

// The libraries for tokens that are registered with p11-kit, by their full paths.
std::vector<std::string> TokenProviders();

// The labels of the tokens that such a library finds. Loads it and waits for the devices: for workers.
std::vector<std::string> TokenLabels(const std::string& provider);
