/*
 * Turns groups of placed bodies into hulls by way of a voxel grid. MakeHullBVHSet brings the
 * bodies of a group into the frame of its hull and hands them to MakeHull, which chooses one grid,
 * splits the bodies into clusters, fills voxels for each cluster and then builds the meshes, on a
 * thread pool in both steps. The meshes may then be merged by a second pass through the same grid,
 * and are offset last. DoHull is the short way, with a grid given by the caller and no clusters.
 * Failures travel upwards as null results, and the triangle counts through output arguments.
 */
#include "QORPolyBVHPPHullBuilderCommon.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <future>
#include <memory>
#include <thread>

#include "PolyPlacedBodies.h"
#include "QORGetEnv.h"
#include "QORPolyBodyBVHPPHullBuilderTool.h"
#include "QORPolyBodyOffsetOper.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPPReport.h"
#include "QORPolyStreamPolyBody.h"
#include "QORPolyThreadPool.h"
#include "QORPolyVoxelConvexHull.h"

using Common = QORPolyBVHPPHullBuilderCommon;
using BodyList = Common::BodyList;
using MeshPtr = zul::SharedPtr<QORIPolyMesh>;

// DescribeRun uses this number in its file name and then raises it, so that successive
// descriptions in one process do not overwrite each other.
int Common::NBRun = 0;

namespace {

struct Grid {
  QORMathBox box;
  std::array<int, 3> counts;
};

MeshPtr NewMesh() { return MeshPtr::Attach(QORPolyMeshImpl::New()); }

// Each mesh gets a face of its own, so several hulls can live side by side in one body.
zul::SharedPtr<QORPolyBody> MakeBody(const std::vector<MeshPtr>& meshes) {
  const auto body = QORPolyBody::NewNative();
  for (const MeshPtr& mesh : meshes) body->MakeFace(mesh.get());
  return body;
}

// Leaving the margin aside, a box of 80 by 60 by 0 has a diagonal of 100. Without a voxel size the
// cells become 100 / 20 = 5 wide, which gives 16 and 12 cells, and the flat axis is raised to the
// minimum of 4.
Grid ChooseGrid(QORMathBox box, double voxelSize) {
  constexpr double Margin = 0.001, CellsOnDiagonal = 20, FewestCells = 4, Coarsening = 1.25;
  // The margin is relative to the diagonal, so a flat box also gets some thickness. A box that is
  // a single point stays one and is turned away below.
  box.Inflate(Margin * box.GetDiagonal().Norm());
  const QORMathVector size = box.GetDiagonal();
  // The empty grid returned here has zero cells on each axis.
  if (!(size.Norm() > 0 && std::isfinite(size.Norm()))) return {};
  // Written as a negation so that NaN is replaced as well as zero and negative sizes.
  if (!(voxelSize > 0)) voxelSize = size.Norm() / CellsOnDiagonal;
  // Keeps a tiny voxel size from giving quotients too large for the cast to int in count: no side
  // is longer than the diagonal, so no quotient exceeds MaxNbCells.
  voxelSize = std::max(voxelSize, size.Norm() / QORPolyVoxelConvexHull::MaxNbCells);
  // Captures voxelSize by reference, so the loop below sees smaller counts each time it coarsens.
  // One step of 1.25 cuts the product to about half, as 1 / 1.25³ is 0.512. The product is formed
  // in double because three int counts could overflow.
  const auto count = [&](int axis) {
    return static_cast<int>(std::max(FewestCells, size[axis] / voxelSize));
  };
  while (1.0 * count(0) * count(1) * count(2) > QORPolyVoxelConvexHull::MaxNbCells) voxelSize *= Coarsening;
  return {box, {count(0), count(1), count(2)}};
}

// Counts the triangles that are read while the bodies are added, which is where the number of
// original triangles comes from.
struct TriangleCounter : QORPolyVoxelConvexHullObserver {
  void TriangleRead() override { ++count; }
  unsigned count = 0;
};

/// The bodies in their grid; null after a failure.
struct Preparation {
  std::unique_ptr<QORPolyVoxelConvexHull> voxels;
  unsigned nbInputTriangles = 0;
};

Preparation PrepareHull(const BodyList& bodies, const Grid& grid, int nbThreads, bool mergeSides) {
  TriangleCounter counter;
  auto voxels = std::make_unique<QORPolyVoxelConvexHull>();
  voxels->SetObserver(&counter);
  voxels->SetNbThreads(nbThreads);
  voxels->MergeSides(mergeSides);
  if (FAILED(voxels->DefineGrid(grid.box, grid.counts[0], grid.counts[1], grid.counts[2]))) return {};
  for (const auto& [body, placement] : bodies)
    if (FAILED(voxels->AddPolyBody(*body, &placement))) return {};
  // The counter is a local variable and the voxels outlive it, so they must let go of it before
  // they are returned.
  voxels->SetObserver(nullptr);
  return {std::move(voxels), counter.count};
}

/// Makes a mesh of the voxels, which it uses up; null after a failure.
MeshPtr BuildHull(std::unique_ptr<QORPolyVoxelConvexHull> voxels) {
  const MeshPtr mesh = NewMesh();
  // Null voxels give a null mesh, so the result of a failed PrepareHull can be passed straight in,
  // as DoHull and the merge in MakeHull do.
  return voxels && SUCCEEDED(voxels->Run(*mesh)) ? mesh : nullptr;
}

/// Hands on what its work returns or throws.
template <class Result>
struct HullTask : QORPolyThreadPoolTask {
  template <class Work>
  explicit HullTask(Work&& work) : work(std::forward<Work>(work)), result(this->work.get_future()) {}
  void Run() override { work(); }
  // Must stay declared before result, whose initialiser takes the future from it.
  std::packaged_task<Result()> work;
  std::future<Result> result;
};

// The pool works on the elements of the vector themselves, so the vector must be complete before
// the call and must not grow until WaitAll has returned.
template <class Result>
void RunAll(QORPolyThreadPool& pool, std::vector<HullTask<Result>>& tasks) {
  for (HullTask<Result>& task : tasks) pool.AddTask(task);
  pool.RunInParallel();
  pool.WaitAll();
}

// hardware_concurrency may return 0 when the number is unknown.
int GetNbCores() { return std::max(1u, std::thread::hardware_concurrency()); }
// Without a wish one core is left free: 8 cores give 7 threads, and a single core still gives 1.
int GetNbHullThreads(int wanted) { return wanted > 0 ? wanted : std::max(1, GetNbCores() - 1); }

std::vector<BodyList> Split(const BodyList& bodies, const Common::ClusteringOptions& options) {
  using Tool = QORPolyBodyBVHPPHullBuilderTool;
  // There are never more clusters than bodies. With 8 cores and no wish, 100 bodies make 16
  // clusters and 10 bodies make 10.
  const int count =
      std::min<size_t>(options.nbCluster > 0 ? options.nbCluster : 2 * GetNbCores(), bodies.size());
  if (options.method == 1) return Tool::GroupBodysSimple(bodies, count);
  if (options.method == 2) return Tool::GroupBodysByTriangles(bodies, count);
  if (options.method == 3) return Tool::GroupBodys(bodies, count);
  // Any other method keeps the bodies together, which means one hull and nothing to merge.
  return {bodies};
}

MeshPtr Offset(const MeshPtr& mesh, double distance) {
  QORPolyBodyOffsetOper oper;
  const MeshPtr result = NewMesh();
  oper.SetOffsetValue(distance);
  oper.SetMesh(mesh.get());
  oper.SetWorkingResult(result.get());
  return SUCCEEDED(oper.Run()) ? result : nullptr;
}

}  // namespace

// Takes box and cell counts as they are, without the margin and limits of ChooseGrid. If the
// bodies can be read but the mesh fails, oOriginalTriangles keeps its count while oHullTriangles
// stays 0.
MeshPtr Common::DoHull(const BodyList& bodies, QORMathBox box, int nx, int ny, int nz, int nbThread,
                       unsigned long& oOriginalTriangles, unsigned long& oHullTriangles,
                       QORSoftwareConfiguration&) {
  oOriginalTriangles = oHullTriangles = 0;
  if (bodies.empty()) return {};
  Preparation ready = PrepareHull(bodies, {box, {nx, ny, nz}}, GetNbHullThreads(nbThread), true);
  oOriginalTriangles = ready.nbInputTriangles;
  const MeshPtr mesh = BuildHull(std::move(ready.voxels));
  if (mesh) oHullTriangles = mesh->GetNbTriangles();
  return mesh;
}

zul::SharedPtr<QORPolyBody> Common::MakeHull(const BodyList& bodies, double voxelSize,
                                             unsigned long& oOriginalTriangles, unsigned long& oHullTriangles,
                                             int nbThread, const QORMathBox* userFilterBox, double offset,
                                             ClusteringOptions options) {
  oOriginalTriangles = oHullTriangles = 0;
  if (bodies.empty()) return {};
  QORMathBox box;
  for (const auto& [body, placement] : bodies) QORPolyGetBoundingBox(*body, &placement, box);
  // The clusters share one grid, which is also used again when their hulls are merged. A filter
  // box from the user replaces the box of the bodies.
  const Grid grid = ChooseGrid(userFilterBox ? *userFilterBox : box, voxelSize);

  const std::vector<BodyList> groups = Split(bodies, options);
  nbThread = GetNbHullThreads(nbThread);
  // An offset moves vertices, and along the edges of a large side these do not move as far as the side
  // should.
  const bool mergeSides = offset == 0;
  std::vector<HullTask<Preparation>> preparations;
  // The tasks refer to groups, grid, nbThread and mergeSides, which must therefore stay unchanged
  // until RunAll returns.
  for (const BodyList& group : groups)
    preparations.emplace_back([&] { return PrepareHull(group, grid, nbThread, mergeSides); });
  QORPolyThreadPool pool(std::min<size_t>(GetNbCores(), groups.size()));
  RunAll(pool, preparations);

  std::vector<HullTask<MeshPtr>> constructions;
  for (HullTask<Preparation>& task : preparations) {
    // Rethrows here, on the calling thread, what the task threw. After a failure
    // oOriginalTriangles may already hold part of the sum.
    Preparation ready = task.result.get();
    if (!ready.voxels) return {};
    oOriginalTriangles += ready.nbInputTriangles;
    // The voxels move into the task and from there into BuildHull, so the lambda is mutable and
    // can run only once.
    constructions.emplace_back(
        [voxels = std::move(ready.voxels)]() mutable { return BuildHull(std::move(voxels)); });
  }
  constexpr unsigned NbConstructions = 3;  // at a time, each with threads of its own
  pool.Restart(NbConstructions);
  RunAll(pool, constructions);

  std::vector<MeshPtr> meshes;
  for (HullTask<MeshPtr>& task : constructions) {
    // Results are taken in the order of the clusters, not in the order in which they finish, so
    // the numbers of the dumped files are repeatable.
    const MeshPtr mesh = task.result.get();
    if (!mesh) return {};
    if (QORGetEnv("PPHullDumpPoly")) DumpPoly(*mesh, "SubHull" + std::to_string(meshes.size()) + ".poly");
    meshes.push_back(mesh);
  }
  // The hulls of the clusters become the input of one more hull. If that fails, the list holds a
  // single null mesh, which the loop below turns into a null result.
  if (meshes.size() > 1 && options.mergeHulls)
    meshes = {BuildHull(PrepareHull({{MakeBody(meshes), {}}}, grid, nbThread, mergeSides).voxels)};
  // The offset comes after the merge, so that it is applied just once. Meshes without triangles
  // are left as they are.
  for (MeshPtr& mesh : meshes) {
    if (mesh && offset != 0 && mesh->GetNbTriangles() > 0) mesh = Offset(mesh, offset);
    if (!mesh) return {};
    oHullTriangles += mesh->GetNbTriangles();
  }
  return MakeBody(meshes);
}

// Groups given by the caller are left alone. Otherwise the first id becomes the key of one group
// with all objects: ids 3, 5 and 9 give 3 with {3, 5, 9}.
void Common::AutoGroupHull(const QORBVHTreeSet& treeSet, GroupMap& groups) {
  const std::vector<int> ids = treeSet.GetObjectIds();
  if (groups.empty() && !ids.empty()) groups[ids.front()] = ids;
}

// A key need not be the id of an object; then the first object that is found lends its position.
// Builder::Run places the hull with the same function that fixed its frame here, so both must keep
// giving the same answer.
QORMathTransformation Common::GetHullPosition(const QORBVHTreeSet& treeSet, int key) {
  if (const QORBVHNodeConst* node = treeSet.GetObjectNode(key)) return treeSet.GetPosition(*node);
  for (const int id : treeSet.GetObjectIds())
    if (const QORBVHNodeConst* node = treeSet.GetObjectNode(id)) return treeSet.GetPosition(*node);
  return {};
}

std::map<int, zul::SharedPtr<QORPolyBody>> Common::MakeHullBVHSet(
    const QORPolyBodyBVHTreeSet& treeSet, double voxelSize, unsigned long& oOriginalTriangles,
    unsigned long& oHullTriangles, GroupMap groups, int nbThread, const QORMathBox* userFilterBox,
    double offset, ClusteringOptions options) {
  AutoGroupHull(treeSet, groups);
  oOriginalTriangles = oHullTriangles = 0;
  std::map<int, zul::SharedPtr<QORPolyBody>> hulls;
  for (const auto& [key, ids] : groups) {
    QORMathTransformation toHull;
    // A group whose position cannot be inverted gets no entry in the result.
    if (FAILED(GetHullPosition(treeSet, key).ComputeInverse(toHull))) continue;
    // Placements are made relative to the hull: an object at x = 5 in a group positioned at x = 2
    // contributes its bodies at x = 3. Ids without an object are passed over.
    BodyList bodies;
    for (const int id : ids)
      if (const QORBVHNodeConst* node = treeSet.GetObjectNode(id))
        Poly::Planning::CollectTreeBodies(*treeSet.GetTree(*node), bodies,
                                          toHull * treeSet.GetPosition(*node));
    // The new box encloses the eight moved corners, so it can be larger than the user's: a unit
    // square turned by 45 degrees needs a side of about 1.41.
    QORMathBox filter;
    for (int corner = 0; userFilterBox && !userFilterBox->IsEmpty() && corner < 8; ++corner)
      filter.AddInside(toHull * Poly::Planning::GetCorner(*userFilterBox, corner));
    // Left without values because MakeHull sets both to 0 before it can return.
    unsigned long nbOriginal, nbHull;
    const auto hull = MakeHull(bodies, voxelSize, nbOriginal, nbHull, nbThread,
                               userFilterBox ? &filter : nullptr, offset, options);
    // The missing key is the only sign of the failure, and the other groups are still built.
    if (!hull) continue;
    hulls[key] = hull;
    oOriginalTriangles += nbOriginal;
    oHullTriangles += nbHull;
  }
  return hulls;
}

// The result ends in a slash so that file names can be appended. With /tmp and run it is
// /tmp/run/, and with neither variable set it is ./ instead.
std::string Common::TZQPathName() {
  const char *folder = QORGetEnv("KVB_TZQ_OUT"), *name = QORGetEnv("TZQ_LOG_NAME");
  return std::string(folder ? folder : ".") + "/" + (name ? std::string(name) + "/" : "");
}

void Common::DumpPoly(const QORPolyBody& body, std::string path) {
  QORPolyStreamPolyBody(path, body);
  QORPolyPPReport::Write("[DumpPoly]", path, "\n");
}

void Common::DumpPoly(QORIPolyMesh& mesh, std::string path) { DumpPoly(*MakeBody({&mesh}), std::move(path)); }
