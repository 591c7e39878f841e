// The bases of the tools that have one arbor and one holder.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "cadcam/toolparts/krtoolpartdefinition.h"

namespace cadcam {

class KR_EXPORT krToolWithHolder : public krTool {
 public:
  const krHolderDefinition& GetHolder() const override { return holder_; }
  const krArborDefinition& GetArbor() const override { return arbor_; }
  void Scale(Units units, const double& factor) override;

 protected:
  // Holder and arbor are converted into the tool's units, meshes as they are marked.
  krToolWithHolder(const krHolderDefinition& holder, const krArborDefinition& arbor, Units units);

 private:
  krArborDefinition arbor_;
  krHolderDefinition holder_;
};

// Bodies of revolution about the tool axis.
class KR_EXPORT krRevolvedTool : public krToolWithHolder {
 public:
  virtual double GetToolDiameter() const = 0;

 protected:
  // A wrong profile of holder or arbor raises 2106 on top of the cause.
  krRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor, Units units);
};

// Turning tools and other bodies that are swept along a line.
class KR_EXPORT krExtrudedTool : public krToolWithHolder {
 public:
 protected:
  using krToolWithHolder::krToolWithHolder;
};

}  // namespace cadcam
