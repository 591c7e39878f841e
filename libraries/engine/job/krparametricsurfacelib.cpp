/*
 * Turns a parameter store into meshes. CreateMesh checks the tolerance and hands the store to
 * AddMeshes, which picks the surface by the descriptor's name and calls itself for groups.
 * Aspheres and revolved curves first become a profile in the xz plane, which Revolve then turns
 * about z. Each of these two steps gets half the tolerance, so that their errors together stay
 * within the whole.
 */
#include "engine/job/krparametricsurfacelib.h"

#include <cmath>

#include "cadcam/shapes/krmeshfactory.h"
#include "mathdef/krangles.h"
#include "nurbs/surfaces/krcurvent.h"

namespace {

using Profile = cadcam::kr3dPolyLine<double>;
using Units = measures::krUnitsFactory::Units;

constexpr double kMostPoints = 1e8;
[[noreturn]] void ThrowTooFine() {
  throw misc::krException(0, L"The tolerance is too small for this surface");
}

const misc::krstring kAsphere = L"Asphere", kRevolved = L"Revolved", kGroup = L"Group";

// Turns the profile, whose radius is x, about the z axis.
cadcam::krTMesh<double> Revolve(const Profile& profile, double tolerance, Units units) {
  const auto& points = profile.GetPoints();
  double radius = 0;
  for (const auto& p : points) radius = std::max(radius, p.x);
  // A chord over this angle leaves its circle by the tolerance at most. With radius 10 and
  // tolerance 0.1, acos(0.99) is about 0.1415, the step 0.283 and the count 23. The floor of 0.5
  // limits a step to 120 degrees, so there are at least 3 copies; the inner maximum avoids
  // dividing by 0 for a profile on the axis.
  const double step = 2 * std::acos(std::max(1 - tolerance / std::max(radius, tolerance), 0.5));
  const double count = std::ceil(2 * mathdef::kPi / step);
  // Tested as a double before the cast below: a step of 0 makes the count infinite, and the
  // negated comparison also catches NaN.
  if (!(count * static_cast<double>(points.size()) < kMostPoints)) ThrowTooFine();
  std::vector<Profile> copies(static_cast<size_t>(count));
  for (size_t i = 0; i < copies.size(); ++i) {
    // The last copy ends one step short of the full turn, so the first isn't repeated.
    const double angle = 2 * mathdef::kPi * static_cast<double>(i) / count;
    for (const auto& p : points)
      copies[i].GetPoints().push_back({p.x * std::cos(angle), p.x * std::sin(angle), p.z});
  }
  // The factory turns faces outwards: those of a profile that rises would look to its right.
  const bool rises = points.front().z <= points.back().z;
  return cadcam::krMeshFactory::CreateFromSilhouettes(units, copies, rises, cadcam::krMeshFactory::kNoCaps,
                                                      cadcam::krRevolutionAxis::Z);
}

class Asphere {
 public:
  explicit Asphere(const krDynParamStore& store) {
    const krDynParamDescriptor& descriptor = *store.GetDescriptor();
    const auto read = [&](const wchar_t* name) { return store.GetDouble(descriptor.Select(name, -1, -1)); };
    const double radius = read(L"Radius");
    curvature_ = radius == 0 ? 0 : 1 / radius;
    conicConstant_ = read(L"ConicConstant");
    rim_ = read(L"Diameter") / 2;
    const krDynParamSelector row = descriptor.Select(L"Coefficients", -1, -1);
    for (int i = 0; i < store.GetDimensionSize(row, 0); ++i)
      coefficients_.push_back(store.GetDouble({row.parameter, i}));
    // A rim beyond the surface gives the root of a negative number, hence NaN: radius 10, constant
    // 0 and diameter 24 leave 1 - 1.44. Testing the rim is enough for the root, as its argument
    // changes steadily from 1 at the axis. All members must be read before this call.
    if (!(rim_ > 0 && std::isfinite(GetHeight(rim_))))
      throw misc::krException(0, L"There is no asphere with this diameter");
  }

  // Steps get shorter towards the rim: there a half ball is upright.
  Profile GetProfile(double tolerance) const {
    // Doubles the steps until the profile is fine enough; the last try has 1,048,576.
    for (int steps = 16;; steps *= 2) {
      const auto getPoint = [&](double step) -> cadcam::krTPoint3d<double> {
        // With 16 steps the first covers 9.8% of the rim radius and the last about 0.5%.
        const double r = rim_ * std::sin(mathdef::kPi / 2 * step / steps);
        return {r, 0, GetHeight(r)};
      };
      Profile profile;
      profile.AddPoint(getPoint(0));
      double deviation = 0;
      for (int i = 1; i <= steps; ++i) {
        const auto a = profile.GetPoints().back(), b = getPoint(i), middle = getPoint(i - 0.5);
        // The cross product divided by the chord's length is the distance of the middle point from
        // the chord.
        deviation = std::max(deviation, (b - a).Cross(middle - a).Length() / Distance(a, b));
        profile.AddPoint(b);
      }
      if (deviation <= tolerance) return profile;
      if (steps > 1'000'000) ThrowTooFine();
    }
  }

 private:
  double GetHeight(double r) const {
    const double square = r * r, upright = 1 - (1 + conicConstant_) * curvature_ * curvature_ * square;
    // At the rim of a half ball rounding may leave less than 0.
    const double root = std::abs(upright) < 1e-12 ? 0 : std::sqrt(upright);
    // Dividing by 1 + root also works for curvature 0, which gives height 0. Radius 10, constant 0
    // and r = 6 give root 0.8 and 3.6 / 1.8 = 2.
    double height = curvature_ * square / (1 + root), power = square;
    // The power is multiplied before use, so the first coefficient meets r^4: for r = 2, 16 and
    // then 64.
    for (const double coefficient : coefficients_) height += coefficient * (power *= square);
    return height;
  }

  double curvature_, conicConstant_, rim_;
  std::vector<double> coefficients_;
};

void AddMeshes(const krDynParamStore& store, double tolerance, Units units, krMeshArray& meshes) {
  const krDynParamDescriptor& descriptor = *store.GetDescriptor();
  if (descriptor.GetName() == kAsphere) {
    meshes.AddMesh(Revolve(Asphere(store).GetProfile(tolerance / 2), tolerance / 2, units));
  } else if (descriptor.GetName() == kRevolved) {
    const krCurvArray curves = store.GetCurve(descriptor.Select(L"Curve", -1, -1));
    for (size_t i = 0; i < curves.Size(); ++i) {
      Profile profile;
      // Only the distance from the axis counts, so a curve needn't lie in one plane.
      for (const auto& [point, t] : krCurvEnt(curves[i].GetInt()).GetPolyline(tolerance / 2))
        profile.AddPoint({std::hypot(point.x, point.y), 0, point.z});
      meshes.AddMesh(Revolve(profile, tolerance / 2, units));
    }
  } else if (descriptor.GetName() == kGroup) {
    // The tolerance is passed on whole, since each surface halves it for itself. Meshes are
    // appended in the order of the stores.
    for (const auto& part : store.GetStore(descriptor.Select(L"Stores", -1, -1)))
      AddMeshes(*part, tolerance, units, meshes);
  } else {
    throw misc::krException(0, L"There is no parametric surface \"" + descriptor.GetName() + L"\"");
  }
}

}  // namespace

krParametricSurfaceLib::krParametricSurfaceLib() {
  // This reference is used only before the next emplace_back, which may move the elements.
  // Parameter names must match those that AddMeshes and Asphere select, or reading them raises.
  krDynParamDescriptor& asphere = descriptors_.emplace_back(kAsphere);
  asphere.AddDouble(L"Radius", 0, 0);
  asphere.AddDouble(L"ConicConstant", 0, 0);
  asphere.AddDouble(L"Coefficients", 1, 0);
  asphere.AddDouble(L"Diameter", 0, 0);
  descriptors_.emplace_back(kRevolved).AddCurve(L"Curve");
  descriptors_.emplace_back(kGroup).AddStore(L"Stores");
}

krDynParamDescriptor krParametricSurfaceLib::GetDescriptor(int index) const {
  if (index < 0 || index >= GetSurfaceDescriptorCount())
    throw misc::krException(0, L"There is no parametric surface " + misc::ToString(index));
  return descriptors_[static_cast<size_t>(index)];
}

krDynParamDescriptor krParametricSurfaceLib::GetDescriptor(const misc::krstring& name) const {
  for (const krDynParamDescriptor& descriptor : descriptors_)
    if (descriptor.GetName() == name) return descriptor;
  throw misc::krException(0, L"There is no parametric surface \"" + name + L"\"");
}

misc::krAutoPointer<krMeshArray> krParametricSurfaceLib::CreateMesh(
    const krDynParamStore& store, const double& tolerance,
    const measures::krUnitsFactory::Units& units) const {
  // Written as a negation so that NaN is refused too.
  if (!(tolerance > 0 && std::isfinite(tolerance)))
    throw misc::krException(0, L"The tolerance must be a positive number");
  auto meshes = misc::MakeAutoPointer<krMeshArray>();
  AddMeshes(store, tolerance, units, *meshes);
  return meshes;
}
