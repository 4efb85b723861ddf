/*
 * Thins out the meshes of a body's faces where their triangles cross or come too close to one
 * another. Run checks one face at a time. The observer gathers the conflicts of that check as a
 * symmetric graph of triangle numbers, and Clean then takes triangles out of the face's own mesh
 * by rank until no ranked conflict is left. Clean must come after the check, as it works on the
 * finished graph.
 */
#include "QORPolyBodyRemoveBestSetIntersectingTriangles.h"

#include <limits>
#include <map>
#include <set>

#include "QORPolyBodySelfClearance.h"

namespace {

constexpr double Clearance = 0.001;

/// Which triangles of one face are in conflict with which.
class QORPolyBodyRemoveBestSetIntersectingTrianglesObserver final : public QORPolyBodySelfClearanceObserver {
 public:
  void AddClearance(QORCellId*, int first, const QORMathPoint&, QORCellId*, int second, const QORMathPoint&,
                    double) override {
    Add(first, second);
  }
  void AddIntersection(QORCellId*, int first, QORCellId*, int second,
                       const QORListValQORMathPoint&) override {
    Add(first, second);
  }

  /// Removes triangles from the face's mesh, those on its border last: they stay unless one that they are in
  /// conflict with has gone, and others of these have not.
  HRESULT Clean(const QORPolyFace& face) {
    // Triangle numbers found in the lone body are used on this mesh, so both must number their
    // triangles alike.
    QORIPolyMesh& mesh = *face.GetMesh();
    std::set<std::pair<double, int>> queue;
    std::map<int, double> ranks;
    // Keeps the rank beside the queue entry, because an entry can be erased later only with the
    // exact rank it was inserted with.
    const auto enter = [&](int triangle, double rank) {
      ranks[triangle] = rank;
      queue.insert({rank, triangle});
    };
    for (const auto& [triangle, partners] : _partners)
      enter(triangle, IsOnBorder(face, triangle) ? Never : Rank(face, triangle));

    // Once the lowest rank is Never, just border triangles whose conflicts are all untouched
    // remain. Two border triangles in conflict with each other alone therefore both stay.
    while (!queue.empty() && queue.begin()->first < Never) {
      const int removed = queue.begin()->second;
      queue.erase(queue.begin());
      for (const int partner : _partners[removed]) {
        // The old entry must go before the partner set shrinks and the rank changes. A partner
        // without further conflicts is not entered again and so stays in the mesh; one with others
        // gets a finite rank, even on the border.
        queue.erase({ranks[partner], partner});
        _partners[partner].erase(removed);
        if (!_partners[partner].empty()) enter(partner, Rank(face, partner));
      }
      if (const HRESULT result = mesh.RemoveTriangle(removed, true); FAILED(result)) return result;
    }
    return S_OK;
  }

 private:
  static constexpr double Never = std::numeric_limits<double>::max();

  void Add(int first, int second) {
    _partners[first].insert(second);
    _partners[second].insert(first);
  }
  static bool IsOnBorder(const QORPolyFace& face, int triangle) {
    int vertices[3], row;
    face.GetMesh()->GetTriangle(triangle, vertices);
    // A vertex whose cell has a dimension below 2 lies on an edge or a corner of the face, not
    // inside it. One such vertex is enough.
    for (const int vertex : vertices) {
      QORPolyCell* cell;
      if (SUCCEEDED(face.GetSurfaceVertexCellLayer()->GetCell(vertex, cell, row)) && cell->GetDimension() < 2)
        return true;
    }
    return false;
  }
  /// Small triangles with many conflicts go first.
  double Rank(const QORPolyFace& face, int triangle) const {
    QORMathPoint a, b, c;
    face.GetMesh()->GetTrianglePoints(triangle, a, b, c);
    // Area divided by the number of conflicts: area 6 with 3 conflicts ranks 2 and goes before
    // area 3 with 1 conflict, which ranks 3. Callers make sure that the set is not empty, or this
    // would divide by zero.
    return ((b - a) ^ (c - a)).Norm() / 2 / static_cast<double>(_partners.at(triangle).size());
  }

  std::map<int, std::set<int>> _partners;
};

}  // namespace

HRESULT QORPolyBodyRemoveBestSetIntersectingTriangles::Run() {
  HRESULT result = S_OK;
  for (const QORPolyFace* const face : _body.GetFaces()) {
    // Alone in a body, so that only conflicts inside the face are found.
    const auto alone = QORPolyBody::New();
    alone->MakeFace(face->GetSurface());
    const auto conflicts = zul::MakeShared<QORPolyBodyRemoveBestSetIntersectingTrianglesObserver>();
    QORPolyBodySelfClearance check(*alone);
    check.RegisterObserver(conflicts.get());
    check.ComputeCurvesAndTriangles();
    unsigned char findings = 0;
    result = FirstFailure(result, check.Check(Clearance, findings));
    // Cleans even after a failed check, with the conflicts reported so far. The first failure is
    // kept while the remaining faces are still handled.
    result = FirstFailure(result, conflicts->Clean(*face));
  }
  return result;
}
