// Message texts by number and section, from a text that the host provides.
//
//   [Errors]
//   100 "The tool is too short."
//   101. "No tool."
//
// Blanks, tabs and full stops separate; quotes keep them in a text. Lines that begin with "(" are comments.
// Entries above the first section belong to the section " ".
#pragma once

#include <string>

#include "misc/krstring.h"

namespace misc {

// Set the source before the first lookup. The texts are read then, once.
class KR_EXPORT krResource {
 public:
  // A file comes before a text; the text is in the ANSI code page.
  static void SetMessageFile(const krstring& path);
  static void SetMessageText(const std::string& text);

  // Raises when there is no source, section or number.
  static krstring GetMessage(uint32_t number, const krstring& section);
  // Reads the source anew. When that fails the texts stay as they were.
  static void InitRes();
};

}  // namespace misc
