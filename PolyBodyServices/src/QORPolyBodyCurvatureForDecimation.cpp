/*
 * Measures mean curvature at the vertices of meshes or of a bar graph and turns it into weights
 * from 0 to 1 in a layer. Triangles are added up around each vertex first, and the results are
 * gathered in one list together with the place each weight belongs. Weights are written only at
 * the end, because their scale comes from the quartiles of the whole list. Bodies passed together
 * therefore share one scale, and so do all frames of a graph.
 */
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
    // Written as a negation so that NaN is refused along with zero; either would spoil the sums
    // for good.
    if (!(twiceArea > 0)) return;
    // Each cotangent goes with the edge opposite its corner. For p (0,0), q (1,0), r (0,1),
    // twiceArea is 1 and both cotangents are 1, so the vector grows by a + b and the area by (1 +
    // 1) / 8 = 0.25, half the triangle.
    const double cotQ = -(c * a) / twiceArea, cotR = (c * b) / twiceArea;
    _vector += b * cotQ + a * cotR;
    if (a * b < 0)
      _area += twiceArea / 4;
    else if (cotQ < 0 || cotR < 0)
      _area += twiceArea / 8;
    else
      _area += (cotQ * b.SquareNorm() + cotR * a.SquareNorm()) / 8;
  }
  // A point without usable triangles has no area and counts as flat.
  double GetMean() const { return _area > 0 ? _vector.Norm() / (4 * _area) : 0.0; }

 private:
  QORMathVector _vector;
  double _area = 0;
};

void Write(QORIPolySurfaceVertexDoublesLayer& layer, int vertex, double weight) { layer.Set(vertex, weight); }

/// One frame of a layer of a graph.
struct GraphLayer {
  QORPolyBodyBarGraphDataVector* values;
  int frame;
};
void Write(GraphLayer& layer, int vertex, double weight) {
  layer.values->Set(layer.frame, vertex, {weight, 0, 0});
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
  // This reorders values, which then no longer run parallel to measured; the loop that writes
  // reads the curvature from each place instead.
  const auto getRank = [&](std::size_t rank) {
    std::nth_element(values.begin(), values.begin() + rank, values.end());
    return values[rank];
  };
  // The fences keep a few extreme curvatures from squeezing all others towards 0. For 1, 2, 3, 4,
  // 100 the quartiles are 2 and 4, low is max(-1, 1) = 1 and high is min(7, 100) = 7. So 100 gets
  // 1, and 3 gets (2 / 6) to the power of exponent.
  const double q1 = getRank(values.size() / 4), q3 = getRank(3 * values.size() / 4),
               low = std::max(q1 - 1.5 * (q3 - q1), getRank(0)),
               high = std::min(q3 + 1.5 * (q3 - q1), getRank(values.size() - 1));
  for (const Measured<Layer>& place : measured) {
    const double value = place.curvature;
    // If all curvatures are equal, low equals high and the first case gives 1, so the division by
    // zero is not reached.
    Write(*place.layer, place.vertex,
          value >= high  ? 1.0
          : value <= low ? 0.0
                         : std::pow((value - low) / (high - low), exponent));
  }
}

/// The weights of one node in one frame.
void Measure(const QORPolyBodyBarGraph& graph, int node, GraphLayer& layer,
             std::vector<Measured<GraphLayer>>& measured) {
  struct Group {
    Curvature curvature;
    std::set<int> vertices;
  };
  // Surface vertices of the node with exactly the same normal share one curvature, while a crease
  // splits the triangles between groups. Without a normals layer all of them fall into one group.
  std::map<std::array<double, 3>, Group> groups;  // by normal
  const auto* const normals = graph.GetSurfaceLayers().FindLayer(QORPolyBodyBarGraphDataVector::Normals);
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) {
    QORPolyBodyBarGraph::Triangle triangle;
    if (!graph.GetTriangle(node, bar, triangle)) continue;
    const int vertex = graph.GetSurfaceVertex(node, bar);
    const QORMathVector* const given = normals ? normals->Get(layer.frame, vertex) : nullptr;
    const QORMathVector normal = given ? *given : QORMathVector();
    const auto at = [&](int i) { return graph.GetPosition(triangle.nodes[i], layer.frame); };
    Group& group = groups[{normal.x, normal.y, normal.z}];
    // The curvature is measured at the first corner passed, so nodes[0] has to be the node itself.
    group.curvature.AddTriangle(at(0), at(1), at(2));
    group.vertices.insert(vertex);
  }
  for (const auto& [normal, group] : groups)
    for (const int vertex : group.vertices) measured.push_back({&layer, vertex, group.curvature.GetMean()});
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
      // Starting afresh for each face means that a vertex on its border is measured from the
      // triangles of that face alone. Vertices count from 1, so entry 0 stays unused.
      curvatures.assign(mesh->GetMaxVertexIndex() + 1, {});
      for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
        int corners[3];
        QORMathPoint points[3];
        if (FAILED(mesh->GetTriangle(triangle, corners)) ||
            FAILED(mesh->GetTrianglePoints(triangle, points[0], points[1], points[2])))
          return E_FAIL;
        // Each corner takes its turn as the point measured: for i = 1 the order is 1, 2, 0.
        for (int i = 0; i < 3; ++i)
          curvatures[corners[i]].AddTriangle(points[i], points[(i + 1) % 3], points[(i + 2) % 3]);
      }
      // The list of layers owns them until the weights are written; measured holds bare pointers.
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
  QORPolyBodyBarGraphDataVector& values = graph.GetSurfaceLayers().AddVertexDataCoordLayer(
      QORPolyBodyBarGraphDataVector::Doubles, GetCurvatureLayerId().ToString());
  graph.CompleteSurfaceVertices();
  std::vector<GraphLayer> layers;
  // All frames are in place before Measure takes their addresses, since a growing vector would
  // move them.
  for (int frame = 0; frame < graph.GetNbFrames(); ++frame) layers.push_back({&values, frame});
  std::vector<Measured<GraphLayer>> measured;
  for (GraphLayer& layer : layers)
    for (const int node : QORPolyBarGraphNodeIterator(graph)) Measure(graph, node, layer, measured);
  WriteWeights(measured, exponent);
  return S_OK;
}
