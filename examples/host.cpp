// A small host program.
#include <iostream>

#include "misc/krstring.h"

int main() {
  std::cout << misc::ToNarrowString(L"The library is loaded. A kilobyte reads as " +
                                    misc::FormatByteSize(1024))
            << "\n";
}
