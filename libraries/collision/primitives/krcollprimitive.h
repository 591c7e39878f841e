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
  // The outer solid, in a frame whose origin lies on the tool axis at the frame height above the tip.
  const prof::Werkzeug& GetElement() const { return *element_; }
  double GetFrameHeight() const { return frameHeight_; }
  // The heights in that frame between which the piece lies.
  const krCollCut& GetRange() const { return range_; }
  // The same solid with its bore; null if it has none.
  const prof::HohlWerkzeug* GetHollow() const { return hollow_.Get(); }

  // The smallest box around the piece, without regard to its bore.
  cadcam::kr3dBoundingBox<double> GetBox(const krStaticPos& position) const;

 private:
  krCollPiece piece_;
  double frameHeight_;
  krCollCut range_;
  krElement element_, bore_;
  misc::krAutoPointer<const prof::HohlWerkzeug> hollow_;
};

}  // namespace cc
