/*
 * Puts each piece into the stream at once, but holds a line break back until the next key asks for
 * it.
 */
#include "misc/streams/krindentedtxtwriter.h"

#include <algorithm>

namespace misc {

namespace {

// A negative count gives no tabs; converted to a string length it would be huge.
krstring Tabs(int count) {
  return std::wstring(std::max(count, 0), L'\t');
}

}  // namespace

void krIndentedTxtWriter::BeginClass(const krstring& name) {
  WriteRaw(L"class " + name);
  ++depth_;
  MarkLineStart();
}

void krIndentedTxtWriter::WriteKey(const krstring& key) {
  // Nothing to break before the first key, as the flag starts out true.
  if (!isLineEmpty_) WriteRaw(L"\n");
  isLineEmpty_ = true;
  WriteRaw(Tabs(depth_) + key + L" = " + Tabs(alignment_));
}

void krIndentedTxtWriter::WriteRaw(const krstring& text) {
  krStdTxtOutputStream(stream_).Write(text);
}

krAutoPointer<krTxtOutputStream> krIndentedTxtWriter::GetStream() const {
  return MakeAutoPointer<krStdTxtOutputStream>(stream_);
}

}  // namespace misc
