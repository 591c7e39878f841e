// A tool with its holder as collision questions see it: solids of revolution about one axis.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "collision/contact/hohlwerkzeug.h"
#include "collision/primitives/krcreateelement.h"

namespace cc {

// A finished piece of a tool. The element's frame is that of the whole tool: its origin is the tool tip, its
// z axis points to the shank. A piece that stands higher has its height in the element.
class KR_EXPORT krCollElement {
 public:
  explicit krCollElement(krElement body);
  // A piece with a bore, which must have the same height: see prof::HohlWerkzeug.
  krCollElement(krElement body, krElement bore);

  const prof::Werkzeug& GetBody() const { return *body_; }
  // Null for a piece without a bore.
  const prof::HohlWerkzeug* GetHollow() const { return hollow_.Get(); }
  double GetBottom() const { return bottom_; }
  double GetTop() const { return top_; }

 private:
  krElement body_, bore_;
  misc::krAutoPointer<const prof::HohlWerkzeug> hollow_;
  double bottom_, top_;
};

// One or more pieces that move together.
using krCollElements = std::span<const krCollElement>;

// Never changes once it is made: operations and threads share it.
class KR_EXPORT krCollTool {
 public:
  // The parts in the order in which they are checked. In a mask of parts, part i has the bit 1 << i.
  enum Part { CuttingPart, Shoulder, Arbor, Holder, Extender, PartCount };

  // Parts that are not checked stay empty. The extender value is the diagonal of the box of all parts but the
  // extender.
  krCollTool(std::array<std::vector<krCollElement>, PartCount> parts, double extenderValue, double radius);

  krCollElements GetElements() const { return elements_; }
  krCollElements GetElements(Part part) const {
    return GetElements().subspan(first_[part], first_[part + 1] - first_[part]);
  }
  // Whether the infinite extender above the tool is checked.
  bool HasExtender() const { return !GetElements(Extender).empty(); }
  double GetExtenderValue() const { return extenderValue_; }
  // Half the tool's diameter; 0 for tools that are neither revolved nor wires.
  double GetRadius() const { return radius_; }

 private:
  std::vector<krCollElement> elements_;
  std::array<size_t, PartCount + 1> first_{};
  double extenderValue_, radius_;
};

}  // namespace cc
