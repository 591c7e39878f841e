// The sections of a toolpath slice: cuts, and the links between them.
#pragma once

#include "cadcam/toolpath/krmovesaccessor.h"
#include "cadcam/toolpath/krtpgenericattributes.h"
#include "cadcam/toolpath/krtpsectionfit.h"

namespace cadcam {

enum class krTPSectionKind : uint32_t { Contour = 1, Link };

class KR_EXPORT krTPSection : public krMovesAccessor<krTPSectionFit>, public krTPGenericAttributes {
 public:
  krTPSection() = default;
  explicit krTPSection(const krTPGenericAttributes& attributes) : krTPGenericAttributes(attributes) {}
  virtual krTPSectionKind GetKind() const = 0;
  // A section of the same class that shares the fits.
  virtual misc::krAutoPointer<krTPSection> Clone() const = 0;

 protected:
  // Moves are not appended to a helix: a polyline follows it.
  void EnsureChild() override;
};

class KR_EXPORT krTPContour : public krTPSection {
 public:
  using krTPSection::krTPSection;
  krTPSectionKind GetKind() const override { return krTPSectionKind::Contour; }
  misc::krAutoPointer<krTPSection> Clone() const override;
};

class KR_EXPORT krTPLink : public krTPSection {
 public:
  // Other values occur in files.
  enum Type : uint32_t { Approach = 0, Connection = 2, Retract = 5 };

  using krTPSection::krTPSection;
  krTPSectionKind GetKind() const override { return krTPSectionKind::Link; }
  misc::krAutoPointer<krTPSection> Clone() const override;

  uint32_t GetLinkValue() const { return linkValue_; }
  void SetLinkValue(uint32_t value) { linkValue_ = value; }

 private:
  uint32_t linkValue_ = Connection;
};

}  // namespace cadcam
