// A finished piece of a tool with the contact element that answers for it.
#pragma once

#include "collision/contact/hohlwerkzeug.h"
#include "collision/primitives/krcollpiece.h"
#include "collision/primitives/krcreateelement.h"
#include "collision/primitives/krdynamicpos.h"
#include "mathdef/krboundingbox.h"

namespace cc {

// Never changes, so threads share it, and copies share the element. Where the tool stands is an argument of
// every question.
class KR_EXPORT krCollPrimitive {
 public:
  // Sizes that make no solid raise a CollCoreException 7000.
  explicit krCollPrimitive(const krCollPiece& piece);

  const krCollPiece& GetPiece() const { return piece_; }
  // The outer solid in the frame of the whole tool: its origin is the tool tip, its z axis points to the
  // shank. So the pieces of a tool share one position and one motion. Of a mesh, the cylinder around it.
  const prof::Werkzeug& GetElement() const { return *element_; }
  // The same solid with its bore; null if it has none.
  const prof::HohlWerkzeug* GetHollow() const { return hollow_.Get(); }

  // The heights above the tip at which it ends.
  double GetBottom() const { return piece_.z; }
  double GetTop() const { return top_; }
  double GetMaxRadius() const { return maxRadius_; }

  // The smallest box around the piece, without regard to its bore.
  cadcam::kr3dBoundingBox<double> GetBox(const krStaticPos& position) const;

 private:
  krCollPiece piece_;
  double top_, maxRadius_;
  krElement element_, bore_;
  misc::krAutoPointer<const prof::HohlWerkzeug> hollow_;
};

}  // namespace cc
