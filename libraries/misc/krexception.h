// The base of every exception of the library, and the exceptions of the core.
//
// An exception carries a message, a code and the history of the exceptions on top of which it was raised. It
// is no std::exception. Each area derives a class whose constructor takes its text from a code table.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "misc/krautopointer.h"
#include "misc/krstring.h"

namespace misc {

class KR_EXPORT krException {
 public:
  krException(unsigned int code, const krstring& message, const krException* earlier = nullptr);
  krException(const krException&) = default;
  krException& operator=(const krException&) = default;
  virtual ~krException();

  // Throws, or returns on the heap, a copy of the exception as its own class.
  [[noreturn]] virtual void Throw() const;
  virtual krAutoPointer<krException> Clone() const;

  unsigned int GetErrorCode() const { return code_; }
  void SetErrorCode(unsigned int code) { code_ = code; }
  const krstring& GetMessage() const { return message_; }
  void SetMessage(const krstring& message) { message_ = message; }

  // (code, message) of the earlier exceptions, the most recent first.
  using History = std::vector<std::pair<uint32_t, krstring>>;
  const History& GetHistory() const { return history_; }
  // The message, then the history's messages, each on its own line and indented one blank further.
  krstring GetMessageWithHistory() const;

 private:
  krstring message_;
  uint32_t code_;
  History history_;
};

// Gives a class of exceptions its own Throw and Clone.
template <class Derived, class Base = krException>
class krExceptionOf : public Base {
 public:
  using Base::Base;
  [[noreturn]] void Throw() const override { throw static_cast<const Derived&>(*this); }
  krAutoPointer<krException> Clone() const override {
    return krAutoPointer<krException>(new Derived(static_cast<const Derived&>(*this)));
  }
};

// One row of a code table; tables are sorted by code.
struct krExceptionText {
  int code;
  const wchar_t* text;
};
// The text of a code, or null.
template <size_t N>
const wchar_t* FindExceptionText(const krExceptionText (&table)[N], int code) {
  size_t low = 0, high = N;
  while (low < high) {
    const size_t middle = (low + high) / 2;
    (table[middle].code < code ? low : high) = table[middle].code < code ? middle + 1 : middle;
  }
  return low < N && table[low].code == code ? table[low].text : nullptr;
}

// The same, with the text that stands for every code without a row.
template <size_t N>
const wchar_t* GetExceptionText(const krExceptionText (&table)[N], unsigned int code) {
  const wchar_t* text = FindExceptionText(table, static_cast<int>(code));
  return text ? text : L"Unknown error.";
}

enum class krMathExceptionKind : uint32_t {
  DivisionByZero,
  MatrixNotSquare,
  IncompatibleVectors,
  IncompatibleMatrices,
  MatrixVectorIncompatible,
  InvalidMatrixParameters,
  InvalidVectorParameters,
  ZeroDeterminant,
  IncompatibleMatrixPair
};

class KR_EXPORT krMathException : public krExceptionOf<krMathException> {
 public:
  krMathException(const krstring& detail, krMathExceptionKind kind);
  krMathExceptionKind GetKind() const { return kind_; }

 private:
  krMathExceptionKind kind_;
};

class KR_EXPORT krMemoryException : public krExceptionOf<krMemoryException> {
 public:
  explicit krMemoryException(uint64_t size);
  uint64_t GetSize() const { return size_; }

 private:
  uint64_t size_;
};

// Base of the range exceptions.
class KR_EXPORT krBaseRangeException : public krExceptionOf<krBaseRangeException> {
 public:
  krBaseRangeException(const krstring& message, uint32_t kind) : krExceptionOf(0, message), kind_(kind) {}
  uint32_t GetKind() const { return kind_; }

 private:
  uint32_t kind_;
};

template <class T>
class KR_EXPORT krIdxRangeException : public krExceptionOf<krIdxRangeException<T>> {
 public:
  krIdxRangeException(const T& maxIndex, const T& index)
      : krExceptionOf<krIdxRangeException>(0, L"Index out of bounds. Max index accepted: " +
                                                  ToString(maxIndex) + L", index given: " + ToString(index) +
                                                  L"."),
        maxIndex_(maxIndex),
        index_(index) {}
  T GetMaxIndex() const { return maxIndex_; }
  T GetIndex() const { return index_; }

 private:
  T maxIndex_, index_;
};

// An assertion that names its own place, or one given as literals where the text is part of an interface.
[[noreturn]] KR_EXPORT void ThrowAssertion(const char* path, int line, const char* expression,
                                           const krstring& explanation = {});

}  // namespace misc

// The core's exception; its message comes from the core table.
class KR_EXPORT krmiscException : public misc::krExceptionOf<krmiscException> {
 public:
  explicit krmiscException(unsigned int code, const misc::krException* earlier = nullptr);
};

// Raises misc::krException with code 0 when the expression is false; stays on in release builds.
#define KR_ASSERT(expression, ...) \
  ((expression) ? void() : ::misc::ThrowAssertion(__FILE__, __LINE__, #expression __VA_OPT__(, ) __VA_ARGS__))
