// The words and number formats of machine definition files.
#pragma once

#include <tinyxml.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "misc/hasdecimalcomma.h"
#include "misc/krexception.h"
#include "misc/streams/krtixmlreadwritehelper.h"
#include "rigkitmachdef/krappearance.h"
#include "rigkitmachdef/krobjgettype.h"

namespace rigkit::xml {

using misc::krstring;
using Matrix = mkdKinematicObject::Matrix;
using Point = mkdKinematicObject::Point;

struct TypeWord {
  krObjType type;
  const wchar_t* word;
};
// The "objtype" of "geometry" elements.
inline constexpr TypeWord kBodyTypes[] = {
    {HeldTool, L"tool"},       {ToolpathGeometry, L"toolpath"},  {WorkPiece, L"workpiece"},
    {Fixture, L"fixture"},     {StockGeometry, L"stock"},        {InitialStock, L"initialstock"},
    {TailStock, L"tailstock"}, {PolygonalGeometry, L"geometry"}, {WireEDMHead, L"wireedmhead"},
};

// The attributes of three numbers that belong together.
using Triple = std::array<krstring, 3>;
inline const Triple kDirection{L"x", L"y", L"z"}, kRotationPoint{L"rzx", L"rzy", L"rzz"},
    kColor{L"clrr", L"clrg", L"clrb"}, kCuttingColor{L"cuttr", L"cuttg", L"cuttb"},
    kNonCuttingColor{L"noncuttr", L"noncuttg", L"noncuttb"}, kArborColor{L"arborr", L"arborg", L"arborb"},
    kHolderColor{L"holderr", L"holderg", L"holderb"};

// A spindle's word, and the attribute that says whether it is reversed.
struct SpindleWords {
  const wchar_t *type, *reversed;
};
inline constexpr SpindleWords kHolderSpindle{L"holder_spindle", L"reverse_tool_spindle_rotation"},
    kWorkpieceSpindle{L"workpiece_spindle", L"reverse_workpiece_spindle_orientation"};

inline krstring Get(const TiXmlElement& element, const krstring& name) {
  return misc::krTiXMLReadWriteHelper::GetAttributeValue(&element, name);
}
inline void Set(TiXmlElement& element, const krstring& name, const krstring& value) {
  misc::krTiXMLReadWriteHelper::SetAttribute(&element, name, value);
}
inline krstring ToLower(krstring text) {
  text.ToLower();
  return text;
}
inline bool Is(const krstring& text, const wchar_t* word) {
  return text.Wide() == word;
}

// Raises 2579; its history tells the author of the file which attribute is missing or is no number.
[[noreturn]] void ThrowNoNumber(const krstring& attribute, const krstring& text);
// The number in the text of an attribute, which has no decimal comma. A limit may be infinite.
template <class T = float>
T ToLimit(const krstring& attribute, const krstring& text) {
  T value = std::numeric_limits<T>::quiet_NaN();
  try {
    if (!misc::HasDecimalComma(text)) misc::FromString(text, value);
  } catch (const krmiscException&) {
  }
  if (std::isnan(value)) ThrowNoNumber(attribute, text);
  return value;
}
template <class T = float>
T ToNumber(const krstring& attribute, const krstring& text) {
  const T value = ToLimit<T>(attribute, text);
  if (std::isinf(value)) ThrowNoNumber(attribute, text);
  return value;
}
template <class T = float>
T GetNumber(const TiXmlElement& element, const krstring& attribute) {
  return ToNumber<T>(attribute, Get(element, attribute));
}

// Puts the element, its name and its line at the end of the history.
void AddPlace(misc::krException& exception, const TiXmlElement& element);
// Does something with an element. What goes wrong there names it.
template <class Action>
void At(const TiXmlElement& element, const Action& action) try {
  action();
} catch (misc::krException& exception) {
  AddPlace(exception, element);
  throw;
}

inline bool HasPoint(const TiXmlElement& element, const Triple& triple) {
  return std::ranges::none_of(triple, [&](const krstring& name) { return Get(element, name).IsEmpty(); });
}
// Raises 2579 where one of the numbers is missing.
template <class T = float>
cadcam::krTPoint3d<T> GetPoint(const TiXmlElement& element, const Triple& triple) {
  return {GetNumber<T>(element, triple[0]), GetNumber<T>(element, triple[1]),
          GetNumber<T>(element, triple[2])};
}
template <class T>
void SetPoint(TiXmlElement& element, const Triple& triple, const cadcam::krTPoint3d<T>& point,
              unsigned short decimals = 8) {
  for (int i = 0; i < 3; ++i)
    Set(element, triple[static_cast<size_t>(i)], misc::ToString(point[i], decimals));
}
inline Point ToPoint(const mmedia::krColor& color) {
  return {color.red, color.green, color.blue};
}
inline mmedia::krColor ToColor(const Point& point) {
  return {point.x, point.y, point.z};
}

// That the identity takes the place of a matrix that does more than turn and move. The outcome says what
// becomes of the identity.
void WarnOfMatrix(const krstring& name, const wchar_t* outcome);

}  // namespace rigkit::xml
