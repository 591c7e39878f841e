/*
 * Answers collision questions for one tool and one mesh by handing them to a cc::CollOperation,
 * which is built at the first question and kept. Each question gets that operation first, so a
 * missing mesh or tool is reported before a bad direction, and then turns its input into a
 * placement or a move. The setters drop what was built from the value they replace. Handles made
 * by the copy constructor share one state, while assignment fills the target's own state and
 * shares the prepared mesh with it.
 */
#include "collision/checking/krgougechecker.h"

#include <mutex>
#include <optional>

#include "collision/checking/colloperation.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using InputException = krGougeCheckerInputException;

const wchar_t* GetInputErrorText(uint32_t error) {
  switch (error) {
    case InputException::MeshMissing:
      return L"mesh missing";
    case InputException::ToolMissing:
      return L"tool missing";
    case InputException::BadToolAxis:
      return L"bad tool axis";
    case InputException::EqualStartAndEnd:
      return L"start and end of dynamic check are equal";
    case InputException::EqualMinAndMax:
      return L"min and max of projection are equal";
    case InputException::BadProjectionDirection:
      return L"bad projection direction";
    default:
      return L"unknown error";
  }
}

bool IsSame(const Point& a, const Point& b) {
  return a.x == b.x && a.y == b.y && a.z == b.z;
}

// Compares exactly, so of the finite vectors only the one of three zeros is refused; a very short
// one passes.
void RequireDirection(const Point& direction, InputException::Error error) {
  if (IsSame(direction, {})) throw InputException(error);
}

cc::krStaticPos GetPlacement(const Point& position, const Point& axis) {
  return {position, axis, {1, 0, 0}};
}

}  // namespace

krGougeCheckerInputException::krGougeCheckerInputException(uint32_t error)
    : krException(0, GetInputErrorText(error)), error_(error) {}

// The mutex makes this class impossible to copy, which is why the assignment of checkers goes
// field by field. The lock covers the building of collisionMesh alone; operation is left to the
// one thread that uses the state.
class krGougeCheckerInt {
 public:
  // Both are kept until the geometry or the tool changes. Several threads may prepare the mesh at once.
  void PrepareMesh();
  cc::CollOperation& GetOperation();

  krGougeCheckerGeo geo;
  krGougeCheckerParams params;
  krGougeChecker::Tool tool;
  misc::krAutoPointer<const cc::CollOptMesh> collisionMesh;
  std::optional<cc::CollOperation> operation;

 private:
  std::mutex lock_;
};

// Changes nothing once collisionMesh is set or while there is no mesh. So a thread may read the
// pointer after its own call has returned, even while others still call this.
void krGougeCheckerInt::PrepareMesh() {
  const std::lock_guard guard(lock_);
  if (collisionMesh || !geo.GetMesh()) return;
  collisionMesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{geo.GetMesh()});
}

cc::CollOperation& krGougeCheckerInt::GetOperation() {
  if (operation) return *operation;
  PrepareMesh();
  if (!collisionMesh) throw InputException(InputException::MeshMissing);
  if (!tool) throw InputException(InputException::ToolMissing);

  constexpr double kTolerance = 0.0001;
  cc::krCollOpPartsParams parts;
  parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
  cc::CollOperation prepared(tool->GetUnits(), collisionMesh, parts, kTolerance);
  prepared.SetTool(tool);
  // Stored only after SetTool has succeeded: if that raises, operation stays empty and the next
  // question builds it afresh.
  return operation.emplace(std::move(prepared));
}

krGougeChecker::krGougeChecker() : state_(misc::MakeAutoPointer<krGougeCheckerInt>()) {}

// The operation is reset and not copied, because it was built for the target's old tool and mesh;
// the next question builds a new one around the shared mesh. Other handles to the target's state
// see the change too.
krGougeChecker& krGougeChecker::operator=(const krGougeChecker& other) {
  state_->geo = other.state_->geo;
  state_->tool = other.state_->tool;
  state_->collisionMesh = other.state_->collisionMesh;
  state_->operation.reset();
  return *this;
}

void krGougeChecker::CloneForMultiThreading(krGougeChecker& source, krGougeChecker& target) {
  source.state_->PrepareMesh();
  target = source;
}

const krGougeCheckerGeo& krGougeChecker::GetGeo() const {
  return state_->geo;
}

void krGougeChecker::SetGeo(const krGougeCheckerGeo& geo) {
  state_->geo = geo;
  state_->collisionMesh = {};
  state_->operation.reset();
}

const krGougeCheckerParams& krGougeChecker::GetParams() const {
  return state_->params;
}

void krGougeChecker::SetParams(const krGougeCheckerParams& params) {
  state_->params = params;
}

const krGougeChecker::Tool& krGougeChecker::GetTool() const {
  return state_->tool;
}

// The prepared mesh does not depend on the tool and stays, so a change of tools costs only a new
// operation.
void krGougeChecker::SetTool(const Tool& tool) {
  state_->tool = tool;
  state_->operation.reset();
}

void krGougeChecker::StaticCheck(const krGougeCheckerStaticCheckParams& params,
                                 krGougeCheckerStaticCheckResult& result) {
  cc::CollOperation& operation = state_->GetOperation();
  RequireDirection(params.toolAxis, InputException::BadToolAxis);
  result.isColliding = operation.CheckPosition(GetPlacement(params.position, params.toolAxis), {});
}

void krGougeChecker::DynamicCheck(const krGougeCheckerDynamicCheckParams& params,
                                  krGougeCheckerDynamicCheckResult& result) {
  cc::CollOperation& operation = state_->GetOperation();
  RequireDirection(params.startToolAxis, InputException::BadToolAxis);
  RequireDirection(params.endToolAxis, InputException::BadToolAxis);
  // Refused only if both position and axis are equal: a tool that tilts about a fixed tip is a
  // valid move.
  if (IsSame(params.startPosition, params.endPosition) && IsSame(params.startToolAxis, params.endToolAxis)) {
    throw InputException(InputException::EqualStartAndEnd);
  }
  const cc::krDynamicPos move(GetPlacement(params.startPosition, params.startToolAxis),
                              GetPlacement(params.endPosition, params.endToolAxis));
  result.isColliding = operation.CheckMove(move, {});
}

void krGougeChecker::Project(const krGougeCheckerProjectParams& params, krGougeCheckerProjectResult& result) {
  constexpr double kEpsilon = 1e-12;
  cc::CollOperation& operation = state_->GetOperation();
  RequireDirection(params.toolAxis, InputException::BadToolAxis);
  RequireDirection(params.direction, InputException::BadProjectionDirection);
  // This also refuses a range that runs backwards, such as 5 to 3.
  if (params.minDistance >= params.maxDistance - kEpsilon) {
    throw InputException(InputException::EqualMinAndMax);
  }
  const cc::krDynamicPos move(params.position + params.direction * params.minDistance,
                              params.position + params.direction * params.maxDistance, params.toolAxis);
  // The values are fractions of the way, in pairs of entry and exit. A single pair that reaches
  // from 0 to 1, within kEpsilon, means that the tool is never free.
  const std::vector<double> intervals = operation.GetCheckInfo(move, {});
  if (intervals.empty()) {
    result.status = krGougeCheckerProjectResult::NoContact;
  } else if (intervals.size() == 2 && intervals[0] <= kEpsilon && intervals[1] >= 1 - kEpsilon) {
    result.status = krGougeCheckerProjectResult::Blocked;
  } else {
    // The second value from the end opens the last pair. With distances from 10 to 30 and
    // intervals 0, 0.1, 0.4, 0.6 it is 0.4, and the distance becomes 10 + 20 * 0.4 = 18. If the
    // tool starts inside and only leaves, it is 0 and the distance is minDistance.
    const double lastEntry = intervals[intervals.size() - 2];
    result.status = krGougeCheckerProjectResult::Contact;
    result.distance = params.minDistance + (params.maxDistance - params.minDistance) * lastEntry;
  }
}

void krGougeChecker::Degouge(const krGougeCheckerDegougeParams& params, krGougeCheckerDegougeResult& result) {
  cc::CollOperation& operation = state_->GetOperation();
  RequireDirection(params.toolAxis, InputException::BadToolAxis);
  RequireDirection(params.direction, InputException::BadRetractDirection);
  result.distance = operation.GetRetractDistanceAlongVector(GetPlacement(params.position, params.toolAxis),
                                                            params.direction, {});
}
