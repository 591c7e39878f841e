// What the reader and the writer of the post sections of a machine's file share.
#pragma once

#include <span>

#include "post/krgenericpostdef.h"
#include "rigkitmachdef/machinexml.h"

namespace post::xml {

using misc::krstring;
using rigkit::xml::At;
using rigkit::xml::Get;
using rigkit::xml::GetNumber;
using rigkit::xml::GetPoint;
using rigkit::xml::HasPoint;
using rigkit::xml::Is;
using rigkit::xml::kDirection;
using rigkit::xml::kRotationPoint;
using rigkit::xml::Set;
using rigkit::xml::SetPoint;
using rigkit::xml::ToLimit;
using rigkit::xml::ToNumber;
using rigkit::xml::Triple;
using Point = krGenericPostDef::Point;
using Matrix = krGenericPostDef::Matrix;

inline const Triple kCuttingDirection{L"dx", L"dy", L"dz"};

// By the numbers of the enumerations. Words behind the last one are read and never written.
inline constexpr const wchar_t* kDetectionModes[] = {L"autodetect_full", L"autodetect_semiautomatic",
                                                     L"manual_mode", L"unknown_detection_mode"};
inline constexpr const wchar_t* kMachineTypes[] = {
    L"unknown_machine_definition_type", L"mill", L"turn", L"contour", L"laser", L"knife-grinding"};
inline constexpr const wchar_t* kOrders[] = {L"first", L"second", L"third"};
inline constexpr const wchar_t* kPositions[] = {L"head", L"table"};

// The last word for a number that has none.
template <class Enum>
krstring GetWord(Enum value, std::span<const wchar_t* const> words) {
  return words[std::min(static_cast<size_t>(value), words.size() - 1)];
}
// False, without a change, for a text that is none of the words.
template <class Enum>
bool FindWord(const krstring& text, std::span<const wchar_t* const> words, Enum& value) {
  for (size_t i = 0; i < words.size(); ++i) {
    if (!Is(text, words[i])) continue;
    value = static_cast<Enum>(i);
    return true;
  }
  return false;
}

inline TiXmlElement& Append(TiXmlNode& parent, const char* name) {
  auto* element = new TiXmlElement(name);
  parent.LinkEndChild(element);
  return *element;
}

}  // namespace post::xml
