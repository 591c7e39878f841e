// What binary STL files hold beside their facets, and the exception of the STL readers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "misc/krparserexception.h"

namespace cadcam {

constexpr size_t kSTLFacetSize = 50;  // bytes in a binary file

// Colour and material in the 80 header bytes of a binary file. Their bytes are kept as they are.
struct KR_EXPORT krSTLHeaderData {
  bool hasColor = false;
  std::array<char, 4> color{};
  bool hasMaterial = false;
  std::array<char, 12> material{};

  using Header = std::array<char, 80>;
  static krSTLHeaderData Read(const Header& header);
  // A material is only written with a colour.
  Header Write() const;
};

class KR_EXPORT krSTLParserException
    : public misc::krExceptionOf<krSTLParserException, misc::krParserException> {
 public:
  explicit krSTLParserException(unsigned int code, const misc::krException* earlier = nullptr);
};

}  // namespace cadcam
