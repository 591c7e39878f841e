// Reads and writes IGES files.
#pragma once

#include <istream>

#include "nurbs/curves/krcurvarrayint.h"
#include "nurbs/surfaces/krsurfarrayint.h"

class KR_EXPORT krIGESTranslatorIntIf {
 public:
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Appends what the file holds. Files in mm and inches keep their lengths, others get one of the two. Units
  // and resolution are given back where the pointers aren't null. Raises "IGES file can't be read".
  static void IGESRead(const misc::krstring& path, krSurfArrayInt& surfaces, krCurvArrayInt& curves,
                       Points& points, Units* units, double* resolution);
  static void IGESRead(const std::wistream& stream, krSurfArrayInt& surfaces, krCurvArrayInt& curves,
                       Points& points, Units* units, double* resolution);
  // The units say how the lengths are to be read. Empty surfaces and curves are left out. Raises "IGES file
  // can't be written".
  static void IGESWrite(const misc::krstring& path, const krSurfArrayInt& surfaces,
                        const krCurvArrayInt& curves, const Points& points, Units units);
};
