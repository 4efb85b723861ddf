#include "QORPolyBodyCurvatureForDecimation.h"

#include <algorithm>
#include <map>
#include <set>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyMeshQueries.h"

namespace {

/// Adds up the triangles around a point: cotangent formula and mixed areas of Meyer, Desbrun, Schroeder and
/// Barr.
class Curvature {
 public:
  /// The triangle's other corners may come in any order.
  void AddTriangle(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r) {
    const QORMathVector a = q - p, b = r - p, c = r - q;
    const double twiceArea = (a ^ b).Norm();
    if (!(twiceArea > 0)) return;
    const double cotQ = -(c * a) / twiceArea, cotR = (c * b) / twiceArea;
    _vector += b * cotQ + a * cotR;
    if (a * b < 0)
      _area += twiceArea / 4;
    else if (cotQ < 0 || cotR < 0)
      _area += twiceArea / 8;
    else
      _area += (cotQ * b.SquareNorm() + cotR * a.SquareNorm()) / 8;
  }
  double GetMean() const { return _area > 0 ? _vector.Norm() / (4 * _area) : 0.0; }

 private:
  QORMathVector _vector;
  double _area = 0;
};

void Write(QORIPolySurfaceVertexDoublesLayer& layer, int vertex, double weight) { layer.Set(vertex, weight); }
void Write(QORPolyBodyBarGraphSurfaceLayers::DataVector& layer, int vertex, double weight) {
  layer.values[vertex - 1].x = weight;
}

/// Curvatures, and where their weights belong.
template <class Layer>
struct Measured {
  Layer* layer;
  int vertex;
  double curvature;
};

template <class Layer>
void WriteWeights(const std::vector<Measured<Layer>>& measured, double exponent) {
  if (measured.empty()) return;
  std::vector<double> values;
  for (const Measured<Layer>& place : measured) values.push_back(place.curvature);
  const auto getRank = [&](std::size_t rank) {
    std::nth_element(values.begin(), values.begin() + rank, values.end());
    return values[rank];
  };
  const double q1 = getRank(values.size() / 4), q3 = getRank(3 * values.size() / 4),
               low = std::max(q1 - 1.5 * (q3 - q1), getRank(0)),
               high = std::min(q3 + 1.5 * (q3 - q1), getRank(values.size() - 1));
  for (const Measured<Layer>& place : measured) {
    const double value = place.curvature;
    Write(*place.layer, place.vertex,
          value >= high  ? 1.0
          : value <= low ? 0.0
                         : std::pow((value - low) / (high - low), exponent));
  }
}

/// The weights of one node in one frame.
void Measure(const QORPolyBodyBarGraph& graph, int frame, int node, const std::string& name,
             std::vector<Measured<QORPolyBodyBarGraphSurfaceLayers::DataVector>>& measured) {
  using Layers = QORPolyBodyBarGraphSurfaceLayers;
  struct Group {
    Curvature curvature;
    std::set<int> faces;
  };
  std::map<std::array<double, 3>, Group> groups;  // by normal
  QORMathPoint position;
  graph.GetNodePosition(frame, node, position);
  for (QORPolyBarGraphNodeBarIterator bar(graph, node); !bar.End(); ++bar) {
    const int previous = graph.PreviousBarInFan(node, bar.GetBar());
    int face;
    if (!previous || !graph.GetAdjacentFace(node, bar.GetBar(), face)) continue;
    QORMathPoint q, r;
    graph.GetNodePosition(frame, bar.GetMate(), q);
    graph.GetNodePosition(frame, graph.GetMate(previous, node), r);
    Layers& layers = *graph.GetSurfaceLayers(face);
    const int vertex = layers.GetSurfaceVertex(node);
    const Layers::DataVector* const normals = layers.FindLayer(Layers::Normals, {}, frame);
    const QORMathVector normal = normals && vertex ? normals->values[vertex - 1] : QORMathVector();
    Group& group = groups[{normal.x, normal.y, normal.z}];
    group.curvature.AddTriangle(position, q, r);
    group.faces.insert(face);
  }
  for (const auto& [normal, group] : groups)
    for (const int face : group.faces) {
      Layers& layers = *graph.GetSurfaceLayers(face);
      if (const int vertex = layers.GetSurfaceVertex(node))
        measured.push_back(
            {layers.FindLayer(Layers::Doubles, name, frame), vertex, group.curvature.GetMean()});
    }
}

}  // namespace

QORUnicodeString QORPolyBodyCurvatureForDecimation::GetCurvatureLayerId() {
  return "QORPolyBodyCurvatureComputer";
}

HRESULT QORPolyBodyCurvatureForDecimation::Compute(QORPolyBody& body, QORUnicodeString& layer,
                                                   double exponent) {
  QORPolyBody* const bodies[] = {&body};
  return Compute(bodies, layer, exponent);
}

HRESULT QORPolyBodyCurvatureForDecimation::Compute(std::span<QORPolyBody* const> bodies,
                                                   QORUnicodeString& layer, double exponent) {
  layer = GetCurvatureLayerId();
  std::vector<zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer>> layers;
  std::vector<Measured<QORIPolySurfaceVertexDoublesLayer>> measured;
  std::vector<Curvature> curvatures;
  for (const QORPolyBody* const body : bodies) {
    if (!body) continue;
    for (const QORPolyFace* const face : body->GetFaces()) {
      QORIPolyMesh* const mesh = face->GetMesh();
      if (!mesh) continue;
      curvatures.assign(mesh->GetMaxVertexIndex() + 1, {});
      for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
        int corners[3];
        QORMathPoint points[3];
        if (FAILED(mesh->GetTriangle(triangle, corners)) ||
            FAILED(mesh->GetTrianglePoints(triangle, points[0], points[1], points[2])))
          return E_FAIL;
        for (int i = 0; i < 3; ++i)
          curvatures[corners[i]].AddTriangle(points[i], points[(i + 1) % 3], points[(i + 2) % 3]);
      }
      layers.push_back(Poly::AddNewLayer(*mesh, layer.ConvertToChar()));
      for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex)
        if (mesh->IsVertex(vertex))
          measured.push_back({layers.back().get(), vertex, curvatures[vertex].GetMean()});
    }
  }
  WriteWeights(measured, exponent);
  return S_OK;
}

HRESULT QORPolyBodyCurvatureForDecimation::Compute(QORPolyBodyBarGraph& graph, double exponent) {
  using Layers = QORPolyBodyBarGraphSurfaceLayers;
  const std::string name = GetCurvatureLayerId().ToString();
  std::vector<Measured<Layers::DataVector>> measured;
  for (int frame = 0; frame < graph.GetNbFrames(); ++frame) {
    for (int face = 1; face <= graph.GetNbFaces(); ++face)
      if (const HRESULT result =
              graph.GetSurfaceLayers(face)->AddVertexDataCoordLayer(Layers::Doubles, name, frame);
          FAILED(result))
        return result;
    for (int node = 1; node <= graph.GetNbNodes(); ++node) Measure(graph, frame, node, name, measured);
  }
  WriteWeights(measured, exponent);
  return S_OK;
}
