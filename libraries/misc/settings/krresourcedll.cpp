/*
 * Finds a message text in two steps: the map turns number and section into a string id, and the id
 * gives a block of 16 strings and the place in it. LoadStringResource asks the tables for the
 * block, and GetStringOfBlock walks through it. Without tables each lookup raises 3607.
 */
#include "misc/settings/krresourcedll.h"

#include "misc/krexception.h"
#include "platform/os/codepage.h"

namespace misc {

namespace {

constexpr uint32_t kStringsPerBlock = 16;

// Raises 3604 when the block ends before the string does.
krstring GetStringOfBlock(const std::vector<uint8_t>& block, uint32_t index) {
  size_t position = 0;
  const auto readUnit = [&] {
    // Also catches a position that a skipped string's count has moved past the end.
    if (position + 2 > block.size()) throw krmiscException(3604);
    position += 2;
    return static_cast<char16_t>(block[position - 2] | block[position - 1] << 8);
  };
  // Skips the strings before the wanted one. The right side is evaluated first, so a count of 5
  // moves on by 12 bytes: 2 for the count and 10 for the units.
  for (; index > 0; --index) position += 2 * size_t{readUnit()};
  // A count of zero gives an empty text and doesn't raise.
  std::u16string units(readUnit(), u'\0');
  for (char16_t& unit : units) unit = readUnit();
  return os::FromUtf16(units);
}

}  // namespace

krStringTables::~krStringTables() = default;

krResourceDll::krResourceDll(krAutoPointer<krStringTables> tables, MessageMap messages,
                             const krstring& defaultSection, uint16_t language)
    : tables_(std::move(tables)),
      messages_(std::move(messages)),
      defaultSection_(defaultSection),
      language_(language) {}

// Null means that there is no such message; each GetMessage words its own exception for that.
const uint32_t* krResourceDll::FindId(uint32_t number, const krstring& section) const {
  if (!IsLoaded()) throw krmiscException(3607);
  const auto found = messages_.find({number, section});
  return found == messages_.end() ? nullptr : &found->second;
}

krstring krResourceDll::GetMessage(uint32_t number, const krstring& section) const {
  if (const uint32_t* id = FindId(number, section)) return LoadStringResource(*id);
  throw krException(0, L"The message ID " + ToString(number) + L" from section " + section +
                           L" was not found in the resource dll!");
}

krstring krResourceDll::GetMessage(uint32_t number) const {
  if (const uint32_t* id = FindId(number, defaultSection_)) return LoadStringResource(*id);
  throw krException(0, L"The requested message (No. " + ToString(number) + L") doesn't exist!");
}

krstring krResourceDll::LoadStringResource(uint32_t id) const {
  std::vector<uint8_t> bytes;
  // The id 35 is in block 3, at index 3.
  const uint32_t block = id / kStringsPerBlock + 1;
  // The neutral language is tried only when the whole block is missing; a string that is empty in
  // the block found stays empty.
  if (!tables_->GetBlock(block, language_, bytes) && !tables_->GetBlock(block, 0, bytes))
    throw krException(0, L"The message ID " + ToString(id) + L" was not found in the resource dll!");
  return GetStringOfBlock(bytes, id % kStringsPerBlock);
}

}  // namespace misc
