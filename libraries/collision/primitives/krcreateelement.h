// The tool elements of straight and of arched pieces of a profile.
#pragma once

#include "collision/contact/werkzeug.h"
#include "collision/primitives/krcollpiece.h"
#include "misc/krautopointer.h"

namespace cc {

// Elements never change: primitives share them.
using krElement = misc::krAutoPointer<const prof::Werkzeug>;

// A cylinder or a cone. Lengths below 1e-9 raise prof::WerkzeugFehler.
KR_EXPORT krElement CreateConeElement(double height, double lowerRadius, double upperRadius, double z);
// The solid whose side is a piece of an arc, also a cone if the piece is all but straight.
KR_EXPORT krElement CreateBarrelElement(const krCollArc& arc, const krCollCut& range);

}  // namespace cc
