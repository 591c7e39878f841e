/*
 * Turns a parameter object into indented XML by walking its table of values instead of naming
 * members. Serialize first brings a copy into one unit, then hands it to a Writer, which recurses
 * through nested objects, records and lists and ends at Value elements. Addresses found through
 * the table are untyped, so the kind of a value alone decides how its memory is read.
 */
#include "params/kr5axparamsxmlserializer.h"

#include <charconv>
#include <ostream>
#include <string>

#include "params/kr5axparams.h"
#include "params/krparamstable.h"

namespace {

using krtpengine::krParamsTable;
using krtpengine::krParamsValue;
using krtpengine::krValueKind;

// Replaces markup characters by numeric references, so & becomes &#38;. A carriage return needs
// one too, because XML parsers turn a bare one into a line feed. Other control characters are
// forbidden in XML 1.0 and become U+FFFD.
std::wstring Escape(const std::wstring& text) {
  std::wstring result;
  for (const wchar_t c : text) {
    if (c == L'&' || c == L'<' || c == L'>' || c == L'"' || c == L'\r') {
      result += L"&#" + std::to_wstring(static_cast<int>(c)) + L";";
    } else {
      const bool isAllowed = c >= L' ' || c == L'\n' || c == L'\t';
      result += isAllowed ? c : L'\uFFFD';
    }
  }
  return result;
}

// The shortest text that gives the same number again.
std::wstring ToText(double value) {
  // The longest such text has 24 characters, as in -2.2250738585072014e-308, so 32 suffice. No
  // terminator is written, hence the end pointer.
  char buffer[32];
  return std::wstring(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

// Kinds made of doubles share the last case: a point (1, 2.5, 0) gives "1 2.5 0". Write handles
// classes, records, lists and enumerations before it comes here.
std::wstring ToText(const krParamsValue& value, const void* address) {
  switch (value.kind) {
    case krValueKind::Bool:
      return *static_cast<const bool*>(address) ? L"true" : L"false";
    case krValueKind::Int:
      return std::to_wstring(*static_cast<const int*>(address));
    case krValueKind::UInt:
      return std::to_wstring(*static_cast<const unsigned int*>(address));
    case krValueKind::Size:
      return std::to_wstring(*static_cast<const size_t*>(address));
    case krValueKind::Text:
      return Escape(static_cast<const misc::krstring*>(address)->Wide());
    default:
      std::wstring text;
      const auto* doubles = static_cast<const double*>(address);
      for (size_t i = 0; i < krtpengine::GetNumberOfDoubles(value.kind); ++i) {
        text += (i ? L" " : L"") + ToText(doubles[i]);
      }
      return text;
  }
}

class Writer {
 public:
  explicit Writer(std::wostream& stream) : stream_(stream) {}

  void WriteObject(const krParamsTable& table, const void* object, const std::wstring& name) {
    Open(L"Object", name);
    krtpengine::krValueBuffer unused;
    for (const krParamsValue& value : table.values) {
      if (value.IsStored()) Write(value, value.Find(object, unused), L" Name=\"" + Widen(value.key) + L"\"");
    }
    Close(L"Object");
  }

 private:
  // Widens char by char, which is right for ASCII keys and texts only.
  static std::wstring Widen(const std::string& text) { return {text.begin(), text.end()}; }

  // The name is an attribute, which the elements of lists don't have.
  void Write(const krParamsValue& value, const void* address, const std::wstring& name) {
    if (value.kind == krValueKind::Class || value.kind == krValueKind::Record) {
      WriteObject(value.GetTable(), address, name);
    } else if (value.kind == krValueKind::List) {
      Open(L"List", name);
      for (size_t i = 0; i < value.GetList().getSize(address); ++i) {
        Write(value.GetList().element, value.GetList().GetElement(address, i), L"");
      }
      Close(L"List");
    } else if (value.kind == krValueKind::Enum) {
      int number;
      // The enumeration's own type isn't known here, so its bytes are copied; it must be as large
      // as an int.
      std::memcpy(&number, address, sizeof number);
      const std::wstring text = Escape(Widen(value.GetEnumText(number)));
      WriteLine(L"<Value" + name + L" Text=\"" + text + L"\">" + std::to_wstring(number) + L"</Value>");
    } else {
      WriteLine(L"<Value" + name + L">" + ToText(value, address) + L"</Value>");
    }
  }

  void Open(const std::wstring& element, const std::wstring& attributes) {
    WriteLine(L"<" + element + attributes + L">");
    indentation_ += L"  ";
  }
  void Close(const std::wstring& element) {
    // Takes back the two spaces that Open added, so the calls must come in pairs.
    indentation_.resize(indentation_.size() - 2);
    WriteLine(L"</" + element + L">");
  }
  void WriteLine(const std::wstring& line) { stream_ << indentation_ << line << L'\n'; }

  std::wostream& stream_;
  std::wstring indentation_;
};

}  // namespace

void kr5axParamsXmlSerializer::Serialize(std::wostream& stream, const kr5axParams& given) {
  // UnifyUnits changes nested objects, which the caller's set must not feel. Without it the Units
  // attribute of the root would not hold for the whole document.
  kr5axParams params = given;
  params.UnifyUnits();
  stream << L"<?xml version=\"1.0\"?>\n";
  const bool isMetric = params.GetUnits() == measures::krUnitsFactory::Metric;
  Writer(stream).WriteObject(
      params.GetTable(), &params,
      isMetric ? L" Name=\"kr5axParams\" Units=\"mm\"" : L" Name=\"kr5axParams\" Units=\"inch\"");
}
