// Research switches: named values of a job that try out what has no parameter yet. researchswitches.h lists
// them all.
//
// They stand in the parameters' ResearchProjectSettings, one "name=value" a line. A switch that isn't set
// gives the caller's default. Text that is no number raises 2579 where a number is asked for.
#pragma once

#include <type_traits>

#include "misc/krstring.h"

class kr5axParams;

struct KR_EXPORT krResearchProject {
  // "true", "false" or a number; 0 is false.
  static bool GetBoolParam(const kr5axParams& params, const misc::krstring& name, bool defaultValue);
  static int GetIntParam(const kr5axParams& params, const misc::krstring& name, int defaultValue);
  static double GetDoubleParam(const kr5axParams& params, const misc::krstring& name, double defaultValue);
  static misc::krstring GetStringParam(const kr5axParams& params, const misc::krstring& name,
                                       const misc::krstring& defaultValue);
  // The same with every %NAME% replaced by that environment variable, if there is one.
  static misc::krstring GetStringParamExp(const kr5axParams& params, const misc::krstring& name,
                                          const misc::krstring& defaultValue);
};

// One switch with its default.
template <class T>
struct krResearchSwitch {
  const wchar_t* name;
  T defaultValue;

  T Get(const kr5axParams& params) const {
    if constexpr (std::is_same_v<T, bool>) {
      return krResearchProject::GetBoolParam(params, name, defaultValue);
    } else if constexpr (std::is_same_v<T, int>) {
      return krResearchProject::GetIntParam(params, name, defaultValue);
    } else {
      static_assert(std::is_same_v<T, double>);
      return krResearchProject::GetDoubleParam(params, name, defaultValue);
    }
  }
};

// A switch that wins over a value from elsewhere, which counts where the switch isn't set.
template <class T>
struct krResearchOverride {
  const wchar_t* name;

  T Get(const kr5axParams& params, T value) const { return krResearchSwitch<T>{name, value}.Get(params); }
};

struct krResearchText {
  const wchar_t* name;
  const wchar_t* defaultValue;

  misc::krstring Get(const kr5axParams& params) const {
    return krResearchProject::GetStringParam(params, name, defaultValue);
  }
  misc::krstring GetExpanded(const kr5axParams& params) const {
    return krResearchProject::GetStringParamExp(params, name, defaultValue);
  }
};
