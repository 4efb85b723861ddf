/*
 * Flips bars in all faces of a body by running one mesh flipper over the face meshes in turn. The
 * flipper sees a single filter, the adapter, which adds the number of the current face and passes
 * each question on to the filters of the body. The adapter also refuses flips that only the body
 * as a whole can rule out. Hence its face number has to be set before the flipper runs on that
 * mesh.
 */
#include "QORPolyBodyBarFlip.h"

#include <limits>

#include "BarOpsBars.h"
#include "PolyStoppableStep.h"
#include "QORPolyBarFlip.h"
#include "QORProgressCallback.h"

using BodyFlip = QORPolyBodyBarFlip;
using BarOps::Own;

namespace {

/// A filter of meshes that serves in every face.
class StandardFilter final : public BodyFlip::Filter {
 public:
  /// Takes the caller's reference over.
  explicit StandardFilter(QORPolyBarFlip::Filter* filter) : _filter(Own(filter)) {}
  // The face number is dropped: the wrapped filter judges by vertices, points and valences alone.
  bool IsFlipValid(int, const int vertices[], const QORMathPoint points[], const int valences[]) override {
    return _filter->IsFlipValid(vertices, points, valences);
  }

 private:
  zul::SharedPtr<QORPolyBarFlip::Filter> _filter;
};

/// Asks the filters of the body on behalf of the mesh of one face.
class FaceAdapter final : public QORPolyBarFlip::Filter {
 public:
  FaceAdapter(const QORPolyBody& body, const BarOps::FilterList<BodyFlip::Filter>& filters)
      : _body(body), _filters(filters) {}

  // With the infinite default, each triangle of finite value gets its turn. With 0.7, a triangle
  // of value 0.7 or more gets none, though it can still be flipped on behalf of a worse neighbor.
  bool IsAFuturCandidate(const BodyFlip::Triangle_Data& triangle) override {
    return triangle.value < goodValue;
  }
  bool IsTriangleEligible(const BodyFlip::Triangle_Data& triangle) override {
    return _filters.All([&](BodyFlip::Filter& filter) { return filter.IsTriangleEligible(face, triangle); });
  }
  // The filters come first, so the walk through neighboring faces is made just for flips that they
  // accept. The flip is refused if vertices 2 and 3 are already joined elsewhere, since the body
  // would then have two bars between the same points.
  bool IsFlipValid(const int vertices[], const QORMathPoint points[], const int valences[]) override {
    return _filters.All([&](BodyFlip::Filter& filter) {
      return filter.IsFlipValid(face, vertices, points, valences);
    }) && !BarOps::AreJoinedElsewhere(*_body.GetFace(face), vertices[2], vertices[3]);
  }

  int face = 0;  ///< its position in the body
  double goodValue = std::numeric_limits<double>::infinity();

 private:
  const QORPolyBody& _body;
  const BarOps::FilterList<BodyFlip::Filter>& _filters;
};

}  // namespace

BodyFlip::Filter* BodyFlip::Filter::CreateDistanceFilter(double distance) {
  return new StandardFilter(QORPolyBarFlip::Filter::CreateDistanceFilter(distance));
}

BodyFlip::Filter* BodyFlip::Filter::CreateNormalAngleFilter(double angle) {
  return new StandardFilter(QORPolyBarFlip::Filter::CreateNormalAngleFilter(angle));
}

BodyFlip::Filter* BodyFlip::Filter::CreateShapeFactorValenceFilter(double shapeFactor, bool valence) {
  return new StandardFilter(QORPolyBarFlip::Filter::CreateShapeFactorValenceFilter(shapeFactor, valence));
}

class BodyFlip::Impl {
 public:
  zul::SharedPtr<TriangleDataManager> manager;
  zul::SharedPtr<QORProgressCallback> progress;
  BarOps::FilterList<Filter> filters;
  /// No filter allows a flip between two triangles of this value or more. So flips are looked for on behalf
  /// of the others alone: the worse triangle's turn comes first.
  double goodValue = std::numeric_limits<double>::infinity();
};

BodyFlip::QORPolyBodyBarFlip(TriangleDataManager* manager, Filter* filter) : _impl(std::make_unique<Impl>()) {
  SetTriangleDataManager(manager);
  AddFilter(filter);
}

BodyFlip::~QORPolyBodyBarFlip() = default;

void BodyFlip::AddFilter(Filter* filter) { _impl->filters.Add(filter); }
void BodyFlip::RemoveFilter(Filter* filter) { _impl->filters.Remove(filter); }
void BodyFlip::AddDistanceFilter(double distance) {
  // The temporary owner gives up the reference from creation at the end of the statement; from
  // then on the filter lives by the list.
  AddFilter(Own(Filter::CreateDistanceFilter(distance)).get());
}
void BodyFlip::AddNormalAngleFilter(double angle) {
  AddFilter(Own(Filter::CreateNormalAngleFilter(angle)).get());
}
void BodyFlip::SetTriangleDataManager(TriangleDataManager* manager) { _impl->manager = manager; }
void BodyFlip::SetProgressCallback(QORProgressCallback* callback) { _impl->progress = callback; }

void BodyFlip::AddShapeFactorValenceFilter(double shapeFactor, bool valence) {
  AddFilter(Own(Filter::CreateShapeFactorValenceFilter(shapeFactor, valence)).get());
}

HRESULT BodyFlip::Run(QORPolyBody& body) {
  // The adapter refers to the body and to the filter list without copying them, so it must not be
  // used beyond this call.
  const auto adapter = zul::MakeShared<FaceAdapter>(body, _impl->filters);
  QORPolyBarFlip flip(_impl->manager.get());
  flip.AddFilter(adapter.get());
  adapter->goodValue = _impl->goodValue;
  HRESULT result = S_OK;
  // With 4 faces the share is 25, and face 2 reports from 25 to 50. Without faces the division
  // gives infinity, but the loop does not run and the result is S_OK.
  const double share = 100.0 / body.GetNbFaces();
  for (int face = 1; face <= body.GetNbFaces() && SUCCEEDED(result); ++face) {
    adapter->face = face;
    if (QORIPolyMesh* const mesh = body.GetFace(face)->GetMesh()) {
      flip.SetMesh(mesh);
      QORProgressCallback shareOfFace(_impl->progress.get(), (face - 1) * share, face * share);
      result = Poly::RunStoppably(_impl->progress ? &shareOfFace : nullptr,
                                  [&](QORProgressCallback*) { return flip.Run(); });
      // A stop that the caller asked for is no failure: the flips made so far stay, and the
      // remaining faces are left as they are.
      if (result == E_ABORT) return S_OK;
    }
    // Reported for faces without a mesh too, so that progress reaches 100 in any case where the
    // loop runs to its end. A refusal here also returns the result so far, not an abort.
    if (_impl->progress && !_impl->progress->SetProgress(face * share, 100.0)) break;
  }
  return result;
}

// The triangles are rated by shape factor, which is why the limit of the shape filter can also
// serve as the value from which a triangle needs no turn. That shortcut is taken only without
// valences.
HRESULT BodyFlip::ApplyBarFlip(QORPolyBody& body, QORProgressCallback* callback, double normalAngle,
                               double distance, double shapeFactor, bool valence) {
  BodyFlip flip(Own(CreateTriangleShapeFactorManager<0>()).get());
  flip.AddNormalAngleFilter(normalAngle);
  flip.AddDistanceFilter(distance);
  flip.AddShapeFactorValenceFilter(shapeFactor, valence);
  // A flip that valences forbid may be allowed once others were made near it, when a good triangle has its
  // turn.
  if (!valence) flip._impl->goodValue = shapeFactor;
  flip.SetProgressCallback(callback);
  return flip.Run(body);
}
