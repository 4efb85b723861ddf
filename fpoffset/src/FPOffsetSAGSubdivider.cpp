// Rounds arcs and blocks until they lie no deeper than the sag inside their sphere or cylinder. The block
// around a split vertex, a *node*, or around a bar starts as the hull of a few offset vertices, whose faces
// cut deep into the round shape. The place on the hull that is nearest to the node or bar is the deepest. It
// is pushed out to the full distance and added to the hull, and then the next one has its turn, until none is
// too deep. The hull is open: it keeps its border, where the neighbouring blocks begin.
//
// Neighbours have the arcs at the nodes in common, so these are cut before, once for all, by halving their
// chords. A ball takes a number of points that grows with the distance divided by the sag, an arc the root of
// that. A new point only changes the faces that see it.

#include <algorithm>
#include <cmath>
#include <set>

#include "FPOffsetBlockSupplier.h"
#include "OpenQuickHull3D.h"
#include "QORPolySqDistanceMinIn.h"

namespace Poly::FPOffset {

using PolyOverlay::OpenQuickHull3D;
namespace In = SqDistanceMin::In;

namespace {

/// Returns how far rounding may put a point aside that lies at that distance from a node.
double GetNoise(const QORMathPoint& node, double distance) {
  constexpr double Precision = 1e-14;  // some fifty roundings
  return Precision * std::max(distance, node.ToVector().Norm());
}

void Toggle(std::set<Bar>& edges, const Corners& triangle) {
  for (int k = 0; k < 3; ++k)
    if (const Bar edge = MakeBar(triangle[k], triangle[(k + 1) % 3]); !edges.erase(edge)) edges.insert(edge);
}

}  // namespace

NodeArc& BlockSupplier::GetOrAddArc(int node, Bar ends) {
  const auto [entry, isNew] = _arcs[node].try_emplace(ends);
  NodeArc& arc = entry->second;
  const int middle = isNew ? FindOffsetVertexOn(node, ends) : 0;
  if (middle) {
    for (const auto& [from, to] : {Bar(ends.first, middle), Bar(middle, ends.second)}) {
      std::vector<int> points = GetOrAddArc(node, MakeBar(from, to)).points;
      if (from > to) std::reverse(points.begin(), points.end());
      arc.points.insert(arc.points.end(), points.begin(), points.end());
      if (to == middle) arc.points.push_back(middle);
    }
  } else if (isNew) {
    RoundArc(node, ends, arc);
  }
  return arc;
}

// Around a straight edge all offset vertices of a node lie in one plane but for rounding, and so do the caps
// of the bars there. They cancel only if their arcs have the same points: else slits without width stay,
// which reach down to the node.
int BlockSupplier::FindOffsetVertexOn(int node, Bar ends) const {
  const QORMathPoint center = _mesh.points[node];
  const QORMathVector first = _mesh.points[ends.first] - center, second = _mesh.points[ends.second] - center;
  const QORMathVector normal = (first ^ second).Normalized();
  const double noise = GetNoise(center, _offset);
  for (const int vertex : _directions.GetOffsetVertices(node)) {
    if (!vertex || vertex == ends.first || vertex == ends.second) continue;
    const QORMathVector way = _mesh.points[vertex] - center;
    if (std::abs(way * normal) <= noise && (first ^ way) * normal > noise * _offset &&
        (way ^ second) * normal > noise * _offset)
      return vertex;
  }
  return 0;
}

// An end where bends meet in a mitre lies farther away than the distance. The arc rises towards it as the
// mitre does: it keeps the distance from the bars, not from the node, and would else leave a pit in both
// bends.
void BlockSupplier::RoundArc(int node, Bar ends, NodeArc& arc) {
  const QORMathPoint center = _mesh.points[node];
  const QORMathVector first = _mesh.points[ends.first] - center, second = _mesh.points[ends.second] - center;
  const double squareOffset = _offset * _offset;
  const double squareChordLimit = 2 * _offset * _sag;
  // All are ways from the node. `done` runs from the first end on, `ahead` from the second one back; the
  // chord lies between their last points.
  std::vector<QORMathVector> done{_offset * first.Normalized()}, ahead{_offset * second.Normalized()};
  while (!ahead.empty()) {
    const QORMathVector chord = ahead.back() - done.back();
    const double foot =
        chord.SquareNorm() > squareChordLimit ? -(done.back() * chord) / chord.SquareNorm() : 0;
    if (foot > 0 && foot < 1) {
      const QORMathVector toChord = done.back() + foot * chord;
      arc.isDegenerate = toChord.Norm() < GetNoise(center, _offset);
      if (arc.isDegenerate) return;
      if (toChord.SquareNorm() < _leastSquareRadius) {
        ahead.push_back(_offset * toChord.Normalized());
        continue;
      }
    }
    done.push_back(ahead.back());
    ahead.pop_back();
  }
  const double firstRise = 1 - squareOffset / first.SquareNorm();
  const double secondRise = 1 - squareOffset / second.SquareNorm();
  const double squareSine = (done.front() ^ done.back()).SquareNorm();
  for (std::size_t i = 1; i + 1 < done.size(); ++i) {
    const double rise = (firstRise * (done[i] ^ done.back()).SquareNorm() +
                         secondRise * (done[i] ^ done.front()).SquareNorm()) /
                        squareSine;
    const double stretch = 1 / std::sqrt(1 - std::min(rise, std::max(firstRise, secondRise)));
    arc.points.push_back(_mesh.AddVertex(center + stretch * done[i]));
    _mesh.vertexFiliation.AddVertexSource(arc.points.back(), node);
  }
}

/// Lays an open hull over a block, and pushes its deepest point out onto the round surface, again and again.
/// Indices count the points of the hull.
class BlockSupplier::SAGSubdivider final : OpenQuickHull3D::Observer {
 public:
  SAGSubdivider(BlockSupplier& supplier, const Block& block, int a, int b)
      : _supplier(supplier),
        _mesh(supplier._mesh),
        _triangles(block.GetTriangles()),
        _hull(_points, Prepare()) {
    for (const int end : {a, b})
      if (end) _ends.push_back(end);
  }

  /// Also a block that keeps its caps takes the points of its arcs. Without them it would leave a pit beside
  /// the blocks that follow these arcs, down to the chord.
  void FollowArcs() {
    std::set<Bar> border, rim;  // of the block, and of its part that does not touch the base
    for (const Corners& triangle : _triangles) {
      Toggle(border, triangle);
      if (_mesh.IsAdded(*std::min_element(triangle.begin(), triangle.end()))) Toggle(rim, triangle);
    }
    rim.insert(border.begin(), border.end());
    for (const Bar& edge : rim)
      if (const int node = FindNodeOf(edge))
        AddArc(edge, _supplier.GetOrAddArc(node, edge), border.contains(edge));
    if (_ends.size() == 1)
      for (const auto& [edge, arc] : _supplier._arcs[_ends[0]])
        if (arc.count != 0 && !rim.contains(edge)) AddArc(edge, arc, false);
    // Around a short bar whose offset vertices have changed places, the hull has other edges than the arcs.
    if (_ends.size() == 2 && border.empty())
      for (const int end : _ends) {
        std::vector<int> own = _supplier._directions.GetOffsetVertices(end);
        std::erase_if(own, [this](int vertex) { return !std::ranges::count(_vertices, vertex); });
        for (const int p : own)
          for (const int q : own)
            if (p < q && !rim.contains({p, q})) AddArc({p, q}, _supplier.GetOrAddArc(end, {p, q}), false);
      }
  }

  /// Returns false, and ends early, when the hull has folded.
  bool Round(const QORPolyCell* source) {
    for (const OpenQuickHull3D::Face& face : _hull.GetFaces()) Toggle(_borderEdges, face.vertices);
    for (const OpenQuickHull3D::Face& face : _hull.GetFaces()) FaceAdded(face.identifier);
    _hull.SetObserver(this);
    while (!_queue.empty() && !_isFolded) {
      const Key key = _queue.begin()->second;
      const Candidate candidate = _candidates.at(key);
      Withdraw(key);
      const QORMathPoint point =
          candidate.center + _supplier._offset * (candidate.onHull - candidate.center).Normalized();
      if (!IsWorthAdding(key, point - candidate.onHull)) continue;
      _vertices.push_back(_mesh.AddVertex(point));
      _mesh.vertexFiliation.AddSource(_vertices.back(), source);
      _hull.AddPoint(point);
    }
    _hull.ClearObserver();
    return !_isFolded;
  }

  Block GetBlock() const {
    Block block;
    for (const OpenQuickHull3D::Face& face : _hull.GetFaces())
      block.Add({_vertices[face.vertices[0]], _vertices[face.vertices[1]], _vertices[face.vertices[2]]}, 1);
    return block;
  }

 private:
  /// The indices of an edge, or `OfFace` and the identifier of a face.
  using Key = std::pair<int, int>;
  static constexpr int OfFace = -1;
  struct Candidate {
    QORMathPoint onHull, center;
    double GetSquare() const { return (onHull - center).SquareNorm(); }
  };
  using Entry = std::pair<double, Key>;
  struct IsDeeper {
    bool operator()(const Entry& a, const Entry& b) const {
      return a.first != b.first ? a.first < b.first : a.second > b.second;
    }
  };

  /// Lists the vertices and gives the triangles by indices.
  std::vector<Corners> Prepare() {
    for (const Corners& triangle : _triangles)
      _vertices.insert(_vertices.end(), triangle.begin(), triangle.end());
    std::sort(_vertices.begin(), _vertices.end());
    _vertices.erase(std::unique(_vertices.begin(), _vertices.end()), _vertices.end());
    for (const int vertex : _vertices) _points.push_back(_mesh.points[vertex]);
    std::vector<Corners> triangles = _triangles;
    for (Corners& triangle : triangles)
      for (int& corner : triangle) corner = IndexOf(corner);
    return triangles;
  }

  int IndexOf(int vertex) const {
    return static_cast<int>(std::find(_vertices.begin(), _vertices.end(), vertex) - _vertices.begin());
  }

  /// The end of the block to which both offset vertices belong, or 0.
  int FindNodeOf(Bar edge) const {
    for (const int end : _ends) {
      const std::vector<int>& own = _supplier._directions.GetOffsetVertices(end);
      if (std::count(own.begin(), own.end(), edge.first) && std::count(own.begin(), own.end(), edge.second))
        return end;
    }
    return 0;
  }

  void AddArc(Bar edge, const NodeArc& arc, bool isBorder) {
    std::vector<QORMathPoint> points;
    for (const int vertex : arc.points) points.push_back(_mesh.points[vertex]);
    if (isBorder)
      _hull.AddPoints(points, IndexOf(edge.first), IndexOf(edge.second));
    else
      for (const QORMathPoint& point : points) _hull.AddPoint(point);
    _vertices.insert(_vertices.end(), arc.points.begin(), arc.points.end());
  }

  void FaceAdded(int identifier) override {
    const Corners v = _hull.GetFace(identifier).vertices;
    for (int k = 0; k < 3; ++k) {
      const Key edge = MakeBar(v[k], v[(k + 1) % 3]);
      std::vector<int>& faces = _edgeFaces[edge];
      faces.push_back(identifier);
      if (faces.size() > (_borderEdges.contains(edge) ? 1u : 2u)) _isFolded = true;
    }
    if (std::any_of(v.begin(), v.end(), [this](int index) { return !_mesh.IsAdded(_vertices[index]); }))
      return;
    for (int k = 0; k < 3; ++k) EvaluateEdge(MakeBar(v[k], v[(k + 1) % 3]));
    EvaluateFace({OfFace, identifier}, _points[v[0]], _points[v[1]], _points[v[2]]);
  }

  void FaceRemoved(int identifier) override {
    const Corners v = _hull.GetFace(identifier).vertices;
    for (int k = 0; k < 3; ++k) {
      const Key edge = MakeBar(v[k], v[(k + 1) % 3]);
      std::erase(_edgeFaces[edge], identifier);
      _examinedEdges.erase(edge);
      Withdraw(edge);
    }
    Withdraw({OfFace, identifier});
  }

  /// A face is nearest to a bar at one of its edges or over an end of the bar.
  void EvaluateFace(Key key, const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r) {
    for (const int end : _ends) {
      const QORMathPoint& center = _mesh.points[end];
      double square, wp, wq, wr;
      if (In::PointTriangle(_supplier._exact, center, p, q, r, square, wp, wq, wr,
                            _supplier._leastSquareRadius))
        return Offer(key, {p + wq * (q - p) + wr * (r - p), center});
    }
  }

  void EvaluateEdge(Key edge) {
    if (_borderEdges.contains(edge) || !_examinedEdges.insert(edge).second) return;
    const QORMathPoint &p = _points[edge.first], &q = _points[edge.second];
    const QORMathPoint &a = _mesh.points[_ends.front()], &b = _mesh.points[_ends.back()];
    double square, onBar, onEdge;
    if (_ends.size() == 2 && In::SegmentSegment(_supplier._exact, a, b, p, q, square, onBar, onEdge))
      return OfferOnEdge(edge, onEdge, a + onBar * (b - a));
    for (const int end : _ends)
      if (In::PointSegment(_supplier._exact, _mesh.points[end], p, q, square, onEdge))
        OfferOnEdge(edge, onEdge, _mesh.points[end]);
  }

  void OfferOnEdge(Key edge, double t, const QORMathPoint& center) {
    const QORMathPoint &p = _points[edge.first], &q = _points[edge.second];
    Offer(edge, {p + t * (q - p), center});
  }

  /// The first candidate of a key stays.
  void Offer(Key key, const Candidate& candidate) {
    if (candidate.GetSquare() < _supplier._leastSquareRadius && _candidates.emplace(key, candidate).second)
      _queue.emplace(candidate.GetSquare(), key);
  }

  void Withdraw(Key key) {
    if (const auto node = _candidates.extract(key)) _queue.erase({node.mapped().GetSquare(), key});
  }

  /// Whether the point rises clearly above a face of its candidate.
  bool IsWorthAdding(Key key, const QORMathVector& rise) {
    constexpr double ShareOfSag = 0.1;  // less would not be noticed beside it
    const auto risesAbove = [&](int face) {
      return rise * _hull.GetFace(face).normal > ShareOfSag * _supplier._sag;
    };
    if (key.first == OfFace) return risesAbove(key.second);
    const std::vector<int>& faces = _edgeFaces[key];
    return std::any_of(faces.begin(), faces.end(), risesAbove);
  }

  BlockSupplier& _supplier;
  BlockMesh& _mesh;
  const std::vector<Corners> _triangles;  ///< as the block came
  std::vector<int> _vertices;             ///< of the mesh, by index
  std::vector<QORMathPoint> _points;      ///< by index
  OpenQuickHull3D _hull;
  std::vector<int> _ends;  ///< the node, or the two of the bar

  std::set<Key> _borderEdges, _examinedEdges;
  std::map<Key, std::vector<int>> _edgeFaces;
  std::map<Key, Candidate> _candidates;
  std::set<Entry, IsDeeper> _queue;
  bool _isFolded = false;
};

bool BlockSupplier::RoundBlock(Block& block, int a, int b, const QORPolyCell* source) {
  SAGSubdivider subdivider(*this, block, a, b);
  subdivider.FollowArcs();
  const bool isRound = subdivider.Round(source);
  block = subdivider.GetBlock();
  return isRound;
}

}  // namespace Poly::FPOffset
