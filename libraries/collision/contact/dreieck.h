// A triangle of a mesh.
#pragma once

#include "collision/contact/simplex.h"

namespace prof {

class KR_EXPORT Dreieck : public Simplex {
 public:
  // Corners on one line raise DreiecksFehler.
  Dreieck(const Vektor& p0, const Vektor& p1, const Vektor& p2);

  // Edge i runs from corner i to the next one. Indices go from 0 to 2.
  const Vektor& GetPoint(int i) const { return points_[i]; }
  const Vektor& GetEdge(int i) const { return edges_[i]; }
  const Vektor& GetNormal() const { return normal_; }
  // Unit, in the triangle's plane, from edge i into the triangle.
  Vektor GetEdgeNormal(int i) const { return normal_.Cross(edges_[i]).Normalized(); }

  Ecken GetEcken() const override { return points_; }
  Kontakt AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) override;
  double AbstandPunkt(const Vektor& point) const override;

 private:
  Vektor points_[3], edges_[3], normal_;
  int firstCorner_ = 0, firstEdge_ = 0;
};

// The search begins at the given corner and, if none decides, at the given edge; it leaves there those where
// it stopped. For a tool that moves little between two calls the first test usually decides.
Kontakt dreieckAbstand(const Tippunkt& tip, const Werkzeug& element, const Dreieck& triangle,
                       int& firstCorner, int& firstEdge);

}  // namespace prof
