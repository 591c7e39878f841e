/*
 * Implements the base exception with its history, the math, memory and assertion errors built on
 * it, and the core's table of texts. An exception raised on top of an earlier one copies that
 * one's code, message and history, so the chain outlives the original. Math errors take their code
 * and prefix from DescribeMathKind, whereas krmiscException looks its text up in kCoreTexts.
 * Memory errors and assertions carry code 0 and build their message from their arguments.
 */
#include "misc/krexception.h"

namespace misc {

krException::krException(unsigned int code, const krstring& message, const krException* earlier)
    : message_(message), code_(code) {
  if (!earlier) return;
  history_.reserve(earlier->history_.size() + 1);
  // The earlier exception goes in front of its own history, which keeps the most recent first:
  // raising C on top of B, which was raised on A, gives B, A.
  history_.emplace_back(earlier->code_, earlier->message_);
  history_.insert(history_.end(), earlier->history_.begin(), earlier->history_.end());
}

krException::~krException() = default;

void krException::Throw() const {
  // Throws by static type, so a derived class that didn't override this would be cut down to
  // krException. krExceptionOf supplies the override, and the one for Clone.
  throw krException(*this);
}

krAutoPointer<krException> krException::Clone() const {
  return krAutoPointer<krException>(new krException(*this));
}

krstring krException::GetMessageWithHistory() const {
  krstring text = message_;
  for (size_t i = 0; i < history_.size(); ++i) {
    text += L":\n";
    // The indent is the position in the history, so the first entry has none: message C with
    // history B, A gives "C:", then "B:", then " A".
    text += krstring(std::wstring(i, L' ')) + history_[i].second;
  }
  return text;
}

namespace {

struct MathKind {
  const wchar_t* prefix;
  unsigned int code;
};

// Returns the code together with a prefix that ends in a colon and a blank, ready for the caller's
// detail. The codes also have rows in kCoreTexts, so a new kind needs its code in both places to
// be known to krmiscException too.
MathKind DescribeMathKind(krMathExceptionKind kind) {
  switch (kind) {
    case krMathExceptionKind::DivisionByZero:
      return {L"Division by zero: ", 7101};
    case krMathExceptionKind::MatrixNotSquare:
      return {L"Matrix not square: ", 7110};
    case krMathExceptionKind::IncompatibleVectors:
      return {L"Incompatible vectors: ", 7103};
    case krMathExceptionKind::IncompatibleMatrices:
      return {L"Incompatible matrices: ", 7104};
    case krMathExceptionKind::MatrixVectorIncompatible:
      return {L"Matrix and vector are incompatible: ", 7105};
    case krMathExceptionKind::InvalidMatrixParameters:
      return {L"Matrix creation parameters are invalid: ", 7111};
    case krMathExceptionKind::InvalidVectorParameters:
      return {L"Vector creation parameters are invalid: ", 7112};
    case krMathExceptionKind::ZeroDeterminant:
      return {L"Determinant is zero, cannot find matrix inverse: ", 7113};
    case krMathExceptionKind::IncompatibleMatrixPair:
      return {L"Incompatible pair of matrices for this operation: ", 7109};
  }
  // Reached only by a value outside the enumeration, such as one cast from an integer.
  return {L"Undefined MATH EXCEPTION TYPE!!! Please review krMathException: ", 7100};
}

}  // namespace

// The base is constructed before any member, so code and prefix are both fetched in its
// initializer; kind_ isn't available yet.
krMathException::krMathException(const krstring& detail, krMathExceptionKind kind)
    : krExceptionOf(DescribeMathKind(kind).code, DescribeMathKind(kind).prefix + detail), kind_(kind) {}

krMemoryException::krMemoryException(uint64_t size)
    : krExceptionOf(0, L"Allocation of " + ToString(size) + L" bytes failed."), size_(size) {}

void ThrowAssertion(const char* path, int line, const char* expression, const krstring& explanation) {
  krstring text =
      krstring(path) + L" (" + ToString(line) + L"): KR_ASSERT failed (" + krstring(expression) + L")";
  if (!explanation.IsEmpty()) text += L", " + explanation;
  throw krException(0, text);
}

}  // namespace misc

namespace {

// Rows must stay in ascending order of code, because FindExceptionText halves the range at each
// step and could miss a row that is out of place. A code without a row, such as 7102, ends the
// search at 7103, doesn't match and gets "Unknown error.".
constexpr misc::krExceptionText kCoreTexts[] = {
    {2018, L"Unexpected end of binary log stream!"},
    {2149, L"Unexpected end of output stream!"},
    {2157, L"Conversion from 64-bit data to 32-bit data failed"},
    {2576, L"Conversion from value to string failed"},
    {2578, L"String too big. It can not be stored"},
    {2579, L"Conversion from string to value failed"},
    {3600, L"The requested message doesn't exist!"},
    {3601, L"The requested file couldn't be loaded!"},
    {3602, L"Failed to unload the resource file!"},
    {3603, L"Failed locking specified resource!"},
    {3604, L"Failed loading specified resource!"},
    {3605, L"The requested resource was not found!"},
    {3606, L"Invalid entry found while parsing custom resource KRMSGMAP!"},
    {3607, L"Resource dll is not initialized!"},
    {5503, L"No container available, insertion failed."},
    {6000, L"USER_BREAK"},
    {6252, L"Parser not implemented!"},
    {6253, L"Unknown keyword!"},
    {7100, L"Undefined MATH EXCEPTION TYPE!!! Please review krMathException"},
    {7101, L"Division by zero exception"},
    {7103, L"Incompatible vectors"},
    {7104, L"Incompatible matrices"},
    {7105, L"Matrix and vector are incompatible"},
    {7109, L"Incompatible pair of matrices for this operation"},
    {7110, L"Matrix not square"},
    {7111, L"Matrix creation parameters are invalid"},
    {7112, L"Vector creation parameters are invalid"},
    {7113, L"Determinant is zero, cannot find matrix inverse"},
    {8000, L"Unrecognized action string"},
    {8001, L"The given action string is already employed"},
    {8002, L"Given action was not found in action string sheet"},
    {8003, L"No action string found for given file keyword"},
    {8004, L"No keyword found for given action string"},
    {8005, L"A keyword was already assigned for the given action string"},
    {8006, L"Value is out of range"},
    {8007, L"UTF-8 encoding is not supported"},
    {10008, L"Unknown file format."},
    {10009, L"Duplicate message IDs found during string table generation for resource dll."},
    {10011, L"Index out of bounds"},
    {10012, L"Unexpected end of input stream!"},
    {10013, L"Conversion to ascii failed"},
};

}  // namespace

// The code is kept even if the table has no text for it, so GetErrorCode still tells such errors
// apart.
krmiscException::krmiscException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, misc::GetExceptionText(kCoreTexts, code), earlier) {}
