// How one function names the members of a block for krBinOutput and for krBinInput. In it the file is called
// file, and the object constant or not.
#pragma once

#include <type_traits>

// The value that object.GetX() returns, which reading hands to object.SetX().
#define KR_CODE_MEMBER(object, X) \
  CodeMember(file, object.Get##X(), [&](const auto& value) { object.Set##X(value); })

// The role X of an object; behind it may stand the first version that has it.
#define KR_CODE_ROLE(object, X, ...) \
  file.Role(object.Get##X(), [&](const auto& value) { object.Set##X(value); } __VA_OPT__(, ) __VA_ARGS__)

template <class File>
inline constexpr bool kIsInput = std::remove_reference_t<File>::kIsInput;

template <class File, class Value, class Set, class Code>
void CodeMember(File& file, const Value& value, const Set& set, const Code& code) {
  if constexpr (kIsInput<File>) {
    Value read = value;
    code(file, read);
    set(read);
  } else {
    code(file, value);
  }
}

template <class File, class Value, class Set>
void CodeMember(File& file, const Value& value, const Set& set) {
  CodeMember(file, value, set, [](File& to, auto& member) { to.Code(member); });
}
