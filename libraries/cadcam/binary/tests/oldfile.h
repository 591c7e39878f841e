// Types a binary file field by field as programs of any version wrote it.
#pragma once

#include <cstdint>
#include <string>

#include "cadcam/binary/krbinaryformat.h"

namespace cadcam::test {

// Beside the file of the given version stands the same content as it is written today: what the version
// didn't store has the value there that readers put in its place.
class OldFile {
 public:
  static constexpr uint32_t kStill = UINT32_MAX;

  explicit OldFile(const krBinaryFormat& format = {}) : format_(format) {}

  const krBinaryFormat& GetFormat() const { return format_; }
  const std::string& GetBytes() const { return bytes_; }
  const std::string& GetTodaysBytes() const { return today_; }

  // A field that files of versions from first up to before end hold. Returns what a reader finds.
  template <class T>
  T Field(T value, uint32_t first = 0, uint32_t end = kStill, T missing = {}) {
    const bool isStored = Has(first) && format_.version < end;
    if (isStored) Put(bytes_, value, format_.widths.compact);
    if (end == kStill) Put(today_, isStored ? value : missing, false);
    return isStored ? value : missing;
  }
  uint64_t Size(uint64_t value, uint32_t first = 0, uint64_t missing = 0) {
    const bool isStored = Has(first);
    if (isStored) bytes_.append(reinterpret_cast<const char*>(&value), format_.widths.eightByteSizes ? 8 : 4);
    Put(today_, isStored ? value : missing, false);
    return isStored ? value : missing;
  }
  template <class... T>
  void Fields(T... values) {
    (Field(values), ...);
  }
  std::u16string Text(const std::u16string& text, uint32_t first = 0) {
    if (!Has(first)) return {};
    Size(text.size());
    for (const char16_t c : text)
      format_.widths.twoByteCharacters ? void(Field(c)) : void(Field(static_cast<char>(c)));
    return text;
  }
  // A byte that says whether the fields follow. Today's files say no where the version lacked them.
  template <class TypeFields>
  void Optional(uint32_t first, TypeFields typeFields) {
    Field(true, first);
    if (Has(first)) typeFields();
  }
  bool Has(uint32_t first) const { return format_.version >= first; }

 private:
  template <class T>
  static void Put(std::string& bytes, T value, bool compact) {
    if (compact && std::is_same_v<T, double>) return Put(bytes, static_cast<float>(value), false);
    const bool isHalved = compact && std::is_integral_v<T> && sizeof(T) == 4;
    bytes.append(reinterpret_cast<const char*>(&value), isHalved ? 2 : sizeof value);
  }

  krBinaryFormat format_;
  std::string bytes_, today_;
};

}  // namespace cadcam::test
