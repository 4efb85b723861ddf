#pragma once

#include <cmath>
#include <queue>

#include "GeodesicPath.h"

namespace Poly::Measures {

/// Looks for a way that is shorter than a known one because it passes some vertex on the other side.
///
/// From the start, beams of straight lines are followed from triangle to triangle as these are laid out flat
/// (the windows of Chen and Han, with the filter of Xin and Wang). A beam splits at each vertex that it
/// meets, and new ones set out from vertices around which a shortest way can bend. That finds the shortest
/// way of all, but its cost grows with the third power of the number of triangles crossed, so the work is
/// limited.
class GeodesicShortcut {
 public:
  explicit GeodesicShortcut(const GeodesicMeshGraph& graph)
      : _graph(graph), _distances(graph.GetNbVertices() + 1, HUGE_VAL) {}

  struct Outcome {
    bool isShorter;  ///< the way has other steps; they tell which sides are crossed, not yet where
    bool isSure;     ///< there is no shorter one
  };
  /// For a way of that length.
  Outcome Improve(GeodesicPath& path, double length);

 private:
  /// A beam that enters the triangle of a side, or a vertex that was reached.
  struct Step {
    int before;      ///< the step that led here; -1 at the start
    int vertex = 0;  ///< 0: a beam
    int side = -1;
    int left = -1;               ///< the side on the same bar through which the beam left the triangle before
    double distance;             ///< from the start to the vertex, or to the source of the beam
    GeodesicFlatPoint source{};  ///< y says how far behind the side
    double low = 0, high = 0;    ///< the part of the side that it lights, from the side's start

    double GetDistance(double x) const;  ///< from the start through the source to that place on the side
    /// The same to a point before the side, by the best place on the lit part.
    double GetDistance(const GeodesicFlatPoint& point) const;
  };

  void SetOutFrom(const GeodesicPathPoint& point, double distance, int before);
  void Cross(int step);
  void AddBeam(const Step& beam);
  void Reach(int vertex, double distance, int before);
  void Push(const Step& step, double atLeast);
  void Arrive(double length, int last);
  void TraceBack(GeodesicPath& path) const;
  bool IsOvertaken(const Step& beam) const;
  bool CanBendAt(int vertex) const;

  const GeodesicMeshGraph& _graph;
  std::vector<double> _distances;  ///< by vertex, the least one so far
  std::vector<int> _touched;       ///< vertices that have one

  // Of the current search.
  GeodesicPathPoint _end;
  double _length = 0;    ///< that has to be beaten
  double _rounding = 0;  ///< of lengths
  int _last = -1;        ///< step of the way that has that length; -1: the known way
  std::vector<Step> _steps;
  /// Steps by the least length of a way through them.
  std::priority_queue<std::pair<double, int>, std::vector<std::pair<double, int>>, std::greater<>> _waiting;
};

}  // namespace Poly::Measures
