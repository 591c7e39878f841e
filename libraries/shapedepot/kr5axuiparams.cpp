/*
 * Keeps an axis in the units of the object that holds it, next to file names that all differ.
 */
#include "shapedepot/kr5axuiparams.h"

#include <algorithm>

void kr5axUIParams::Scale(measures::krUnitsFactory::Units units, const double& factor) {
  axisDefinition_.ChangeUnits(units, factor == 1.0);
}

void kr5axUIParams::AddFileName(const misc::krstring& path) {
  const std::wstring& text = path.Wide();
  // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the whole text is the
  // name.
  const misc::krstring name = text.substr(text.find_last_of(L"\\/") + 1);
  misc::krstring candidate = name;
  for (int i = 1; std::find(names_.begin(), names_.end(), candidate) != names_.end(); ++i)
    candidate = name + L" (" + misc::ToString(i) + L")";
  names_.push_back(candidate);
}

void kr5axUIParams::SetAxisDefinition(const krAxisDefinition& axisDefinition) {
  // Raises before the assignment, so a refused axis leaves the old one in place.
  axisDefinition.ValidateLine();
  axisDefinition_ = axisDefinition;
  axisDefinition_.ChangeUnits(GetUnits());
}
