// Lays the nearly flat regions of a body into planes that it finds itself, for viewing from afar: `Run` shows
// the stages. It has nothing to do with the decimation in `PolyBodyDecimate/src`, which decides there where
// vertices may move.

#include "QORPolyBodyPlaneSimplifier.h"

#include <algorithm>
#include <ostream>

#include "GriddedMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyFitPlaneToPointsOper.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyInterferenceList.h"
#include "QORZULOutput.h"
#include "TransformNormals.h"

using Simplifier = QORPolyBodyPlaneSimplifier;

namespace {

// Gives the interference operator the same accuracy whatever value it passes in.
class FixedAccuracy final : public QORPolyInterfClashContactOper::AccuracyChooser {
 public:
  explicit FixedAccuracy(double accuracy) : _accuracy(accuracy) {}
  double ChooseAccuracy(double) override { return _accuracy; }

 private:
  double _accuracy;
};

}  // namespace

HRESULT Simplifier::Run(const QORPolyBody& body, const QORMathTransformation& transformation,
                        QORPolyBody*& result) const {
  // The result stays null on failure. On success the caller takes over the reference that `Detach`
  // releases.
  result = nullptr;
  Clusters clusters;
  if (const HRESULT code = Run(body, transformation, clusters); FAILED(code)) return code;
  zul::SharedPtr<QORPolyBody> simple = QORPolyBody::NewNative(false);
  for (const auto& [identifier, cluster] : clusters)
    if (cluster.surface) simple->MakeFace(cluster.surface.get());
  result = simple.Detach();
  return S_OK;
}

HRESULT Simplifier::Run(const QORPolyBody& body, const QORMathTransformation& transformation,
                        Clusters& result) const {
  std::ostream& out = QORZULOutput::GetOut();
  QORMathBox box;
  QORPolyGetBoundingBox(body, &transformation, box);
  // The grid divides by these extents, so they have to be finite. The square also overflows for a
  // diagonal above about 1e154, which is refused in the same way.
  if (!std::isfinite(box.GetDiagonal().SquareNorm())) return E_INVALIDARG;
  GriddedMesh mesh(box, _gridSize);
  Clusters clusters;

  out << "Gridding Mesh... " << std::flush;
  if (const HRESULT code = GridMesh(body, transformation, mesh); FAILED(code)) return code;
  out << "OK\n"
      << "Detecting clusters... " << std::flush;
  DetectPlaneClusters(mesh, clusters);
  out << clusters.size() << " OK\n";
  // Filtering comes before merging, so a small cluster is removed even if it touches a large one
  // that would have absorbed it.
  if (_minArea > 0 || _minTriangles >= 1) {
    out << "Filtering clusters... " << std::flush;
    FilterClusters(clusters);
    out << "OK\n";
  }
  out << "Optimizing clusters... " << std::flush;
  // Has to precede merging, which compares the fitted normals. Planes are not fitted again after
  // it.
  OptimizeClusters(mesh, clusters);
  out << "OK\n";
  if (_merge) {
    out << "Merging clusters... " << std::flush;
    if (const HRESULT code = MergeClusters(mesh, clusters); FAILED(code)) return code;
    out << clusters.size() << " OK\n";
  }
  out << "Simplifying clusters... " << std::flush;
  if (const HRESULT code = ProjectAndSimplify(mesh, clusters); FAILED(code)) return code;
  out << "OK\n";
  // Handed over only now, so that a failure in an earlier stage leaves the caller's clusters as
  // they were.
  result = std::move(clusters);
  return S_OK;
}

HRESULT Simplifier::GridMesh(const QORPolyBody& body, const QORMathTransformation& transformation,
                             GriddedMesh& mesh) const {
  const TransformNormals moveNormal(transformation);
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const source = face->GetMesh();
    if (!source) continue;
    const auto normals = source->GetVertexNormalLayer();
    const auto textures = _textures ? source->GetVertexTextureCoordLayer() : nullptr;
    for (const int number : QORIPolyMeshTriangleIterator(*source)) {
      int vertices[3];
      source->GetTriangle(number, vertices);
      // A reflection turns the winding round, and exchanging two corners restores it. This is done
      // before positions, normals and textures are read, so that all three follow the same order.
      if (transformation.IsReflection()) std::swap(vertices[1], vertices[2]);
      GriddedMesh::Corners corners;
      QORMathVector sum;
      for (int i = 0; i < 3; ++i) {
        if (FAILED(source->GetVertexPosition(vertices[i], corners[i]))) return E_FAIL;
        corners[i] = transformation * corners[i];
        if (!corners[i].IsFinite()) return E_INVALIDARG;
        if (QORMathVector normal; normals && SUCCEEDED(normals->Get(vertices[i], normal)))
          sum += moveNormal(normal);
      }
      // Without vertex normals the sum is zero, and `AddTriangle` then uses the normal of the
      // snapped corners.
      GriddedMesh::Triangle* const triangle = mesh.AddTriangle(corners, sum / 3);
      // Null when the triangle collapsed on the grid; it is then left out of the mesh.
      if (!triangle || !textures) continue;
      triangle->textures.emplace();
      for (int i = 0; i < 3; ++i) textures->Get(vertices[i], (*triangle->textures)[i]);
    }
  }
  return S_OK;
}

// Direction does not count: with a limit of 5 degrees, 3 and 178 pass but 90 does not. The
// comparison is strict, so a limit of 0 accepts nothing, not even equal normals.
bool Simplifier::AreParallel(const QORMathVector& a, const QORMathVector& b) const {
  const double degrees = a.GetAngleTo(b) * 180 / QORPI;
  return degrees < _angle || 180 - degrees < _angle;
}

// Grows each cluster over shared sides from a seed, in the order of the triangle numbers.
// Neighbours are compared with the seed and not with the triangle they were reached from, so a
// gentle curve cannot drift: with a limit of 5 degrees and steps of 3, the first neighbour joins
// and the next, at 6, does not.
void Simplifier::DetectPlaneClusters(const GriddedMesh& mesh, Clusters& clusters) const {
  const std::vector<GriddedMesh::Triangle>& triangles = mesh.GetTriangles();
  std::vector<bool> isTaken(triangles.size());
  std::deque<unsigned> queue;
  for (unsigned seed = 0; seed < triangles.size(); ++seed) {
    if (isTaken[seed] || triangles[seed].isDegenerate) continue;
    // Nothing is erased during detection, so the size is a free identifier.
    const auto identifier = static_cast<unsigned>(clusters.size());
    Cluster& cluster = clusters[identifier];
    cluster.identifier = identifier;
    // A provisional plane, which remains in use when the later fit fails.
    cluster.plane = QORMathPlane(mesh.GetCorners(seed)[0], triangles[seed].normal);
    for (queue.push_back(seed); !queue.empty(); queue.pop_front()) {
      const unsigned number = queue.front();
      const GriddedMesh::Triangle& triangle = triangles[number];
      // A triangle may wait in the queue several times, hence the test when it is taken out. The
      // seed is exempt from the angle test, so it gets its cluster even with a limit of 0.
      if (isTaken[number] || triangle.isDegenerate ||
          (number != seed && !AreParallel(triangle.normal, triangles[seed].normal)))
        continue;
      isTaken[number] = true;
      const auto [a, b, c] = mesh.GetCorners(number);
      cluster.triangles.push_back(number);
      // Kept for `OptimizeClusters`, which takes the facing side from this sum.
      cluster.normalSum += triangle.normal;
      ++cluster.normalCount;
      cluster.area += ((b - a) ^ (c - a)).Norm() / 2;
      cluster.box.AddInside(QORMathBox(a, b, c));
      mesh.AppendEdgeNeighbours(number, queue);
    }
  }
}

void Simplifier::FilterClusters(Clusters& clusters) const {
  // Either limit is enough to remove a cluster. The others keep their identifiers, which may have
  // gaps from here on.
  std::erase_if(clusters, [&](const auto& entry) {
    return entry.second.area < _minArea || static_cast<int>(entry.second.triangles.size()) < _minTriangles;
  });
}

/// Fits the plane of least squares to the points of each cluster.
void Simplifier::OptimizeClusters(const GriddedMesh& mesh, Clusters& clusters) {
  for (auto& [identifier, cluster] : clusters) {
    // Each vertex counts once, so a corner where many triangles meet does not pull the plane
    // towards itself.
    const std::vector<QORMathPoint> points = mesh.CollectVertexPositions(cluster.triangles);
    QORMathPlane plane;
    if (FAILED(QORPolyFitPlaneToPointsOper::Fit(points.data(), static_cast<int>(points.size()), plane)))
      continue;
    const QORMathVector& normal = plane.GetNormal();
    // A fit does not tell front from back. With a normal sum of (0,0,5) a fitted (0,0,-1) gives -5
    // and is turned to (0,0,1).
    cluster.plane = QORMathPlane(plane.GetOrigin(), normal * cluster.normalSum < 0 ? -normal : normal);
  }
}

HRESULT Simplifier::MergeClusters(const GriddedMesh& mesh, Clusters& clusters) const {
  if (clusters.size() < 2) return S_OK;
  QORPolyBodyBVHTreeSet scene(1);
  for (auto& [identifier, cluster] : clusters) {
    // A surface for the contact search only as far as merging goes; it shows the cluster before it
    // is laid into its plane.
    cluster.surface = mesh.BuildMesh(cluster.triangles, cluster.plane.GetNormal());
    const auto body = QORPolyBody::New(false);
    body->MakeFace(cluster.surface.get());
    // The cluster's identifier serves as the body's, so that the contacts found below can be
    // traced back to clusters.
    const HRESULT result = scene.AddPolyBody(identifier, *body, nullptr, QORPolyBodyBVHTreeSet::Unspecified);
    if (FAILED(result)) return result;
  }

  // Only which pairs meet is wanted; all else is off at first.
  FixedAccuracy accuracy(_mergeTolerance);
  QORPolyInterfClashContactOper oper;
  oper.SetMemoryConsumptionHint(QORPolyInterferenceOper::HIGH);
  oper.CheckWaterTightness(false);
  oper.DetectInclusion(false);
  oper.CheckInclusionInsideOpenObjects(false);
  oper.SetContactAccuracyChooser(&accuracy);
  oper.SetFirstOperand(&scene);
  if (const HRESULT result = oper.Run(); FAILED(result)) return result;
  const auto contacts = oper.GetResult();
  if (!contacts) return S_OK;
  // The order matters, because each merge enlarges an area and changes the normal that later
  // contacts are compared with.
  contacts->SetLowerIdsFirst();
  contacts->Sort();

  // Follows the links to the cluster that has absorbed this one, directly or through others. Only
  // such roots are linked, and never to themselves, so no circle can arise.
  const auto rootOf = [&](int identifier) {
    while (clusters.at(identifier).mergedInto >= 0) identifier = clusters.at(identifier).mergedInto;
    return &clusters.at(identifier);
  };
  for (QORPolyInterferenceList::Iterator contact(*contacts); !contact.End(); ++contact) {
    Cluster *small = rootOf((*contact)->GetFirstInterferingObjectId()),
            *large = rootOf((*contact)->GetSecondInterferingObjectId());
    // Both sides may already have the same root: after 1-2 and 2-3 have merged, a contact 1-3 has
    // nothing left to do.
    if (small == large || !AreParallel(small->plane.GetNormal(), large->plane.GetNormal())) continue;
    if (small->area > large->area) std::swap(small, large);
    // The larger cluster keeps its own plane, and the triangles of the smaller will be projected
    // into that.
    large->triangles.insert(large->triangles.end(), small->triangles.begin(), small->triangles.end());
    large->area += small->area;
    large->box.AddInside(small->box);
    small->mergedInto = static_cast<int>(large->identifier);
  }
  // Erased only after all contacts, since `rootOf` still walks through the absorbed clusters.
  std::erase_if(clusters, [](const auto& entry) { return entry.second.mergedInto >= 0; });
  return S_OK;
}
