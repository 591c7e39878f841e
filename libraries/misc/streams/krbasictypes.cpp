/*
 * Codes texts and whole files on top of the templates for plain values. Both go out as a count or
 * size followed by the data, and reading takes the count first and then exactly that much. File
 * contents pass through a bounded buffer, so large files need little memory, and every read ends
 * in ReadBytes, which turns a short stream into error 2018.
 */
#include "misc/streams/krbasictypes.h"

#include <cmath>

#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/codepage.h"

namespace misc {
namespace {

// Calls copy(buffer, count) until all bytes are through.
template <class Copy>
void CopyInBlocks(uint64_t size, Copy copy) {
  // The buffer has at most 1 MiB: 2.5 MiB take three calls, the last with half a block. With size
  // 0 copy is never called.
  std::vector<char> buffer(std::min<uint64_t>(size, 1 << 20));
  for (uint64_t done = 0; done < size;) {
    const size_t count = std::min<uint64_t>(size - done, buffer.size());
    copy(buffer.data(), count);
    done += count;
  }
}

template <class Stream>
Stream OpenFile(const krstring& path, const krFile& file) {
  try {
    return Stream(path);
  } catch (const krmiscException&) {
    throw krException(0, L"File " + file.GetName() + L" can not be open ");
  }
}

}  // namespace

krBinOutputStream& krBOBasicTypes::WriteCount(uint64_t count) {
  // Write would cut a larger value to 16 or 32 bits without notice, so the limit must match the
  // width it uses.
  if (count > (compact_ ? UINT16_MAX : UINT32_MAX))
    throw krException(0, L"Too many elements in a row for the file's format");
  return Write(static_cast<uint32_t>(count));
}

krBinOutputStream& krBOBasicTypes::Write(const krstring& text) {
  const std::u16string units = os::ToUtf16(text.Wide());
  // The count is in UTF-16 units, so a character outside the basic plane counts as two.
  Put(static_cast<uint64_t>(units.size()));
  return WriteArray<char16_t>(units.data(), units.size());
}

krBinOutputStream& krBOBasicTypes::Write(const krFile& file) {
  auto input = OpenFile<krStdInputStream>(file.GetName(), file);
  const uint64_t size = input.GetSize();
  Write(size);
  CopyInBlocks(size, [&](char* buffer, size_t count) {
    // ReadBytes raises if the file yields less than the size already written.
    krBIBasicTypes(input).ReadBytes(buffer, count);
    stream_->Write(buffer, count);
  });
  return *stream_;
}

krBinInputStream& krBIBasicTypes::Read(const krFile& file) {
  krFileReplacement replacement(file.GetName());
  auto output = OpenFile<krStdOutputStream>(replacement.GetPath(), file);
  CopyInBlocks(ReadSize(), [&](char* buffer, size_t count) {
    ReadBytes(buffer, count);
    output.Write(buffer, count);
  });
  // The output is closed before Commit, so that the file is complete when it takes its place.
  output.Close();
  replacement.Commit();
  return *stream_;
}

void krBIBasicTypes::ReadBytes(void* buffer, size_t count) {
  if (count && stream_->ReadCount(buffer, count) != count) throw krmiscException(2018);
}

// The float's value rounded half away from zero to six decimals.
double krBIBasicTypes::RestoreCompactDouble(float value) {
  // For 0.1f this is about 1000000.015; adding 5 and dividing by 10 gives 100000.5, which is cut
  // to 100000 and becomes 0.1.
  const double scaled = static_cast<double>(value) * 10000000.0;
  return std::trunc((scaled + (value < 0 ? -5 : 5)) / 10) / 1000000.0;
}

krBinInputStream& krBIBasicTypes::Read(krstring& text) {
  const uint64_t count = ReadSize();
  if (widths_.twoByteCharacters) {
    std::vector<char16_t> units;
    ReadArray<char16_t>(units, count);
    text = os::FromUtf16({units.data(), units.size()});
  } else {
    // Unsigned characters keep codes from 128 up positive when they are widened.
    std::vector<unsigned char> characters;
    ReadArray<unsigned char>(characters, count);
    text = std::wstring(characters.begin(), characters.end());
  }
  return *stream_;
}

}  // namespace misc
