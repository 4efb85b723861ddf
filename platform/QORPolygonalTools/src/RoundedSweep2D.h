#pragma once

#include "PlaneSweepBase2D.h"
#include "StoredCoordinates2D.h"

namespace Poly::Planar {

/// The sweep over stored positions. Signs are exact, but a crossing is rounded to doubles, which bends its
/// bars a little and may make new crossings. So the sweep runs again until a pass bends nothing; that pass is
/// exact.
///
/// Merely repeating would multiply the bars of a thin bundle. Therefore vertices that this run made, or on
/// which a crossing fell, are magnets: bars nearer than `_reach` pass through them too, and bars that end in
/// a magnet pass through every vertex as near. What the run has not touched attracts nothing.
class RoundedSweep2D : PlaneSweepBase2D<RoundedSweep2D, StoredCoordinates2D> {
 public:
  explicit RoundedSweep2D(PolygonGraph2D& graph);
  void Run(SweepMode2D mode);
  void MergeEqualElements();

 private:
  friend PlaneSweepBase2D;

  /// Where two neighbours will cross, if they are still neighbours then.
  struct FoundCrossing {
    QORMathPoint2D position;
    int bars[2];
    int vertex;  ///< the present one, when the crossing falls on it: the line stops there again; else 0
  };
  static bool IsLater(const FoundCrossing&, const FoundCrossing&);

  bool MayBeFinal() const { return !_mustRepeat; }
  void Merge(int kept, int gone);
  bool TakeNextPlace(Crossing& place);
  bool IsCurrent(const FoundCrossing&);

  void Gather(const Crossing& place, int& from, int& to);
  void FindStretch(const Crossing& place, int& from, int& to);
  void MoveOthersAside(const Crossing& place, int& from, int& to);
  bool Holds(int bar, const Crossing& place);

  void TestCrossing(int lower, int upper, int vertex);
  bool DoCross(const Piece& lower, const Piece& upper);

  void SetMagnet(int vertex);
  bool IsMagnet(int vertex) const { return vertex < static_cast<int>(_magnets.size()) && _magnets[vertex]; }
  QORMathVector2D InReaches(const QORMathVector2D&) const;
  bool IsNear(const QORMathPoint2D&, int vertex);
  bool IsAttracted(const Piece&, int vertex);

  std::vector<FoundCrossing> _found;  ///< a heap with the first one on top
  std::vector<char> _magnets;         ///< by vertex number
  double _reach = 0;
  bool _mustRepeat = false;
};

}  // namespace Poly::Planar
