// What the contact engine throws. The types carry nothing: they are caught by type.
#pragma once

#include "platform/os/krexport.h"

namespace prof {

// Dimensions that make no element, or a question that has no answer.
class KR_EXPORT WerkzeugFehler{};
class KR_EXPORT HohlWerkzeugFehler : public WerkzeugFehler {};
class KR_EXPORT HohlWerkzeugTeilFehler : public WerkzeugFehler {};
class KR_EXPORT NichtAlsHohlWerkzeugTeilMoeglichFehler : public HohlWerkzeugTeilFehler {};

// An equation without the root that it must have.
class KR_EXPORT MathFehler{};

// A tool position with coordinates that are not finite.
class KR_EXPORT TippunktFehler{};

class KR_EXPORT SimplexFehler{};
class KR_EXPORT KantenFehler : public SimplexFehler {};
class KR_EXPORT DreiecksFehler : public SimplexFehler {};

class KR_EXPORT MotionFehler{};
class KR_EXPORT TranslationsFehler : public MotionFehler {};
class KR_EXPORT BewegungsFehler : public MotionFehler {};
// The caller may ask again for each half of the interval.
class KR_EXPORT DecreaseIntervalMayHelpFehler : public MotionFehler {};

}  // namespace prof
