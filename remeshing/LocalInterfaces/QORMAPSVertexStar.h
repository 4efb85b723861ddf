#pragma once

#include <vector>

#include "PolyRemeshingFan.h"
#include "QORMAPSPolyVertices.h"

/// One attempt to remove a point from the simplified body: in each face its ring is laid flat and cut into
/// new triangles, and the point and all that lay in its triangles get places in those.
class QORMAPSVertexStar {
 public:
  using Reason = QORMAPSPolyVertices::Reason;

  QORMAPSVertexStar(QORMAPSPolyVertices& points, int centre) : _points(points), _centre(centre) {}

  /// Returns why the point has to stay, and has then changed nothing; `NoReason` when it can go.
  Reason Prepare();
  /// Removes it.
  HRESULT Commit();

 private:
  /// The surroundings of the point in one face.
  struct Ring {
    QORMAPSPolyVertices::Place place;
    Poly::Remeshing::Fan fan;
    std::vector<int> points;  ///< the neighbours
    std::vector<QORMathPoint> positions;
    std::vector<QORMathVector> normals;  ///< of the old triangles, with the length 1
    Poly::Remeshing::FlatRing flat;
    std::vector<Poly::Remeshing::Triple> triangles;  ///< the new ones, as places in the ring
  };
  /// A point that gets a place in one of the new triangles.
  struct Move {
    int point, ring, triangle;
    Poly::Remeshing::Weights weights;
    QORMathPoint position;
  };

  Reason PrepareRing(Ring& ring);
  bool FindSplits(const Ring& ring, std::vector<int>& splits) const;
  bool HasChord(const Ring& ring) const;
  bool AreTrianglesFair(const Ring& ring) const;
  bool AreBarsNew() const;
  void Locate(int point, int ring, const QORMathPoint2D& flat);
  void LocateAll();
  bool PassesFinalCheck();

  QORMAPSPolyVertices& _points;
  int _centre;
  std::vector<Ring> _rings;
  std::vector<Move> _moves;
};
