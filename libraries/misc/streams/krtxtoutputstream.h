// Text output for dumps and logs: a stream that takes whole texts, and the text of each kind of value.
#pragma once

#include <iosfwd>
#include <type_traits>

#include "misc/krautopointer.h"
#include "misc/krstring.h"

namespace misc {

class KR_EXPORT krTxtOutputStream {
 public:
  virtual void Flush() = 0;
  virtual void Write(const krstring& text) = 0;
  virtual ~krTxtOutputStream();
};

// Writes to a standard stream, which must outlive it. Failures only mark that stream.
class KR_EXPORT krStdTxtOutputStream : public krTxtOutputStream {
 public:
  explicit krStdTxtOutputStream(std::wostream* stream) : stream_(stream) {}
  void Flush() override {}
  // A missing stream raises "Accessing KR_NULL pointer".
  void Write(const krstring& text) override;

 private:
  std::wostream* stream_;
};

inline krAutoPointer<krTxtOutputStream>& operator<<(krAutoPointer<krTxtOutputStream>& stream,
                                                    const krstring& text) {
  stream->Write(text);
  return stream;
}

// Integers in decimal, doubles with six decimals, "true" or "false".
template <class T>
  requires std::is_arithmetic_v<T>
krAutoPointer<krTxtOutputStream>& operator<<(krAutoPointer<krTxtOutputStream>& stream, T value) {
  if constexpr (std::is_same_v<T, bool>)
    return stream << krstring(value ? L"true" : L"false");
  else
    return stream << ToString(value);
}

}  // namespace misc
