// How shapes are repaired when the modeller reads them. Only sources of this room include it.
#pragma once

#include <Standard_Version.hxx>
#include <XSAlgo_AlgoContainer.hxx>

namespace kit::exchange {

// Leaves the modeller's repairs away where they guess: on balls, rings and round tips, a border has a piece
// of the surface on either side. The modeller often takes the wrong one, turns the border round to fit, and
// then all faces around. Such faces keep their borders as they are in the file, without seams and without
// parameter curves. So do faces that run round the thin edge of a blade, where the modeller leads parameter
// curves back on the side that they came from. Faces of their shape that look to the wrong side are still
// turned, but not whole solids.
// Surfaces that IGES files hold one by one keep parameter curves that close; only those without them and
// without a seam are repaired, whatever their kind.
// Surfaces that meet themselves at two tips are cut there.
// Edges along closed splines may begin anywhere on them.
class ShapeRepairer : public XSAlgo_AlgoContainer {
 public:
#if OCC_VERSION_HEX < 0x070800
  TopoDS_Shape ProcessShape(const TopoDS_Shape& shape, Standard_Real precision, Standard_Real maxTolerance,
                            Standard_CString resources, Standard_CString sequence,
                            Handle(Standard_Transient) & info, const Message_ProgressRange& progress,
                            Standard_Boolean isNonManifold) const override;
#else  // The modeller's other form, without a list of changes, calls this one.
  TopoDS_Shape ProcessShape(const TopoDS_Shape& shape, Standard_Real precision, Standard_Real maxTolerance,
                            Standard_CString resources, Standard_CString sequence,
                            Handle(Standard_Transient) & info, const Handle(ShapeBuild_ReShape) & changes,
                            const Message_ProgressRange& progress, Standard_Boolean isNonManifold,
                            TopAbs_ShapeEnum detail) const override;
#endif
  Standard_Boolean CheckPCurve(const TopoDS_Edge& edge, const TopoDS_Face& face, Standard_Real precision,
                               Standard_Boolean isSeam) const override;
};

}  // namespace kit::exchange
