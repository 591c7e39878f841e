// The tool elements of straight and of arched pieces of a profile.
#pragma once

#include "collision/contact/werkzeug.h"
#include "misc/krautopointer.h"

namespace cc {

// Elements never change: primitives share them.
using krElement = misc::krAutoPointer<const prof::Werkzeug>;

// A cylinder or a cone. Lengths below 1e-9 raise prof::WerkzeugFehler.
KR_EXPORT krElement CreateConeElement(double height, double lowerRadius, double upperRadius, double z);
// A barrel, or what its arc comes to when it is all but straight.
KR_EXPORT krElement CreateBarrelElement(double lowerRadius, double upperRadius, double height,
                                        double arcRadius, double z);

}  // namespace cc
