// Collects geometry and writes it into one IGES file when it is destroyed.
#pragma once

#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

class KR_EXPORT krIGESLogger {
 public:
  // The units say how the lengths are to be read; they are written as they are. The user is told when the
  // file can't be written.
  krIGESLogger(const misc::krstring& path, measures::krUnitsFactory::Units units)
      : path_(path), units_(units) {}
  krIGESLogger(const krIGESLogger&) = delete;
  krIGESLogger& operator=(const krIGESLogger&) = delete;
  ~krIGESLogger();

  krIGESLogger& operator<<(const std::vector<cadcam::krTPoint3d<double>>& points);
  krIGESLogger& operator<<(const krCurve& curve);
  krIGESLogger& operator<<(const krCurvArray& curves);
  krIGESLogger& operator<<(const krSurface& surface);
  krIGESLogger& operator<<(const krSurfArray& surfaces);
  // The curve of the parameter plane. One without a curve raises.
  krIGESLogger& operator<<(const krTrimLoop& loop);
  krIGESLogger& operator<<(const std::vector<krTrimLoop>& loops);

 private:
  bool IsEmpty() const;

  misc::krstring path_;
  measures::krUnitsFactory::Units units_;
  krCurvArrayInt curves_;
  krSurfArrayInt surfaces_;
  std::vector<cadcam::krTPoint3d<double>> points_;
};
