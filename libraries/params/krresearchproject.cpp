/*
 * Looks up named values in the job's research settings text and converts them to the type that is
 * asked for. Find scans the text anew at each lookup, so nothing is cached and a changed text
 * counts at once. The number getters pass through GetNumber, the Boolean one tries two words
 * first, and GetStringParamExp builds on GetStringParam.
 */
#include "params/krresearchproject.h"

#include <optional>
#include <string_view>

#include "misc/trimblanks.h"
#include "params/kr5axparams.h"
#include "platform/os/environment.h"

namespace {

// The first line with the name wins, and case counts. Only the first equals sign splits a line, so
// "a = b=c" gives "b=c" for a. A name with nothing behind the sign gives an empty text, which is
// not the same as no result.
std::optional<misc::krstring> Find(const kr5axParams& params, const misc::krstring& name) {
  std::wstring_view rest = params.GetResearchProjectSettings().Wide();
  while (!rest.empty()) {
    const std::wstring_view line = rest.substr(0, rest.find(L'\n'));
    // The last line may have no line break behind it, so the step is capped at what is left.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    const size_t sign = line.find(L'=');
    if (sign != line.npos && misc::TrimBlanks(line.substr(0, sign)) == name.Wide()) {
      return misc::krstring(std::wstring(misc::TrimBlanks(line.substr(sign + 1))));
    }
  }
  return {};
}

template <class T>
T GetNumber(const kr5axParams& params, const misc::krstring& name, T defaultValue) {
  // The parameter is the function's own copy, so the parsed number can overwrite it.
  if (const auto text = Find(params, name)) misc::FromString(*text, defaultValue);
  return defaultValue;
}

}  // namespace

bool krResearchProject::GetBoolParam(const kr5axParams& params, const misc::krstring& name,
                                     bool defaultValue) {
  auto text = Find(params, name);
  if (!text) return defaultValue;
  text->ToLower();
  if (*text == L"true" || *text == L"false") return *text == L"true";
  // The 0.0 makes this parse a double, so that "0.5" counts as true.
  return GetNumber(params, name, 0.0) != 0;
}

int krResearchProject::GetIntParam(const kr5axParams& params, const misc::krstring& name, int defaultValue) {
  return GetNumber(params, name, defaultValue);
}

double krResearchProject::GetDoubleParam(const kr5axParams& params, const misc::krstring& name,
                                         double defaultValue) {
  return GetNumber(params, name, defaultValue);
}

misc::krstring krResearchProject::GetStringParam(const kr5axParams& params, const misc::krstring& name,
                                                 const misc::krstring& defaultValue) {
  return Find(params, name).value_or(defaultValue);
}

misc::krstring krResearchProject::GetStringParamExp(const kr5axParams& params, const misc::krstring& name,
                                                    const misc::krstring& defaultValue) {
  std::wstring text = GetStringParam(params, name, defaultValue).Wide();
  size_t begin = 0, end;
  while ((begin = text.find(L'%', begin)) != text.npos && (end = text.find(L'%', begin + 1)) != text.npos) {
    const misc::krstring variable(text.substr(begin + 1, end - begin - 1));
    const auto value = os::GetEnvironmentVariable(misc::ToNarrowString(variable));
    if (!value) {
      // The closing sign of an unknown name may open the next one: in "50%x%TEMP%" x is tried
      // first, then TEMP.
      begin = end;
      continue;
    }
    const std::wstring expanded = misc::krstring(*value).Wide();
    text.replace(begin, end + 1 - begin, expanded);
    // Goes on behind the inserted text, so percent signs in a variable's value aren't expanded
    // again.
    begin += expanded.size();
  }
  return text;
}
