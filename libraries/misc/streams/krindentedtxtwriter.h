// Lays out nested objects as text: "class " and a name, then a line for each value with one tab a level.
//
//   class Box
//   	Corner = class Point
//   		x = 1.000000
//   	Length = 2.500000
//
// A nested object is written by WriteKey, BeginClass, its values, EndClass and MarkLineStart. No line break
// follows the last value.
#pragma once

#include <iosfwd>

#include "misc/streams/krtxtoutputstream.h"

namespace misc {

class KR_EXPORT krIndentedTxtWriter {
 public:
  // The stream must outlive the writer. The alignment is a number of tabs between " = " and the value.
  explicit krIndentedTxtWriter(std::wostream* stream, int alignment = 0)
      : stream_(stream), alignment_(alignment) {}

  void BeginClass(const krstring& name);
  void EndClass() { --depth_; }

  // Ends the line before, if there is one, and writes the tabs, the key and " = ".
  void WriteKey(const krstring& key);
  // A whole line; the value is a text, a number or a bool.
  template <class T>
  void WriteParam(const krstring& key, const T& value) {
    WriteKey(key);
    auto stream = GetStream();
    stream << value;
    MarkLineStart();
  }
  // Continues the line as it stands.
  void WriteRaw(const krstring& text);
  // The next key starts a new line.
  void MarkLineStart() { isLineEmpty_ = false; }

  krAutoPointer<krTxtOutputStream> GetStream() const;

 private:
  std::wostream* stream_;
  int depth_ = 0;
  bool isLineEmpty_ = true;
  int alignment_;
};

}  // namespace misc
