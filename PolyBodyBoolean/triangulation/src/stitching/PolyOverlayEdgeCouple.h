#pragma once

#include <optional>
#include <vector>

#include "PolyOverlayRecords.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

/// Stitches two edges, A (side 0) and B (side 1). Each vertex of one keeps its best place on the other; these
/// points are ordered along A, and enter the overlay only if they run along B without turning back.
class EdgeCouple {
 public:
  EdgeCouple(QORPolyOverlayEdge* a, QORPolyOverlayEdge* b, const QORPolyBodyOverlayOptions& options);

  /// Does nothing if the edges do not belong together. Throws `Poly::ExceptionHR`.
  void Stitch();

 private:
  /// Where a point lies on one edge. At a vertex the parameter is 0, also at the last one.
  struct Place {
    int segment = 0;
    double parameter = 0;
    bool IsVertex() const { return parameter == 0; }
    auto operator<=>(const Place&) const = default;
  };
  struct Candidate {
    QORPolyOverlayPoint point;
    Place on[2];
    double distance = 0;
    bool IsOnVertexCell(int side) const;
  };
  struct Polyline {
    explicit Polyline(QORPolyOverlayEdge* edge);
    int GetNbSegments() const { return static_cast<int>(positions.size()) - 1; }
    double GetW(const Place& place) const;
    /// Returns how far `to` lies behind `from` if one segment holds both, and writes that segment.
    std::optional<double> GetStep(const Place& from, const Place& to, int& segment) const;
    Bar GetBar(int segment) const;

    QORPolyOverlayEdge* edge;
    std::vector<int> vertices;
    std::vector<QORMathPoint> positions;
    std::vector<double> lengths;  ///< along the edge, up to each vertex
    bool isClosed = false;
  };

  void FindCandidates(int i, int j);
  void AddCandidate(int i, int j, double onA, double onB);
  void Compete(const Candidate& candidate, int side);
  void Order();
  void Reduce();
  /// Returns the step along B if `to` follows `from` closely on both edges.
  std::optional<double> Follow(const Candidate& from, const Candidate& to, int segments[2]) const;
  bool IsAcceptable() const;
  void AddContacts();

  QORPolyBodyOverlay& _overlay;
  double _tolerance, _resolution;
  QORPolyOverlayReclassifier _reclassifier;
  Polyline _lines[2];
  std::vector<std::optional<Candidate>> _best[2];  ///< by vertex of each edge
  std::vector<Candidate> _points;
};

}  // namespace PolyOverlay
