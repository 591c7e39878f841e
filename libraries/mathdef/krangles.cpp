/*
 * Computes sine, cosine and tangent from polynomials, and brings angles into their ranges. The
 * double functions subtract a multiple of a half or quarter turn and evaluate a polynomial on the
 * small rest; the float functions all go through SinCosPacked. The periodic helpers move values by
 * whole periods with a floor, and several then mend what rounding does at the ends. Angles between
 * vectors come from a cross and a dot product, so the vectors' lengths cancel out.
 */
#include "mathdef/krangles.h"

#include <limits>

namespace mathdef {
namespace {

constexpr double kTurn = 6.283185307179586;

// Odd polynomial of degree 19 for the sine of a reduced argument.
double SinePolynomial(double d) {
  const double s = d * d;
  double u = -7.972559550090379e-18;
  for (const double c :
       {2.810099727108632e-15, -7.647122191181588e-13, 1.605904306056645e-10, -2.5052108376350205e-08,
        2.7557319223919875e-06, -0.00019841269841269616, 0.00833333333333333, -0.16666666666666666}) {
    u = u * s + c;
  }
  return u * s * d + d;
}

// Subtracts q quarter turns, the quarter turn split into four parts.
double ReduceByQuarterTurns(double x, double q) {
  // The largest part goes first. The smaller ones then restore digits of the quarter turn that one
  // double can't hold, which matter once the difference is small.
  double d = x - q * 1.570796325802803;
  d -= q * 9.920935774287987e-10;
  d -= q * 2.2517417706346578e-18;
  d -= q * 3.5215598651832e-27;
  return d;
}

int32_t ToInt32(double q) {
  // Converting a double outside the range of int32_t is undefined, so such values, and NaN, give 0
  // and count as even.
  return q >= -2147483648.0 && q < 2147483648.0 ? static_cast<int32_t>(q) : 0;
}

// b moved by whole turns into [a, a + 2 pi], up to rounding.
double ShiftByTurns(double a, double b) {
  return b - std::floor((b - a) / kTurn) * kTurn;
}

}  // namespace

double FastCos(double x) {
  // An odd number of quarter turns, which leaves a rest within a quarter turn of 0, where the
  // cosine is a sine up to its sign. For x = 4, q is 3 and d is -0.712; bit 2 of q is set, so the
  // result is sin(-0.712) = -0.654.
  const double q = 2 * std::floor(x * 0.3183098861837907) + 1;
  const double d = ReduceByQuarterTurns(x, q);
  return SinePolynomial((ToInt32(q) & 2) == 0 ? -d : d);
}

double FastSin(double x) {
  // The nearest number of half turns; an odd one flips the sign. For x = 3, q is 1, d is -0.1416
  // and the result sin(0.1416) = 0.1411.
  const double q = std::floor(x * 0.3183098861837907 + 0.5);
  double d = x - q * 3.141592651605606;
  d -= q * 1.9841871548575973e-09;
  d -= q * 4.5034835412693156e-18;
  d -= q * 7.0431197303664e-27;
  return SinePolynomial((ToInt32(q) & 1) != 0 ? -d : d);
}

double FastTan(double x) {
  const double q = std::floor(x * 0.6366197723675814 + 0.5);
  const bool odd = (ToInt32(q) & 1) != 0;
  double d = ReduceByQuarterTurns(x, q);
  // An odd number of quarter turns away the tangent is -1 / tan(d), hence the sign here and the
  // reciprocal at the end. For x = 1.5, d becomes 0.0708 and the result 14.1.
  if (odd) d = -d;
  const double s = d * d;
  double u = 1.0141971851108337e-05;
  for (const double c :
       {-2.595197915859247e-05, 5.2338808191589986e-05, -3.050330144339465e-05, 7.147075040842427e-05,
        8.096745182801592e-05, 0.00024488493187933185, 0.0005885051687435872, 0.0014561278892281243,
        0.003592087438369066, 0.008863239443624016, 0.02186948828538464, 0.05396825397812984,
        0.13333333333312594, 0.333333333333335}) {
    u = u * s + c;
  }
  const double t = u * s * d + d;
  return odd ? 1 / t : t;
}

void SinCosPacked(float x, float& sine, float& cosine) {
  const float a = std::abs(x);
  const float scaled = a * 1.2732395f;
  // The number of eighth turns, rounded up to an even one, which leaves r within an eighth turn of
  // 0. The bound keeps the conversion to int32_t defined; NaN fails it, too.
  const int32_t j = ((scaled < 2147483520.0f ? static_cast<int32_t>(scaled) : 0) + 1) & ~1;
  const float y = static_cast<float>(j);
  const float r = ((a + y * -0.78515625f) + y * -0.00024187565f) + y * -3.774895e-8f;
  const float z = r * r;
  const float c = ((2.4433157e-5f * z - 0.0013887316f) * z + 0.041666646f) * z * z - 0.5f * z + 1.0f;
  const float p = ((-0.00019515296f * z + 0.008332161f) * z - 0.16666655f) * z * r + r;
  // j / 2 counts quarter turns, and an odd count swaps sine and cosine. For x = 2, j is 2 and r is
  // 0.429, so the sine is cos(0.429) = 0.909.
  const bool straight = (j & 2) == 0;
  const float s = straight ? p : c;
  const float k = straight ? c : p;
  sine = std::signbit(x) != ((j & 4) != 0) ? -s : s;
  // Negative for j = 2 and 4 in each cycle of 8, whatever the sign of x.
  cosine = (~(j - 2) & 4) != 0 ? -k : k;
}

std::array<float, 4> SinPacked(const std::array<float, 4>& x) {
  std::array<float, 4> sines, cosines;
  for (int lane = 0; lane < 4; ++lane) SinCosPacked(x[lane], sines[lane], cosines[lane]);
  return sines;
}

std::array<float, 4> CosPacked(const std::array<float, 4>& x) {
  std::array<float, 4> sines, cosines;
  for (int lane = 0; lane < 4; ++lane) SinCosPacked(x[lane], sines[lane], cosines[lane]);
  return cosines;
}

float FastSin(float x) {
  float sine, cosine;
  SinCosPacked(x, sine, cosine);
  return sine;
}

float FastCos(float x) {
  float sine, cosine;
  SinCosPacked(x, sine, cosine);
  return cosine;
}

float FastTan(float x) {
  float sine, cosine;
  SinCosPacked(x, sine, cosine);
  return sine / cosine;
}

double SafeAtan2(double y, double x) {
  if (x == 0) {
    if (y > 0) return kPi / 2;
    if (y < 0) return -kPi / 2;
    const double angle = std::signbit(x) ? kPi : 0.0;
    return std::signbit(y) ? -angle : angle;
  }
  // Unlike std::atan2, a y of -0 with a negative x gives pi, not -pi, so opposite directions don't
  // flip with the sign of a zero.
  if (y == 0) return x > 0 ? 0.0 : kPi;
  return std::atan2(y, x);
}

void NormalizeAngle2Pi(double& angle) {
  // Infinity less a turn is still infinity, so the loops below would never end.
  if (!std::isfinite(angle)) return;
  // Beyond some turns one remainder replaces the subtractions.
  if (std::abs(angle) > 16 * kTurn) angle = std::fmod(angle, kTurn);
  while (angle > kTurn) angle -= kTurn;
  while (angle < 0) angle += kTurn;
}

double WrapToNearest(double reference, double value, double period) {
  return value - std::floor((period * 0.5 + (value - reference)) / period) * period;
}

double PositiveModulo(double value, double period) {
  // Values already in the period come back unrounded.
  if (value >= 0 && value < period) return value;
  const double turns = value / period;
  const double rest = (turns - std::floor(turns)) * period;
  return rest >= period ? 0 : rest;  // a value just below 0 rounds up to a whole period
}

double NormalizeAngleSigned(double angle) {
  const double rest = PositiveModulo(angle, kTurn);
  return rest <= kPi ? rest : rest - kTurn;
}

double WrapAngleFrom(double a, double b) {
  const double shifted = ShiftByTurns(a, b);
  return shifted < a || shifted >= a + kTurn ? a : shifted;  // only rounding leads outside
}

double AngleDifferenceCCW(double a, double b) {
  return std::max(0.0, ShiftByTurns(a, b) - a);  // only rounding leads below
}

double AngleDistance(double a, double b) {
  const double rest = PositiveModulo(a - b, kTurn);
  return rest < kPi ? rest : kTurn - rest;
}

bool IsAngleInRange(double angle, double start, double end) {
  // Both are measured from the start, so a range may cross 0. From 6 to 1 the end becomes 7.283;
  // 0.5 becomes 6.783 and lies inside, 3 becomes 9.283 and doesn't.
  return ShiftByTurns(start, end) + 1e-12 >= ShiftByTurns(start, angle);
}

double GetSignedAngle2d(const cadcam::krTPoint2d<double>& a, const cadcam::krTPoint2d<double>& b) {
  return SafeAtan2(a.Cross(b), a.Dot(b));
}

double GetAngle3d(const cadcam::krTPoint3d<double>& a, const cadcam::krTPoint3d<double>& b) {
  return SafeAtan2(a.Cross(b).Length(), a.Dot(b));
}

cadcam::krTPoint3d<double> TurnTowards(const cadcam::krTPoint3d<double>& a,
                                       const cadcam::krTPoint3d<double>& b, double fraction) {
  if (a == b) return a;
  // For a unit vector a this is the part of b at right angles to a. It vanishes for opposite
  // vectors, where any perpendicular has to do.
  const cadcam::krTPoint3d<double> sideways = a.Cross(b).Cross(a);
  const double angle = std::atan2(sideways.Length(), a.Dot(b));
  const cadcam::krTPoint3d<double> towards =
      sideways == cadcam::krTPoint3d<double>() ? cadcam::GetPerpendicular(a) : sideways.Normalized();
  return (a * std::cos(angle * fraction) + towards * std::sin(angle * fraction)).Normalized();
}

double GetClockwiseAngleDeg(const cadcam::krTPoint2d<double>& a, const cadcam::krTPoint2d<double>& b) {
  double angle = -GetSignedAngle2d(a, b) * kRadToDeg;
  NormalizeAngle360(angle);
  return angle;
}

double GetPolarAngleDeg(const cadcam::krTPoint2d<double>& p) {
  double angle = SafeAtan2(p.y, p.x) * kRadToDeg;
  NormalizeAngle360(angle);
  return angle;
}

double RoundToNearestMultiple(double x, double step) {
  if (x == 0) return 0;
  const double size = std::abs(x);
  // Works on the size, so that both signs round alike: -7.5 with a step of 5 has a rest of 2.5 and
  // becomes -10.
  const double rest = std::fmod(size, step);
  const double rounded = rest < step / 2 ? size - rest : size - rest + step;
  return x < 0 ? -rounded : rounded;
}

double RoundOffTolerance(double scale, double value) {
  const double unit = std::numeric_limits<double>::epsilon() * scale;
  return 4 * std::sqrt(unit * (std::abs(value) + unit));
}

}  // namespace mathdef

double GetAngInRad(const cadcam::krTPoint3d<double>& a, const cadcam::krTPoint3d<double>& b,
                   const cadcam::krTPoint3d<double>& n) {
  const auto fail = [](const wchar_t* what) {
    throw misc::krException(0, misc::krstring(L"Internal Error: ") + what + L" (function GetAngInRad)");
  };
  const cadcam::krTPoint3d<double> cross = a.Cross(b);
  const double side = n.Dot(cross);
  // Zero vectors and parallel ones bring the triple product to about 0, so the checks are needed
  // only here. Lengths come first, or a zero vector would pass as an angle of pi.
  if (std::abs(side) <= 1e-12) {
    if (a.SquaredLength() < 1e-24) fail(L"first vector length is 0.");
    if (b.SquaredLength() < 1e-24) fail(L"second vector length is 0.");
    if (n.SquaredLength() < 1e-24) fail(L"normal vector length is 0.");
    if (cross.SquaredLength() < 1e-24) return a.Dot(b) > 0 ? 0.0 : mathdef::kPi;
    if (IsParallel(a, n, 1e-24)) fail(L"normal vector paralel with first vector.");
    if (IsParallel(b, n, 1e-24)) fail(L"normal vector paralel with second vector.");
  }
  const double angle = mathdef::SafeAtan2(cross.Length(), a.Dot(b));
  // The normal decides the sign alone, not the size of the angle.
  return side < 0 ? -angle : angle;
}
