// Marks what a host program may use. Everything else stays hidden in the shared library.
#pragma once

#define KR_EXPORT __attribute__((visibility("default")))
