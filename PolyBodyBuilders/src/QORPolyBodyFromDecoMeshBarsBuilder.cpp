#include "QORPolyBodyFromDecoMeshBarsBuilder.h"

#include <map>

#include "JoinBars.h"
#include "PolyBarTriangles.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyLine.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using Triangle = QORPolyDecoMeshBars::Triangle;

/// The work of one conversion. Faces count from 0 in the order of their first triangles.
class Conversion {
 public:
  Conversion(const QORPolyDecoMeshBars& mesh, QORPolyBody& body, QORMapOfPtrToInt* origins)
      : _mesh(mesh), _body(body), _origins(origins) {}

  HRESULT Run(bool withEdges) {
    NumberFaces();
    if (withEdges) CollectBars();
    HRESULT result = MakeFaces();
    for (const std::vector<Bar>& bars : _layers)
      if (SUCCEEDED(result)) result = MakeEdges(bars);
    for (const auto& surface : _surfaces) surface->Freeze();
    return result;
  }

 private:
  using Ends = std::pair<int, int>;  ///< two points, the lower one first
  /// The faces beside a bar, ascending, and whether each lies on both sides.
  using Beside = std::vector<std::pair<int, bool>>;
  struct Bar {
    Ends ends;  ///< places in `_order`
    int support;
    int beside;  ///< in `_besides`
    bool operator<(const Bar& other) const { return ends < other.ends; }
  };

  void NumberFaces() {
    _faceOf.reserve(_mesh.triangles.size());
    Poly::Map<int, int> numbers;
    for (const Triangle& triangle : _mesh.triangles) {
      if (!triangle.face) {
        _faceOf.push_back(-1);
        continue;
      }
      if (numbers.Insert(triangle.face, NbFaces()) == S_OK) _numbers.push_back(triangle.face);
      _faceOf.push_back(*numbers.Find(triangle.face));
    }
  }
  int NbFaces() const { return static_cast<int>(_numbers.size()); }

  void CollectBars() {
    Poly::Map<Ends, int> supports;  // of the first bar between two points
    CollectGivenBars(supports);
    Poly::Set<Ends> onFaces;
    Beside beside;
    const PolyBarTriangles table(_mesh.NbVertices(), _mesh.triangles,
                                 [&](const Triangle& triangle) { return _mesh.PointsOf(triangle); });
    table.ForEachBar([&](int low, int high, std::span<const PolyBarTriangles::Side> sides) {
      const int* const support = supports.IsEmpty() ? nullptr : supports.Find({low, high});
      if (!support && sides.size() == 2 && _faceOf[sides[0].triangle] == _faceOf[sides[1].triangle]) return;
      const bool isBorder = FindFacesBeside(sides, beside);
      if (beside.empty() || !(support || isBorder)) return;
      if (support) onFaces.Insert({low, high});
      AddBar(_layers[0], {low, high}, support ? *support : 0, beside);
    });
    for (unsigned i = 0; i < supports.Size(); ++i)
      if (!onFaces.Contains(supports.GetKey(i)))
        AddBar(_layers[0], supports.GetKey(i), supports.GetValue(i), {});
    OrderPoints();
  }
  /// The first bar between two points may lie on faces; those with other supports become wires at once.
  void CollectGivenBars(Poly::Map<Ends, int>& supports) {
    _layers.resize(1);
    Poly::Set<std::pair<Ends, int>> known;
    Poly::Map<Ends, int> nbLayers;
    for (const auto& bar : _mesh.bars) {
      const Ends ends = std::minmax({_mesh.points[bar.first], _mesh.points[bar.second]});
      if (ends.first == ends.second || known.Insert({ends, bar.support}) == S_FALSE) continue;
      if (supports.Insert(ends, bar.support) == S_OK) continue;
      nbLayers.Insert(ends, 1);
      const std::size_t layer = (*nbLayers.Find(ends))++;
      if (layer == _layers.size()) _layers.emplace_back();
      AddBar(_layers[layer], ends, bar.support, {});
    }
  }
  /// Tells whether one of the faces ends at the bar: it has an odd number of triangles there.
  bool FindFacesBeside(std::span<const PolyBarTriangles::Side> sides, Beside& beside) const {
    beside.clear();
    for (const auto& side : sides)
      if (_faceOf[side.triangle] >= 0) beside.emplace_back(_faceOf[side.triangle], false);
    std::sort(beside.begin(), beside.end());
    bool isBorder = false;
    std::size_t count = 0;
    for (std::size_t i = 0, next; i < beside.size(); i = next) {
      for (next = i + 1; next < beside.size() && beside[next] == beside[i];) ++next;
      isBorder |= (next - i) % 2 == 1;
      beside[count++] = {beside[i].first, next - i > 1};
    }
    beside.resize(count);
    return isBorder;
  }
  void AddBar(std::vector<Bar>& bars, const Ends& ends, int support, const Beside& beside) {
    const auto found = _besideNumbers.try_emplace(beside, static_cast<int>(_besides.size())).first;
    if (found->second == static_cast<int>(_besides.size())) _besides.push_back(beside);
    bars.push_back({ends, support, found->second});
  }

  /// Numbers the points of bars by where they lie, so that edges do not depend on the numbers of the input.
  void OrderPoints() {
    for (const auto& bars : _layers)
      for (const Bar& bar : bars) _order.push_back(bar.ends.first), _order.push_back(bar.ends.second);
    std::sort(_order.begin(), _order.end());
    _order.erase(std::unique(_order.begin(), _order.end()), _order.end());
    std::sort(_order.begin(), _order.end(), [&](int a, int b) {
      const QORMathPoint &p = _mesh.positions[a], &q = _mesh.positions[b];
      return std::tie(p.x, p.y, p.z, a) < std::tie(q.x, q.y, q.z, b);
    });
    _placeOf.assign(_mesh.NbVertices(), -1);
    for (int place = 0; place < static_cast<int>(_order.size()); ++place) _placeOf[_order[place]] = place;
    for (auto& bars : _layers) {
      for (Bar& bar : bars) bar.ends = std::minmax({_placeOf[bar.ends.first], _placeOf[bar.ends.second]});
      std::sort(bars.begin(), bars.end());
    }
    _vertices.resize(_order.size());
  }

  HRESULT MakeFaces() {
    std::vector<int> start(NbFaces() + 2), order(_faceOf.size());
    for (const int face : _faceOf) ++start[face + 2];  // those without a face come first
    for (int face = 0; face <= NbFaces(); ++face) start[face + 1] += start[face];
    std::vector<int> next(start);
    for (int t = 0; t < static_cast<int>(order.size()); ++t) order[next[_faceOf[t] + 1]++] = t;

    std::vector<int> vertexOf(_mesh.NbVertices()), points, sources;
    for (int face = 0; face < NbFaces(); ++face) {
      const auto surface = zul::SharedPtr<QORPolyMeshImpl>::Attach(
          QORPolyMeshImpl::New(Poly::DoublePrecision, !_mesh.normals.empty(), !_mesh.uvs.empty()));
      if (!_mesh.textures.empty()) surface->AddVertexTextureCoordLayer();
      const std::span<const int> triangles(order.data() + start[face + 1], start[face + 2] - start[face + 1]);
      surface->Reserve(0, static_cast<int>(triangles.size()));
      points.clear(), sources.clear();
      for (const int t : triangles) {
        int corners[3];
        for (int i = 0; i < 3; ++i) {
          const int source = _mesh.triangles[t].vertices[i], point = _mesh.points[source];
          if (!vertexOf[point]) {
            const HRESULT result = surface->AddVertex(_mesh.positions[point], vertexOf[point]);
            if (FAILED(result)) return result;
            points.push_back(point), sources.push_back(source);
          }
          corners[i] = vertexOf[point];
        }
        int number;
        const HRESULT result = surface->AddTriangle(corners[0], corners[1], corners[2], number);
        if (FAILED(result)) return result;
      }
      const auto write = [&](const auto& layer, const auto& values) {
        for (int i = 0; layer && i < static_cast<int>(sources.size()); ++i)
          if (static_cast<std::size_t>(sources[i]) < values.size()) layer->Set(i + 1, values[sources[i]]);
      };
      write(surface->GetVertexNormalLayer(), _mesh.normals);
      write(surface->GetVertexTextureCoordLayer(), _mesh.textures);
      write(surface->GetVertexUVLayer(), _mesh.uvs);
      for (const int point : points) {
        if (!_placeOf.empty() && _placeOf[point] >= 0)
          _surfaceVertices.Insert({_placeOf[point], face}, vertexOf[point]);
        vertexOf[point] = 0;
      }
      QORPolyFace* const made = _body.MakeFace(surface.get());
      if (_origins) _origins->Insert(made, _numbers[face]);
      _surfaces.push_back(surface);
    }
    return S_OK;
  }

  HRESULT MakeEdges(const std::vector<Bar>& bars) {
    std::vector<Ends> ends;
    for (const Bar& bar : bars) ends.push_back(bar.ends);
    const auto find = [&](int a, int b) -> const Bar& {
      return *std::lower_bound(bars.begin(), bars.end(), Bar{std::minmax({a, b}), 0, 0});
    };
    const auto goesOn = [&](int before, int point, int after) {
      const Bar &one = find(before, point), &other = find(point, after);
      return one.support == other.support && one.beside == other.beside;
    };
    std::vector<BarChain> chains = JoinBars(ends, goesOn);
    for (const bool free : {false, true})  // so that wires end at the vertices of faces
      for (BarChain& chain : chains) {
        const Bar& bar = find(chain.points[0], chain.points[1]);
        if (_besides[bar.beside].empty() != free) continue;
        if (chain.isRing) chain.points.push_back(chain.points.front());
        QORPolyEdge* const edge =
            free ? MakeWire(chain.points) : MakeEdge(chain.points, _besides[bar.beside]);
        if (!edge) return E_FAIL;
        if (_origins) _origins->Insert(edge, bar.support);
      }
    return S_OK;
  }

  QORPolyEdge* MakeEdge(const std::vector<int>& chain, const Beside& beside) {
    for (const int end : {chain.front(), chain.back()})
      if (!_vertices[end]) _vertices[end] = _body.MakeVertex();
    QORPolyEdge* edge = nullptr;
    for (const auto& [face, isOnBothSides] : beside) {
      const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
          QORPolySurfaceVertexLine::New(_surfaces[face].get()));
      for (const int place : chain) line->AppendSurfaceVertex(*_surfaceVertices.Find({place, face}));
      QORPolyFace* const cell = _body.GetFace(face + 1);
      const int side = isOnBothSides ? 3 : 0;
      if (!edge)
        edge = _body.MakeFaceEdge(cell, _vertices[chain.front()], _vertices[chain.back()], line.get(), side);
      else if (FAILED(_body.FaceAddEdge(cell, edge, line.get(), side)))
        return nullptr;
    }
    return edge;
  }

  QORPolyEdge* MakeWire(const std::vector<int>& chain) {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const int place : chain) line->AppendVertex(_mesh.positions[_order[place]]);
    const auto endAt = [&](int place, int vertex) {
      if (!_vertices[place])
        _vertices[place] = _body.MakeVertex(
            zul::SharedPtr<QORPolyCurvePoint>::Attach(QORPolyCurvePoint::New(line.get(), vertex)).get());
      return _vertices[place];
    };
    QORPolyVertex* const start = endAt(chain.front(), line->GetFirstVertex());
    return _body.MakeEdge(line.get(), start, endAt(chain.back(), line->GetLastVertex()));
  }

  const QORPolyDecoMeshBars& _mesh;
  QORPolyBody& _body;
  QORMapOfPtrToInt* _origins;

  std::vector<int> _numbers;  ///< of the faces, as the mesh has them
  std::vector<int> _faceOf;   ///< by triangle; -1: none
  std::vector<zul::SharedPtr<QORPolyMeshImpl>> _surfaces;

  std::vector<std::vector<Bar>> _layers;  ///< in each one, no two bars have the same ends
  std::map<Beside, int> _besideNumbers;
  std::vector<Beside> _besides;
  std::vector<int> _order;                               ///< the points of all bars
  std::vector<int> _placeOf;                             ///< where a point stands there, or -1
  Poly::Map<std::pair<int, int>, int> _surfaceVertices;  ///< by place and face
  std::vector<QORPolyVertex*> _vertices;                 ///< by place
};

}  // namespace

HRESULT QORPolyBodyFromDecoMeshBarsBuilder::Convert(const QORPolyDecoMeshBars& mesh, bool withEdges,
                                                    zul::SharedPtr<QORPolyBody>& body,
                                                    QORMapOfPtrToInt* origins) {
  body = QORPolyBody::NewNative();
  const HRESULT result = Conversion(mesh, *body, origins).Run(withEdges);
  if (FAILED(result)) body.Reset();
  return result;
}
