/*
 * Draws chosen stages of a job into the viewer, each drawing in a group named after its stage. The
 * mask given to the constructor decides what happens: drawing methods return before any work when
 * their stage's bit is missing, and with mask 0 the viewer isn't touched at all. The viewer is
 * reached through static calls, so its content is shared by all objects of this class.
 */
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"

#include "engine/job/visualizer.h"

using glimpse::Visualizer;

krMultibladeDebugVisualizer::krMultibladeDebugVisualizer(uint32_t mask) : mask_(mask) {
  if (mask == 0) return;
  Visualizer::Clear();
  Visualizer::SetGroupVisibilityOnce("/", true);
}

// The number in front is the stage's bit, and its two digits make the names sort in the order of
// the stages. Several bits at once, such as 3, match no case and give an empty string.
std::string krMultibladeDebugVisualizer::GetGroupFolder(uint32_t stage) {
  switch (stage) {
    case InputGeometry:
      return "01_InputGeometry/";
    case ProcessedGeometry:
      return "02_ProcessedGeometry/";
    case ProcessedGeometry2d:
      return "04_ProcessedGeom_2D/";
    case Slicing:
      return "08_Slicing/";
    case FinishingCuts:
      return "16_FinishingCuts/";
    case Tilting:
      return "32_Tilting/";
    case Roughing:
      return "64_Roughing/";
    default:
      return {};
  }
}

void krMultibladeDebugVisualizer::Show() const {
  if (mask_ != 0) Visualizer::Show();
}

void krMultibladeDebugVisualizer::ShowPolyline(const cadcam::kr3dPolyLine<double>& polyline,
                                               const std::string& name, Stage stage, bool isVisible) const {
  if (!IsShown(stage)) return;
  Visualizer::SetGroupVisibilityOnce(GetGroupFolder(stage) + name, isVisible);
  Visualizer::AddPolyline(polyline.GetPoints());
}

void krMultibladeDebugVisualizer::ShowPolyline(const cadcam::kr2dPolyLine<double>& polyline,
                                               const std::string& name, Stage stage, bool isVisible) const {
  // Checked here too, so that no flat copy is made for a stage that isn't shown.
  if (!IsShown(stage)) return;
  cadcam::kr3dPolyLine<double> flat;
  for (const auto& p : polyline.GetPoints()) flat.AddPoint({p.x, p.y, 0});
  ShowPolyline(flat, name, stage, isVisible);
}

void krMultibladeDebugVisualizer::ShowContour(const misc::krAutoPointer<RotConfSpace::krContour>& contour,
                                              const std::string& name, Stage stage) const {
  if (contour && IsShown(stage)) ShowPolyline(contour->ToPolyLine(), name, stage, true);
}

void krMultibladeDebugVisualizer::ShowMeshes(const meshtools::krMeshes& meshes, const std::string& name,
                                             Stage stage) const {
  if (!IsShown(stage)) return;
  Visualizer::SetGroupVisibilityOnce(GetGroupFolder(stage) + name, true);
  for (const meshtools::krMeshPointer& mesh : meshes) {
    const cadcam::krTMesh<double>& source = *mesh;
    std::vector<cadcam::krTPoint3d<double>> corners;
    for (size_t i = 0; i < source.GetNumberOfTriangles(); ++i) {
      // Corners aren't shared: two triangles that meet at an edge give six points.
      for (uint32_t k = 0; k < 3; ++k) corners.push_back(source.GetTrianglePoint(i, k));
    }
    Visualizer::AddTriangles(corners);
  }
}
