#include "cadimport/dxfreader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "cadimport/vexception.h"

namespace {

std::string_view Trim(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

template <class T>
bool Parse(std::string_view text, T& value) {
  if (text.starts_with('+')) text.remove_prefix(1);
  return std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
}

char ToUpper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

}  // namespace

bool AreSameNames(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return ToUpper(x) == ToUpper(y); });
}

double ToNumber(std::string_view text) {
  double value;
  return Parse(text, value) && std::isfinite(value) ? value : std::numeric_limits<double>::quiet_NaN();
}

bool DxfObject::Is(std::string_view otherName) const {
  return AreSameNames(name, otherName);
}

const DxfPair* DxfObject::Find(int code) const {
  const auto pair =
      std::find_if(pairs.begin(), pairs.end(), [&](const DxfPair& p) { return p.code == code; });
  return pair == pairs.end() ? nullptr : &*pair;
}

std::string_view DxfObject::GetText(int code, std::string_view otherwise) const {
  const DxfPair* pair = Find(code);
  return pair ? pair->value : otherwise;
}

double DxfObject::GetNumber(int code, double otherwise) const {
  const DxfPair* pair = Find(code);
  return pair ? ToNumber(pair->value) : otherwise;
}

int DxfObject::GetInteger(int code, int otherwise) const {
  const DxfPair* pair = Find(code);
  int value;
  return pair && Parse(pair->value, value) ? value : otherwise;
}

DxfReader::DxfReader(std::string_view text) : text_(text) {
  // The binary form begins with a line of text and a null.
  if (text.substr(0, 32).find('\0') != std::string_view::npos) {
    throw VException("Binary DXF files can not be read");
  }
  if (text.starts_with("\xEF\xBB\xBF")) position_ = 3;
  // What stands before the first object are comments.
  do {
    hasPair_ = ReadPair();
  } while (hasPair_ && pair_.code != 0);
}

std::string_view DxfReader::ReadLine() {
  const size_t end = std::min(text_.find('\n', position_), text_.size());
  const std::string_view line = text_.substr(position_, end - position_);
  position_ = std::min(end + 1, text_.size());
  return Trim(line);
}

bool DxfReader::ReadPair() {
  const std::string_view code = ReadLine();
  // Empty lines may follow the last pair.
  if (position_ == text_.size() || (code.empty() && Trim(text_.substr(position_)).empty())) return false;
  if (!Parse(code, pair_.code)) throw VException("The file is no DXF file: a group code is missing");
  pair_.value = ReadLine();
  return true;
}

bool DxfReader::Read(DxfObject& object) {
  if (!hasPair_ || IsNext("EOF")) return false;
  object.name = pair_.value;
  object.pairs.clear();
  while ((hasPair_ = ReadPair()) && pair_.code != 0) object.pairs.push_back(pair_);
  return true;
}

bool DxfReader::IsNext(std::string_view name) const {
  return hasPair_ && AreSameNames(pair_.value, name);
}
