// What the user interface of a host keeps with a job: names of files and an axis.
#pragma once

#include <vector>

#include "misc/krstring.h"
#include "params/kraxisdefinition.h"

class KR_EXPORT kr5axUIParams : public measures::krMeasurable {
 public:
  explicit kr5axUIParams(measures::krUnitsFactory::Units units)
      : krMeasurable(units), axisDefinition_(units) {}

  void Scale(measures::krUnitsFactory::Units units, const double& factor) override;

  const std::vector<misc::krstring>& GetFileNames() const { return names_; }
  // Adds the path's file name. One that is there already gets " (1)" behind it, or the next number that is
  // free.
  void AddFileName(const misc::krstring& path);
  void ClearFileNames() { names_.clear(); }

  const krAxisDefinition& GetAxisDefinition() const { return axisDefinition_; }
  // An axis whose points are equal raises kr5axParamsEx.
  void SetAxisDefinition(const krAxisDefinition& axisDefinition);

 private:
  std::vector<misc::krstring> names_;
  krAxisDefinition axisDefinition_;
};
