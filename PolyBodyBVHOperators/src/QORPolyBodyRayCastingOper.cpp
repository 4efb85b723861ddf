/*
 * Casts single rays or lists of rays at the objects of a scene, heeding the filters and observers
 * set beforehand. A single ray gets a descent of its own for the call. A list is split into packs
 * that are shared out among threads, each thread with its own descent, and the hits land at the
 * numbers their rays have in the input. Observers are told of the beginning and the end of a cast,
 * also when it fails. The overloads with a unique pointer wrap the others.
 */
#include "QORPolyBodyRayCastingOper.h"

#include <memory>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyRayCastingObserverList.h"
#include "QORPolyBodyRayCastingRayPacker.h"
#include "QORPolyBodyRayTreeSetDescent.h"
#include "QORPolyInitializeStaticVariablesTS.h"

namespace {
/// Scenes do not number their states.
constexpr int CheckPoint = 0;

// The items of a root are those of its whole tree, so no descent is needed. Ids without a node add
// nothing. The packer decides by this sum whether ordering the rays pays.
std::size_t CountTriangles(const QORBVHTreeSet& scene) {
  std::size_t count = 0;
  for (const int id : scene.GetObjectIds())
    if (const QORBVHNodeConst* const object = scene.GetObjectNode(id)) {
      const QORBVHTree& tree = *scene.GetTree(*object);
      count += tree.GetItems(*tree.GetRoot()).size();
    }
  return count;
}
}  // namespace

QORPolyBodyRayCastingOper::QORPolyBodyRayCastingOper(QORBVHTreeSet& scene, int nbThreads,
                                                     const QORTolerance& tolerance)
    : _scene(&scene), _nbThreads(nbThreads), _tolerance(tolerance) {
  QORPolyInitializeStaticVariablesTS().InitializeStaticVariables();
}
QORPolyBodyRayCastingOper::~QORPolyBodyRayCastingOper() = default;

HRESULT QORPolyBodyRayCastingOper::SetFilter(QORIPolyBodyBVHInputFilter* filter) {
  _objectFilter = filter;
  return S_OK;
}
// With a face filter set, the descent leaves the quick ray tree aside and goes through the box
// tree, where it can ask about faces.
HRESULT QORPolyBodyRayCastingOper::SetFilter(QORIPolyBodyBVHInputFaceFilter* filter) {
  _faceFilter = filter;
  return S_OK;
}

// A null observer is accepted and changes nothing. Others learn the thread count and the scene
// before they join the list.
HRESULT QORPolyBodyRayCastingOper::AddObserver(QORPolyBodyRayCastingObserver* observer) {
  if (!observer) return S_OK;
  observer->SetNbThreads(_nbThreads);
  observer->SetTreeSet(_scene);
  if (!_observers) _observers = zul::MakeShared<QORPolyBodyRayCastingObserverList>();
  _observers->Add(observer);
  return S_OK;
}

HRESULT QORPolyBodyRayCastingOper::CastRay(const QORMathPoint& origin, const QORMathVector& direction,
                                           QORPolyBodyRayCastingIntersection& result, double radius,
                                           int rayId) const {
  result = {};
  if (_observers) _observers->BeginCastRay(CheckPoint, origin, direction, radius, rayId);
  const HRESULT code =
      QORPolyBodyRayTreeSetDescent(*this, _scene->BorrowTree()).Run(origin, direction, radius, rayId, result);
  // A failed ray leaves the result empty, so observers get null for it just as for a miss. Only
  // the code tells the two apart.
  if (_observers) _observers->EndCastRay(CheckPoint, code, result.IsEmpty() ? nullptr : &result);
  return code;
}

HRESULT QORPolyBodyRayCastingOper::CastRay(const QORMathPoint& origin, const QORMathVector& direction,
                                           std::unique_ptr<QORPolyBodyRayCastingIntersection>& result,
                                           double radius, int rayId) const {
  result = std::make_unique<QORPolyBodyRayCastingIntersection>();
  const HRESULT code = CastRay(origin, direction, *result, radius, rayId);
  if (result->IsEmpty()) result = nullptr;
  return code;
}

HRESULT QORPolyBodyRayCastingOper::CastMultipleRays(const QORMathSetOfPoints& origins,
                                                    const QORMathSetOfVectors& directions,
                                                    QORPolyBodyRayCastingIntersections& results,
                                                    double radius, int largestPackSize) const {
  results = {};
  // Holds until the method returns. A count of 0 or less is taken as 1.
  const Poly::ThreadLimit limit(std::max(_nbThreads, 1));
  if (_observers) _observers->BeginCastMultipleRays(CheckPoint, origins, directions, radius, -1);

  // With 10 origins and 8 directions, 8 rays are cast and the last two origins are left out.
  const std::size_t nbRays = std::min(origins.size(), directions.size());
  HRESULT code = nbRays > 0 ? S_OK : E_INVALIDARG;
  const Poly::ThreadMode mode = _nbThreads >= 2 ? Poly::AllThreads : Poly::CallingThread;
  std::vector<QORPolyBodyRayCastingIntersection> hits;
  Poly::ReserveLarge(hits, nbRays, mode);
  hits.resize(nbRays);

  const QORBVHTree* const objects = _scene->BorrowTree();
  const QORPolyBodyRayCastingRayPacker packer(origins, directions,
                                              objects ? objects->GetRoot()->GetBox() : QORPolyBoxf(),
                                              CountTriangles(*_scene), largestPackSize, mode);
  // With a code for each pack, the threads write to different places and need no lock.
  std::vector<HRESULT> codes(packer.GetNbPacks(), S_OK);
  std::atomic<bool> stop = false;
  const std::size_t nbThreads = mode == Poly::CallingThread ? 1 : Poly::GetNbThreadsForCPUIntensiveUsage();
  std::vector<std::unique_ptr<QORPolyBodyRayTreeSetDescent>> descents(nbThreads);
  const auto cast = [&](std::size_t pack, std::size_t, unsigned thread) {
    auto& descent = descents[thread];
    // Made by the thread that first needs it. With 1000 rays on 8 threads it is told to expect
    // 126.
    if (!descent)
      descent = std::make_unique<QORPolyBodyRayTreeSetDescent>(*this, objects, &stop, nbRays / nbThreads + 1);
    codes[pack] = descent->RunPack(packer.GetPack(pack), origins, directions, radius, hits);
  };
  Poly::ForEachRange(packer.GetNbPacks(), 1, cast, mode);
  for (const HRESULT packCode : codes) code = FirstFailure(code, packCode);

  if (SUCCEEDED(code)) results = QORPolyBodyRayCastingIntersections(std::move(hits));
  if (_observers) _observers->EndCastMultipleRays(CheckPoint, code, SUCCEEDED(code) ? &results : nullptr);
  return code;
}

HRESULT QORPolyBodyRayCastingOper::CastMultipleRays(
    const QORMathSetOfPoints& origins, const QORMathSetOfVectors& directions,
    std::unique_ptr<QORPolyBodyRayCastingIntersections>& results, double radius, int largestPackSize) const {
  results = std::make_unique<QORPolyBodyRayCastingIntersections>();
  const HRESULT code = CastMultipleRays(origins, directions, *results, radius, largestPackSize);
  // Null stands for a failure here, not for a miss: rays that all miss still give a list.
  if (FAILED(code)) results = nullptr;
  return code;
}
