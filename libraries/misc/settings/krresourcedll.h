// Message texts by number and section, from string tables.
#pragma once

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "misc/krautopointer.h"
#include "misc/krstring.h"

namespace misc {

// Where string tables come from: a library of resources, a file. Implemented by the host.
class KR_EXPORT krStringTables {
 public:
  virtual ~krStringTables();
  // Block b, counted from 1, holds the strings 16 (b - 1) to 16 b - 1: for each a 16-bit count and so many
  // UTF-16 units, little-endian. False when there is no such block. Language 0 is the neutral one.
  virtual bool GetBlock(uint32_t block, uint16_t language, std::vector<uint8_t>& bytes) = 0;
};

class KR_EXPORT krResourceDll {
 public:
  // The id of each message's string, by number and section.
  using MessageMap = std::map<std::pair<uint32_t, krstring>, uint32_t>;

  krResourceDll() = default;
  krResourceDll(krAutoPointer<krStringTables> tables, MessageMap messages, const krstring& defaultSection,
                uint16_t language);

  bool IsLoaded() const { return tables_.IsSet(); }
  // Raise when nothing is loaded or there is no such message.
  krstring GetMessage(uint32_t number, const krstring& section) const;
  krstring GetMessage(uint32_t number) const;

 private:
  const uint32_t* FindId(uint32_t number, const krstring& section) const;
  krstring LoadStringResource(uint32_t id) const;

  krAutoPointer<krStringTables> tables_;
  MessageMap messages_;
  krstring defaultSection_;
  uint16_t language_ = 0;
};

}  // namespace misc
