// Research switches: named values of a job that try out what has no parameter yet.
//
// They stand in the parameters' ResearchProjectSettings, one "name=value" a line. A switch that isn't set
// gives the caller's default. Text that is no number raises 2579 where a number is asked for.
#pragma once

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
