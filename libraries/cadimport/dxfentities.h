// The curves of the entities of a drawing.
#pragma once

#include "cadimport/dxfreader.h"
#include "nurbs/kit/kitcurve.h"

// Appends the curves of an entity, and reads on where more objects belong to it. Polylines give one curve for
// each segment. Texts, points and the like give none, and neither does an entity that is incomplete or makes
// no curve; the latter is noted in the debug output.
void AppendDxfCurves(const DxfObject& entity, DxfReader& reader, std::vector<kit::Curve>& curves);

// The frame in which an entity's coordinates count; that of the world without an extrusion direction.
cadcam::krMatrix<double, 4, 4> GetDxfFrame(const DxfObject& entity);

// The three coordinates from the code of the first one on. Missing ones count as given.
kit::Point GetDxfPoint(const DxfObject& entity, int code, const kit::Point& otherwise = {});
