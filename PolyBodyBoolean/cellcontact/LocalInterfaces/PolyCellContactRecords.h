#pragma once

#include <array>
#include <compare>
#include <set>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORPolyBodyCellContact.h"
#include "QORPolyOverlayCell.h"

// What the cell-contact operator keeps of each contact. Cells, tips and triangles belong to the overlay,
// which must outlive these records.

namespace PolyOverlay::CellContact {

/// A point of a contact: a tip of the overlay, or a place inside a triangle that has no tip yet.
struct ContactPoint {
  QORPolyOverlayTriangle* Triangle = nullptr;
  double U = 0, V = 0;  ///< weights of the triangle's corners 1 and 2
  QORPolyOverlayTip* Tip = nullptr;

  ContactPoint() = default;
  explicit ContactPoint(QORPolyOverlayTip* tip) : Tip(tip) {}
  ContactPoint(QORPolyOverlayTriangle* triangle, double u, double v) : Triangle(triangle), U(u), V(v) {}

  void Reset() { Triangle = nullptr, Tip = nullptr; }
  /// The dimension of the cell on which the point lies.
  int GetDimension() const { return Tip ? GetDimensionOfTip() : 2; }
  /// In the overlay's frame; the origin for a point without tip and triangle.
  QORMathPoint GetPosition() const;
  /// The same place on the caller's body.
  QORPolyCellPoint GetCellPoint() const;

  /// Tips come first, by their id; then places in triangles, by the id of the triangle and the weights; last
  /// the points without either.
  std::weak_ordering operator<=>(const ContactPoint& other) const;
  bool operator==(const ContactPoint& other) const { return (*this <=> other) == 0; }

 private:
  int GetDimensionOfTip() const;
};

/// A connected piece of a face that is in contact.
struct OverlapRegion {
  zul::SharedPtr<QORIPolyMesh> Mesh;
  std::vector<QORPolyBodyCellContact::CurveGeo> Borders;
  std::set<int> FaceBorderVertices;  ///< the vertices of the mesh that lie on the border of the face
};

/// A contact as seen from one of its cells. Borders and curves name the points by their places in `Points`,
/// which are sorted and all different.
struct OverlapContactGeo {
  std::vector<ContactPoint> Points;
  std::vector<OverlapRegion> Overlaps;
  std::vector<QORPolyBodyCellContact::CurveGeo> Curves;
};

/// Two cells, the one with the smaller id first. Pairs are ordered by these ids.
struct CellPair {
  CellPair(QORPolyOverlayCell* a, QORPolyOverlayCell* b) : Cells{a, b} {
    if (b->id < a->id) std::swap(Cells[0], Cells[1]);
  }

  /// 0 or 1; 1 also for a cell that is not of the pair.
  int GetSide(const QORPolyOverlayCell* cell) const { return cell == Cells[0] ? 0 : 1; }
  std::pair<unsigned, unsigned> GetIds() const { return {Cells[0]->id, Cells[1]->id}; }
  auto operator<=>(const CellPair& other) const { return GetIds() <=> other.GetIds(); }
  bool operator==(const CellPair& other) const { return GetIds() == other.GetIds(); }

  QORPolyOverlayCell* Cells[2];
};

/// The contact of a pair of cells as the operator hands it out. Entry i of each array belongs to cell i.
struct ContactEntry {
  double Ratio[2] = {0, 0};
  bool BelowTolerance[2] = {false, false};
  bool Flag[2] = {false, false};
  OverlapContactGeo Sides[2];
  /// Where the points of each side lie on the caller's body, once an imprint has used up their tips.
  std::vector<QORPolyCellPoint> Places[2];
};

}  // namespace PolyOverlay::CellContact
