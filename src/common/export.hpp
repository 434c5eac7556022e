// The library is compiled with hidden symbols: a caller sees only what is marked here or declared in a public header.
#pragma once

#define VELDRIS_EXPORT extern "C" __attribute__((visibility("default")))

// Another name for an exported function that is defined in the same source file.
#define VELDRIS_ALIAS(name, body) VELDRIS_EXPORT decltype(body) name __attribute__((alias(#body)));
