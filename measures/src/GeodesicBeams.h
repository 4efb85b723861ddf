#pragma once

#include <cmath>

#include "GeodesicPath.h"
#include "GeodesicVertexHeap.h"

namespace Poly::Measures {

/// Finds the shortest way between two points of a surface: no other is shorter by more than a millionth.
///
/// The tables are kept from search to search, and only what a search touched is cleared, so that short ways
/// cost little on a large surface.
class GeodesicBeams {
 public:
  explicit GeodesicBeams(const GeodesicMeshGraph& graph)
      : _graph(graph),
        _heap(graph.GetNbVertices()),
        _vertices(graph.GetNbVertices() + 1),
        _sides(3 * graph.GetNbTriangles()) {}

  /// Fills a way that has only its two ends. E_FAIL when no way leads from one to the other.
  HRESULT FindShortest(GeodesicPath& path);

 private:
  /// A beam that enters the triangle of a side, or a vertex that was reached.
  struct Step {
    int before;      ///< the step that led here; -1 at the start
    int other = -1;  ///< of two beams joined into one: the one farther along the side, `before` is the nearer
    int vertex = 0;  ///< 0: a beam
    int side;        ///< of a vertex: the one that starts there, in the triangle across which it was reached
    int left = -1;   ///< the side on the same bar through which the beam left the triangle before
    int pivot = 0;   ///< the vertex where that triangle's sides meet that the beam crossed last
    int nbAround = 0;            ///< triangles that the beam has crossed one after the other around it
    int next = -1;               ///< the next beam that waits at the side
    int nbUses = 0;              ///< by later steps and by tables; a step without any is forgotten
    double distance;             ///< from the start to the vertex, or to the source of the beam
    GeodesicFlatPoint source{};  ///< y says how far behind the side
    double low = 0, high = 0;    ///< the part of the side that it lights, from the side's start

    double GetDistance(double x) const;  ///< from the start through the source to that place on the side
    /// The same to a point before the side, by the best place on the lit part.
    double GetDistance(const GeodesicFlatPoint& point) const;
  };
  /// The way into a triangle through one of its sides, with what lies beyond laid out flat beside that side.
  struct Gate {
    int left, side, apex;
    double length;
    GeodesicFlatPoint apexAt, endAt;
    double beyondApex;  ///< the straight distance from there to the end
    bool leadsToEnd;    ///< which lies in the triangle
  };
  struct Vertex {
    double distance = HUGE_VAL;  ///< the least one so far
    int step = -1;               ///< has that distance, and ways have not set out from it yet; -1: none
  };
  struct Side {
    int waiting = -1;               ///< the first beam that is to cross the triangle
    double leastToApex = HUGE_VAL;  ///< the distance by the best of the beams that lit the apex so far
    double bestSplit = 0;           ///< where that beam crosses the side on its way there
  };
  /// The corner of a triangle at a vertex.
  struct Corner {
    int from, to;  ///< the two sides there
    double angle;
  };

  void Clear();

  /// Sends beams from a point across all sides around it.
  void SetOutFrom(const GeodesicPathPoint& point, double distance, int before);
  /// Sends beams from a vertex, but only where the way that led there would bend by no less than half a turn
  /// on either side. All else is reached sooner beside the vertex.
  void SetOutFromVertex(int step);
  /// Gives the corners at a vertex, one after the other, from border to border if there is one, and where a
  /// point of the side's triangle is seen, as an angle from the first one's start. Returns false if there is
  /// no such order.
  bool FindFan(int vertex, int side, const QORMathPoint& point, double& angle);
  /// Sends a beam from a vertex or the start across a part of a side, which is given by shares of its length.
  void Light(int side, double low, double high, const QORMathPoint& from, double distance, int before);

  /// Leads all beams that wait for it across the triangles around a vertex.
  void CrossStar(int vertex);
  void Cross(int side, int star);
  /// Fills _beams with those that wait at the side, without what another one reaches sooner.
  void Gather(int side);
  static void Cut(Step& beam, const Step& by);
  int Join(int first, int second);

  Gate GetGate(int left, int entered) const;
  void AddBeam(const Gate& gate, const Step& beam, int star);
  bool IsOvertaken(const Gate& gate, const Step& beam) const;
  void Reach(int side, double distance, int before);
  void Arrive(double length, int last);
  void TraceBack(GeodesicPath& path) const;
  /// Returns the last point before a vertex on the way to it.
  QORMathPoint GetPointBefore(const Step& vertex) const;
  /// Returns where the way to a point crosses the side of a beam: 0 where that starts, 1 where it ends.
  double GetPlace(const Step& beam, const QORMathPoint& point) const;

  int Add(const Step& step);
  void Use(int step) {
    if (step >= 0) ++_steps[step].nbUses;
  }
  void Drop(int step);

  const GeodesicMeshGraph& _graph;
  GeodesicVertexHeap _heap;  ///< vertices around which there is work, by the length of a way through them
  std::vector<Vertex> _vertices;
  std::vector<Side> _sides;
  std::vector<int> _touchedVertices, _touchedSides;

  // Of the current search.
  GeodesicPathPoint _start, _end;
  double _length = HUGE_VAL;  ///< of the best way so far
  int _last = -1;             ///< its last step
  std::vector<Step> _steps;
  std::vector<int> _forgotten;  ///< steps whose place is free

  // Lists that are filled anew for each vertex or side.
  std::vector<int> _star;             ///< sides in the star of a vertex at which beams wait
  std::vector<int> _waiting, _beams;  ///< at a side, and those of them that cross its triangle
  std::vector<Corner> _fan;
};

}  // namespace Poly::Measures
