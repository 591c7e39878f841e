/*
 * Finds the axis index for each of the roles X, Y and Z. Each axis in turn tries three properties
 * from strict to loose, and owners, indexed by role, records who has which, with kNobody marking
 * an open role. A single axis left over then gets the single open role.
 */
#include "post/assignlinearaxes.h"

#include <algorithm>
#include <numeric>

#include "post/krpostexception.h"

namespace post {

namespace {

constexpr size_t kNobody = 3;

bool IsAlong(const LinearAxis& axis, size_t role) {
  cadcam::krTPoint3d<double> unit;
  unit[static_cast<int>(role)] = 1;
  // A translation that runs backwards still counts for its role.
  return axis.direction == unit || axis.direction == -unit;
}

bool IsNamed(const LinearAxis& axis, size_t role) {
  return axis.name.Length() == 1 && axis.name.Wide()[0] == L"XYZ"[role];
}

bool BeginsWith(const LinearAxis& axis, size_t role) {
  return !axis.name.IsEmpty() && (axis.name.Wide()[0] == L"XYZ"[role] || axis.name.Wide()[0] == L"xyz"[role]);
}

// The first role for which the axis, and no other, has the property.
template <class Property>
size_t FindRole(const std::array<LinearAxis, 3>& axes, size_t axis, const Property& has) {
  for (size_t role = 0; role < 3; ++role) {
    const auto owners = std::count_if(axes.begin(), axes.end(), [&](const auto& a) { return has(a, role); });
    if (owners == 1 && has(axes[axis], role)) return role;
  }
  return kNobody;
}

}  // namespace

std::array<size_t, 3> AssignLinearAxes(const std::array<LinearAxis, 3>& axes) {
  std::array<size_t, 3> owners{kNobody, kNobody, kNobody};
  for (size_t i = 0; i < 3; ++i) {
    // Two axes along X, named X and U, both fail here; X then gets the role by name and U what is
    // left.
    const auto isFreeAndAlong = [&](const LinearAxis& axis, size_t role) {
      return owners[role] == kNobody && IsAlong(axis, role);
    };
    size_t role = FindRole(axes, i, isFreeAndAlong);
    if (role == kNobody) {
      role = FindRole(axes, i, IsNamed);
      if (role != kNobody && owners[role] != kNobody) throw krPostException(5036);
    }
    if (role == kNobody) role = FindRole(axes, i, BeginsWith);
    if (role != kNobody) owners[role] = i;
  }
  const auto open = std::find(owners.begin(), owners.end(), kNobody);
  if (open == owners.end()) return owners;
  for (size_t i = 0; i < 3; ++i) {
    // With two roles open, both axes left over are written into the first one, so a kNobody
    // remains and 5037 follows.
    if (std::find(owners.begin(), owners.end(), i) == owners.end()) *open = i;
  }
  if (std::find(owners.begin(), owners.end(), kNobody) != owners.end()) throw krPostException(5037);
  return owners;
}

}  // namespace post
