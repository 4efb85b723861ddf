#include "QORPolyBodyFromDecoMeshBarsBuilder.h"

#include <algorithm>
#include <tuple>

#include "PolyMeshArrays.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyCurvesFromBarsBuilder.h"
#include "QORPolyLine.h"
#include "QORPolySurfaceVertex.h"

namespace {

constexpr int OnBothSides = 3;

/// The work of one conversion. *Sources* are vertices of the decorated mesh. The mesh of a face has a *copy*
/// of each source there, and one for each side of a seam.
class Conversion {
 public:
  Conversion(const QORPolyDecoMeshBars& decorated, QORPolyBody& body)
      : _decorated(decorated),
        _mesh(*decorated.GetPolyMesh()),
        _faces(*decorated.GetFacetSupportLayer()),
        _bars(*decorated.GetPolyBars()),
        _body(body) {}

  /// Finds the sources where a face touches others without a common side. They become vertices of the body,
  /// which would otherwise fall apart there.
  void FindTouchingPoints() {
    const std::vector<int> faces = Poly::FindVertexFaces(_decorated);
    for (int source = 1; source < std::ssize(faces); ++source)
      if (faces[source] == Poly::SeveralFaces && HasFaceWithoutNeighbour(source))
        _touchingPoints.Insert(source);
  }

  HRESULT MakeFaces() {
    Poly::Map<int, std::vector<int>> triangles;  // by face, in the order of their first ones
    for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
      if (const int face = _faces.Get(triangle)) {
        if (!triangles.Contains(face)) triangles.Insert(face, {});
        triangles.Find(face)->push_back(triangle);
      }
    _copyOf.resize(_mesh.GetMaxVertexIndex() + 1);
    for (unsigned i = 0; i < triangles.Size(); ++i)
      if (const HRESULT result = MakeFace(triangles.GetKey(i), triangles.GetValue(i)); FAILED(result))
        return result;
    return S_OK;
  }

  HRESULT MakeEdges(bool withFreeOnes) {
    const QORPolySupportLayer& supports = *_decorated.GetBarSupportLayer();
    std::vector<Chain> free;
    HRESULT result = ForEachChain(_bars, supports, [&](Chain& chain) {
      const std::vector<int> beside = GetFacesBeside(chain.sources[0], chain.sources[1]);
      if (!beside.empty()) return MakeFaceEdges(chain, beside);
      free.push_back(std::move(chain));  // later, so that they end at the vertices of faces
      return S_OK;
    });
    if (!withFreeOnes) return result;
    const auto makeFreeEdge = [&](const Chain& chain) { return MakeFreeEdge(chain); };
    for (const Chain& chain : free) result = FirstFailure(result, makeFreeEdge(chain));
    for (const auto& [bars, theirSupports] : GetCoveredBars())
      result = FirstFailure(result, ForEachChain(bars, theirSupports, makeFreeEdge));
    return result;
  }

  HRESULT JoinTouchingFaces() {
    for (const int source : _touchingPoints)
      for (const auto& [face, copy] : GetCopiesAround(source)) {
        QORPolyFace* const cell = *_cells.Find(face);
        const auto point =
            zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(cell->GetMesh(), copy));
        if (!_vertices.Contains(source))
          _vertices.Insert(source, _body.MakeFaceVertex(cell, point.get()));
        else if (FAILED(_body.FaceAddVertex(cell, *_vertices.Find(source), point.get())))
          return E_FAIL;
      }
    return S_OK;
  }

  /// The faces with their numbers, the edges with their supports.
  const std::vector<std::pair<const QORPolyCell*, int>>& GetOrigins() const { return _origins; }

 private:
  struct Chain {
    std::vector<int> sources;
    int support;
  };
  struct Layer {
    QORPolyBars bars;
    QORPolySupportLayer supports;
  };

  // ---- faces ----

  HRESULT MakeFace(int face, const std::vector<int>& triangles) {
    Poly::TriangleList corners(triangles.size());
    std::vector<int> sources, vertices;  // of each copy; the latter are those of the sides of seams
    for (std::size_t i = 0; i < triangles.size(); ++i) {
      _mesh.GetTriangle(triangles[i], corners[i].data());
      for (int& corner : corners[i]) {
        const int vertex = _decorated.GetVertexOfSide(corner, triangles[i]);
        if (!_copyOf[vertex]) {
          sources.push_back(corner);
          vertices.push_back(vertex);
          _copyOf[vertex] = static_cast<int>(sources.size());
        }
        corner = _copyOf[vertex];
      }
    }
    for (std::size_t i = 0; i < sources.size(); ++i) {
      if (!_bars.GetBarsOfVertex(sources[i]).IsEmpty() || _touchingPoints.Contains(sources[i]))
        _copiesOnBars.Insert({vertices[i], face}, _copyOf[vertices[i]]);
      _copyOf[vertices[i]] = 0;
    }

    const auto surface = NewSurface(face, vertices);
    surface->Reserve(static_cast<int>(sources.size()), static_cast<int>(triangles.size()));
    HRESULT result = S_OK;
    int number;
    for (const int source : sources)
      result = FirstFailure(result, surface->AddVertex(Poly::PositionOf(_mesh, source), number));
    for (const auto& [a, b, c] : corners)
      result = FirstFailure(result, surface->AddTriangle(a, b, c, number));
    if (FAILED(result)) return result;
    surface->Freeze();
    _cells.Insert(face, _body.MakeFace(surface.get()));
    _origins.emplace_back(*_cells.Find(face), face);
    return S_OK;
  }

  /// An empty mesh whose layers hold what the vertices have for the face.
  zul::SharedPtr<QORPolyMeshImpl> NewSurface(int face, const std::vector<int>& vertices) const {
    const auto hasValues = [&](const auto* layer) {
      return !layer->IsEmpty() && std::ranges::any_of(vertices, [&](int vertex) {
        const auto value = layer->Get(vertex, face);
        return value != decltype(value){};
      });
    };
    const auto copy = [&](const auto* from, const auto& to) {
      for (int i = 0; to && i < std::ssize(vertices); ++i) to->Set(i + 1, from->Get(vertices[i], face));
    };
    const auto surface = zul::SharedPtr<QORPolyMeshImpl>::Attach(
        QORPolyMeshImpl::New(Poly::DoublePrecision, hasValues(_decorated.GetNNormalsLayer()),
                             hasValues(_decorated.GetNUVsLayer())));
    if (hasValues(_decorated.GetNTexCoordsLayer())) surface->AddVertexTextureCoordLayer();
    copy(_decorated.GetNNormalsLayer(), surface->GetVertexNormalLayer());
    copy(_decorated.GetNTexCoordsLayer(), surface->GetVertexTextureCoordLayer());
    copy(_decorated.GetNUVsLayer(), surface->GetVertexUVLayer());
    return surface;
  }

  // ---- chains ----

  /// `act(chain)` for each chain of the bars, up to the first failure.
  template <class Act>
  HRESULT ForEachChain(const QORPolyBars& bars, const QORPolySupportLayer& supports, Act act) const {
    std::vector<QORPolyCurvesFromBarsBuilder::Curve> curves;
    HRESULT result = QORPolyCurvesFromBarsBuilder::Build(_mesh, _faces, bars, supports, curves);
    for (std::size_t i = 0; i < curves.size() && SUCCEEDED(result); ++i) {
      const QORPolySurfaceVertexLine& line = *curves[i].line;
      Chain chain{{}, curves[i].support};
      for (const int vertex : QORPolyCurveVertexIterator(line))
        chain.sources.push_back(line.GetSurfaceVertex(vertex));
      if (curves[i].isRing) ChooseStart(chain.sources);
      int first = 0, second = 0;
      bars.GetBar(bars.FindBar(chain.sources[0], chain.sources[1]), first, second);
      if (first != chain.sources[0]) std::ranges::reverse(chain.sources);
      result = act(chain);
    }
    return result;
  }

  /// A ring begins at a vertex of the body if it has one, and not where the numbering happens to put it.
  void ChooseStart(std::vector<int>& ring) const {
    ring.pop_back();
    const auto rankOf = [&](int source) {
      const QORMathPoint p = Poly::PositionOf(_mesh, source);
      return std::tuple(!_touchingPoints.Contains(source),
                        _decorated.GetVertexType(source) != QORPolyDecoMeshBars::PolyVertex, p.x, p.y, p.z);
    };
    std::rotate(ring.begin(), std::ranges::min_element(ring, {}, rankOf), ring.end());
    ring.push_back(ring.front());
  }

  /// The bars that lie under an earlier one with another support, in layers that have one between any two
  /// vertices.
  std::vector<Layer> GetCoveredBars() const {
    const QORPolySupportLayer& supports = *_decorated.GetBarSupportLayer();
    std::vector<Layer> layers;
    Poly::Set<std::pair<int, int>> known;  // by the bar on top and the support
    QORMapOfIntToInt depths;               // by the bar on top
    for (int bar = 1, a, b; bar <= _bars.GetMaxBarIndex(); ++bar) {
      if (FAILED(_bars.GetBar(bar, a, b))) continue;
      const int top = _bars.FindBar(a, b), support = supports.Get(bar);
      if (support == supports.Get(top) || known.Insert({top, support}) == S_FALSE) continue;
      depths.Insert(top, 0);
      const std::size_t depth = (*depths.Find(top))++;
      if (depth == layers.size()) layers.emplace_back();
      int copy;
      layers[depth].bars.AddBar(a, b, copy);
      layers[depth].supports.Set(copy, support);
    }
    return layers;
  }

  /// Ascending, once for each triangle.
  std::vector<int> GetFacesBeside(int a, int b) const {
    QORRawCollint triangles;
    _mesh.GetTriangleNeighborsOfBar(a, b, triangles);
    std::vector<int> faces;
    for (const int triangle : triangles)
      if (const int face = _faces.Get(triangle)) faces.push_back(face);
    std::ranges::sort(faces);
    return faces;
  }

  int GetCopy(int source, int triangle) const {
    return *_copiesOnBars.Find({_decorated.GetVertexOfSide(source, triangle), _faces.Get(triangle)});
  }

  /// The faces around the source with its copies in them, ascending and without repetitions.
  std::vector<std::pair<int, int>> GetCopiesAround(int source) const {
    QORRawCollint triangles;
    _mesh.GetTriangleNeighborsOfVertex(source, triangles);
    std::vector<std::pair<int, int>> copies;
    for (const int triangle : triangles)
      if (const int face = _faces.Get(triangle)) copies.emplace_back(face, GetCopy(source, triangle));
    std::ranges::sort(copies);
    copies.erase(std::unique(copies.begin(), copies.end()), copies.end());
    return copies;
  }

  struct Line {
    std::vector<int> copies;
    bool isForward;  ///< its triangles run along the chain
  };

  /// The chain as the face has it: a line for each triangle beside it, and the same line only once. There are
  /// two along a seam.
  std::vector<Line> GetLines(const Chain& chain, int face) const {
    std::vector<Line> lines;
    QORRawCollint triangles;
    for (std::size_t i = 1; i < chain.sources.size(); ++i) {
      const int from = chain.sources[i - 1], to = chain.sources[i];
      _mesh.GetTriangleNeighborsOfBar(from, to, triangles);
      for (const int triangle : triangles) {
        if (_faces.Get(triangle) != face) continue;
        int corners[3];
        _mesh.GetTriangle(triangle, corners);
        const bool isForward = corners[(std::find(corners, corners + 3, from) - corners + 1) % 3] == to;
        const int copy = GetCopy(from, triangle);
        if (i == 1) lines.push_back({{copy}, isForward});
        const auto rank = [&](const Line& line) {
          return std::tuple(line.copies.size() == i, line.copies.back() == copy, line.isForward == isForward);
        };
        std::ranges::max_element(lines, {}, rank)->copies.push_back(GetCopy(to, triangle));
      }
    }
    std::ranges::sort(lines, {}, &Line::copies);
    const auto areSame = [](const Line& a, const Line& b) { return a.copies == b.copies; };
    lines.erase(std::unique(lines.begin(), lines.end(), areSame), lines.end());
    return lines;
  }

  /// Returns true if several faces lie around the source and one of them has no side there in common with
  /// another one.
  bool HasFaceWithoutNeighbour(int source) const {
    QORRawCollint triangles;
    _mesh.GetTriangleNeighborsOfVertex(source, triangles);
    std::vector<std::pair<int, int>> sides;  // the other end of a side at the source, and a face beside it
    for (const int triangle : triangles) {
      int corners[3];
      _mesh.GetTriangle(triangle, corners);
      for (const int corner : corners)
        if (const int face = _faces.Get(triangle); face && corner != source) sides.emplace_back(corner, face);
    }
    std::ranges::sort(sides);
    QORSetOfInt all, joined;  // faces
    for (std::size_t i = 0; i < sides.size(); ++i) {
      const auto [end, face] = sides[i];
      all.Insert(face);
      if (i == 0 || sides[i - 1].first != end || sides[i - 1].second == face) continue;
      joined.Insert(sides[i - 1].second);
      joined.Insert(face);
    }
    return all.Size() > 1 && joined.Size() < all.Size();
  }

  // ---- edges ----

  /// Makes an edge of each part of the chain between points where another face touches it, or where the sides
  /// of a seam come together.
  HRESULT MakeFaceEdges(const Chain& chain, const std::vector<int>& beside) {
    const bool mayBeSeam = std::ranges::adjacent_find(beside) != beside.end();
    const auto isSeamAt = [&](int source) {
      const std::vector<std::pair<int, int>> copies = GetCopiesAround(source);
      return std::ranges::adjacent_find(copies, {}, [](const auto& copy) { return copy.first; }) !=
             copies.end();
    };
    const auto isEnd = [&](auto place) {
      return place + 1 == chain.sources.end() || _touchingPoints.Contains(*place) ||
             (mayBeSeam && !isSeamAt(*place) && (isSeamAt(place[-1]) || isSeamAt(place[1])));
    };
    HRESULT result = S_OK;
    for (auto start = chain.sources.begin(), end = start; end + 1 != chain.sources.end(); start = end) {
      do ++end;
      while (!isEnd(end));
      result = FirstFailure(result, MakeFaceEdge({{start, end + 1}, chain.support}, beside));
    }
    return result;
  }

  HRESULT MakeFaceEdge(const Chain& chain, const std::vector<int>& beside) {
    const auto endAt = [&](int source) {
      if (!_vertices.Contains(source)) _vertices.Insert(source, _body.MakeVertex());
      return *_vertices.Find(source);
    };
    QORPolyVertex *const start = endAt(chain.sources.front()), *const end = endAt(chain.sources.back());
    QORPolyEdge* edge = nullptr;
    const auto addTo = [&](QORPolyFace* face, const std::vector<int>& copies, int side) {
      const auto line =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetMesh()));
      for (const int copy : copies) line->AppendSurfaceVertex(copy);
      if (edge) return _body.FaceAddEdge(face, edge, line.get(), side);
      edge = _body.MakeFaceEdge(face, start, end, line.get(), side);
      return edge ? S_OK : E_FAIL;
    };
    for (auto first = beside.begin(), next = first; first != beside.end(); first = next) {
      next = std::upper_bound(first, beside.end(), *first);
      const std::vector<Line> lines = GetLines(chain, *first);
      const int side = next - first > 1 && lines.size() == 1 ? OnBothSides : 0;
      for (const Line& line : lines)
        if (const HRESULT result = addTo(*_cells.Find(*first), line.copies, side); FAILED(result))
          return result;
    }
    _origins.emplace_back(edge, chain.support);
    return S_OK;
  }

  HRESULT MakeFreeEdge(const Chain& chain) {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const int source : chain.sources) line->AppendVertex(Poly::PositionOf(_mesh, source));
    const auto endAt = [&](int source, int vertex) {
      if (!_vertices.Contains(source)) {
        const auto point =
            zul::SharedPtr<QORPolyCurvePoint>::Attach(QORPolyCurvePoint::New(line.get(), vertex));
        _vertices.Insert(source, _body.MakeVertex(point.get()));
      }
      return *_vertices.Find(source);
    };
    QORPolyVertex* const start = endAt(chain.sources.front(), line->GetFirstVertex());
    QORPolyEdge* const edge =
        _body.MakeEdge(line.get(), start, endAt(chain.sources.back(), line->GetLastVertex()));
    if (!edge) return E_FAIL;
    _origins.emplace_back(edge, chain.support);
    return S_OK;
  }

  const QORPolyDecoMeshBars& _decorated;
  QORIPolyMesh& _mesh;
  const QORPolySupportLayer& _faces;
  const QORPolyBars& _bars;
  QORPolyBody& _body;

  std::vector<int> _copyOf;           ///< in the face that is being made, by the vertex of its side
  QORSetOfInt _touchingPoints;        ///< sources where faces meet that have no side in common there
  QORMapOfIntIntToInt _copiesOnBars;  ///< as `_copyOf`, and by face: at touching points and the ends of bars
  Poly::Map<int, QORPolyFace*> _cells;       ///< by face number
  Poly::Map<int, QORPolyVertex*> _vertices;  ///< by source
  std::vector<std::pair<const QORPolyCell*, int>> _origins;
};

}  // namespace

HRESULT QORPolyBodyFromDecoMeshBarsBuilder::Convert(const QORPolyDecoMeshBars& decorated,
                                                    zul::SharedPtr<QORPolyBody>& body, bool makeEdges,
                                                    bool makeFreeEdges, QORMapOfPtrToInt* origins,
                                                    int /*curveMode*/) {
  body.Reset();
  if (!Poly::IsInitialised(&decorated)) return E_FAIL;
  const auto made = QORPolyBody::NewNative();
  Conversion conversion(decorated, *made);
  if (makeEdges) conversion.FindTouchingPoints();
  HRESULT result = conversion.MakeFaces();
  if (SUCCEEDED(result) && makeEdges) result = conversion.MakeEdges(makeFreeEdges);
  if (SUCCEEDED(result)) result = conversion.JoinTouchingFaces();
  if (FAILED(result)) return result;
  if (origins)
    for (const auto& [cell, number] : conversion.GetOrigins()) origins->Update(cell, number);
  body = made;
  return S_OK;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyFromDecoMeshBarsBuilder::Convert(const QORPolyDecoMeshBars& decorated,
                                                                        bool makeEdges, bool makeFreeEdges,
                                                                        QORMapOfPtrToInt* origins,
                                                                        int /*curveMode*/) {
  zul::SharedPtr<QORPolyBody> body;
  Convert(decorated, body, makeEdges, makeFreeEdges, origins);
  return body;
}
