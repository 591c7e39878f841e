// Reads and writes single CAD files. Reading appends to the lists, and warns the user of faces that are
// missing.
#pragma once

#include <istream>

#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

struct KR_EXPORT krIGESTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Files in mm and inches keep their lengths, others get one of the two. The units, and the smallest
  // distance that counts, are given back where the pointers aren't null. Raise "IGES file can't be read".
  static void IGESRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units* units, double* resolution);
  static void IGESRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                       Points& points, Units* units, double* resolution);
  // The units say how the lengths are to be read; the resolution has no effect. Raises "IGES file can't be
  // written".
  static void IGESWrite(const misc::krstring& path, const krSurfArray& surfaces, const krCurvArray& curves,
                        const Points& points, Units units, double resolution);
};

struct KR_EXPORT krSTEPTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Files in mm and inches keep their lengths, others get one of the two, and the units are given back. Both
  // raise krCADFileTranslatorException 2004 for a file that can't be read.
  static void STEPRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units& units);
  static void STEPRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                       Points& points, Units& units);
  // Turns lengths into the given units.
  static void STEPReadAndScale(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
  static void STEPReadAndScale(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
};

struct KR_EXPORT krDXFTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;

  // Joins all curves whose ends meet to chains, also those that were there before. DXF files have no units. A
  // file that can't be read raises VException.
  static void DXFRead(const misc::krstring& path, krCurvArray& curves);
  static void DXFRead(const std::wistream& stream, krCurvArray& curves);
  // Like the other readers; surfaces, points and the number stay as they are.
  static void DXFRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                      double* resolution);
  static void DXFRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                      double* resolution);
};
