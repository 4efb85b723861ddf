// The stages of an offset by blocks are a few lines each. `BlockSupplier` makes the blocks, and rounds them.
//
// What is hard here is to choose a way where the blocks cross so often that cutting them all would take too
// long. The *density*, the number of crossings on a triangle, tells. Up to a first limit everything is cut.
// Beyond it, crossings that are covered by a block or the solid stay uncut. Where even the search for them
// would take minutes, triangles outside the space where the border may run are left out before.
//
// On regular bodies hundreds of triangles may meet in one point but for rounding. Then nothing is cut, and
// the caller tries again with a *shake*, which moves all offset vertices a little aside. Mostly a
// few triangles tell so before the search for all crossings.

#include "FPOffsetBlockOffset.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "FPOffsetDebug.h"
#include "FPOffsetExtractor.h"
#include "FPOffsetFlatTriangles.h"
#include "FPOffsetTopoOptimizer.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayCreation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyStreamPolyBody.h"

namespace Poly::FPOffset {

// How many crossings lie on a triangle, as seen from a crossing.
/// Up to there all crossings are cut at once. Beyond, it takes far less time to find those that are covered.
constexpr double WorthJudging = 10;
/// Beyond that, cutting them would take too long: 14 s for a regular ring whose hole closes. With a shake it
/// takes less than one.
constexpr double Dense = 50;

/// Hands labels and sources on to the pieces of triangles and to new vertices.
class BlockOffset::ConformityObserver final : public QORPolyOverlayExactConformity::Observer {
 public:
  explicit ConformityObserver(BlockOffset& offset)
      : _face(offset.GetOffsetFace()), _blocks(offset._blocks), _ids(offset._cells, offset._operand) {}

  void ReactToNbIds(int count) override { _ids.Reserve(count); }
  void ReactToBeginId(int id) override { _id = id; }
  void ReactToEndId() override { _id = 0; }
  void ReactToIdxFromVertex(const QORPolyOverlayCell&, int vertex) override {
    _ids.AddSources(_id, _blocks.vertexFiliation.GetSources(vertex));
  }
  void ReactToIdxFromTriangle(const QORPolyOverlayCell&, int triangle) override {
    _ids.AddSources(_id, _blocks.triangleFiliation.GetSources(triangle));
  }
  void ReactToIdxFromBar(const QORPolyOverlayCell&, int a, int b) override {
    _cells.clear();
    ThrowIfFailed(_face.mesh->GetTriangleNeighborsOfBar(a, b, _triangles));
    for (const int triangle : _triangles)
      _blocks.triangleFiliation.ForEachSource(triangle,
                                              [this](QORPolyCell* cell) { _cells.push_back(cell); });
    _blocks.vertexFiliation.ForEachSource(a, [&](QORPolyCell* ofA) {
      _blocks.vertexFiliation.ForEachSource(b, [&](QORPolyCell* ofB) {
        if (QORPolyCell* const support = FPOffsetFiliation::GetCommonSupport(ofA, ofB)) AddSupport(support);
      });
    });
    for (const QORPolyCell* const cell : _cells) _ids.AddSource(_id, cell);
  }
  void ReactToSingleImage(int id, const QORPolyOverlayCell&, int vertex) override {
    _blocks.vertexFiliation.AddSources(vertex, _ids.GetSources(id));
  }

  void ReactToNewTriangle(const QORPolyOverlayCell&, int triangle, int replaced, int orientation) override {
    _blocks.labels.SetLabel(triangle, _blocks.labels.Get(replaced) * orientation);
    _blocks.triangleFiliation.Merge(triangle, replaced);
  }
  void ReactToReusedTriangle(const QORPolyOverlayCell&, int triangle, int replaced,
                             int orientation) override {
    _blocks.labels.SetLabel(triangle,
                            _blocks.labels.Get(triangle) + _blocks.labels.Get(replaced) * orientation);
    _blocks.triangleFiliation.Merge(triangle, replaced);
  }

 private:
  /// A vertex that carries the bar stands for its faces; an edge only when the bar lies between all of them.
  void AddSupport(QORPolyCell* support) {
    const auto isListed = [this](const QORPolyCell* cell) {
      return std::count(_cells.begin(), _cells.end(), cell) > 0;
    };
    if (const QORPolyEdge* const edge = support->CastToEdge(); edge && !isListed(edge))
      for (const QORPolyEdge::Use& use : edge->GetUses())
        if (!isListed(use.face)) return;
    std::erase_if(_cells,
                  [support](const QORPolyCell* cell) { return FPOffsetFiliation::IsOnFace(support, cell); });
    _cells.push_back(support);
  }

  const QORPolyOverlayFace& _face;
  BlockMesh& _blocks;
  FPOffsetFiliation _ids;  ///< of the vertices of the arrangement
  int _id = 0;
  std::vector<QORPolyCell*> _cells;  ///< the sources of one bar
  QORRawCollint _triangles;
};

BlockOffset::BlockOffset(const Operand& operand, const Options& options, double shake, double manyCrossings)
    : _operand(operand),
      _options(options),
      _shake(shake),
      _manyCrossings(manyCrossings),
      _shrinksSolid(GetSide(options) < 0 && operand.HasSolid()),
      _cells(operand.body),
      _blocks(operand, _cells) {}

void BlockOffset::AddBlocks() {
  // Nothing would be left, and the blocks would all cross each other to show it.
  if (_shrinksSolid && _operand.IsShallowerThan(_options.GetOffsetValue())) return;
  const int side = GetSide(_options);
  for (int triangle = 1; triangle <= _operand.mesh->GetNbTriangles(); ++triangle)
    _blocks.labels.SetLabel(triangle, {side * _operand.GetSolidJump(triangle), -side});
  BlockSupplier(_operand, _options, _shake, _blocks).Run();
  FPOffsetMergeCoincidentTriangles(_blocks, GetThreadMode());
  RemoveCoveredTriangles();
  if (_isTooDense) return;
  if (std::any_of(_blocks.triangles.begin(), _blocks.triangles.end(),
                  [](const Corners& c) { return c[0] != 0; }))
    BuildOverlay();
}

void BlockOffset::BuildOverlay() {
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>();
  options->SetSoftwareConfiguration(_options.GetConfig().get());
  options->SetGMTolerance(&_options.GetGMTol());
  options->SetAcceptNonManifoldElement(true);
  options->SetDisableMultithreading(!_options.IsMTOn());
  const auto body = _blocks.MakeBody();
  const QORPolyBodyOperandInfo operand{body.get(), nullptr, 0};
  const QORMathTransformation* frame = nullptr;
  ThrowIfFailed(PolyOverlay::ComputeOverlayRange(
      options, {&operand, 1}, std::make_shared<QORPolyExactArithmetic>(QORPolyExactArithmetic::Floating),
      _overlay, frame, nullptr));
}

QORPolyOverlayFace& BlockOffset::GetOffsetFace() const { return *_overlay->GetOperand(0)->faces.front(); }

/// Spares the search for all crossings, where that would take minutes.
void BlockOffset::RemoveCoveredTriangles() {
  constexpr double Most = 2.5e7;  // at some 150 bytes each, which makes 4 GB
  // Of the distance. With no limit, a hollowed part that grows by a tenth of its size takes three times as
  // long.
  constexpr double SmallestCube = 1.0 / 256;
  CrossingEstimate estimate = EstimateCrossings(_blocks, GetThreadMode());
  _isTooDense = _shake == 0 && estimate.touchingDensity >= Dense;
  if (_isTooDense) return;
  if (estimate.count >= _manyCrossings && estimate.density >= Dense) {
    _probe = std::make_unique<WindingProbe>(_blocks, GetOutside(), GetThreadMode());
    _openSpace = std::make_unique<OpenSpace>(_blocks, GetOutside(), SmallestCube * _options.GetOffsetValue(),
                                             GetThreadMode());
    for (int t = 1; t < std::ssize(_blocks.triangles); ++t)
      if (!_openSpace->Holds(t)) _blocks.triangles[t] = {};
    estimate = EstimateCrossings(_blocks, GetThreadMode());
  }
  if (estimate.count > Most) ThrowExceptionHR(E_OUTOFMEMORY);
}

void BlockOffset::RemoveCoveredContacts(CoveredContacts::Contacts& contacts) {
  // Needles between many blocks may be judged wrongly, so the second attempt cuts them all if it can.
  if (!_openSpace && CoveredContacts::GetDensity(contacts) < (_shake > 0 ? Dense : WorthJudging)) return;

  // On a regular body hundreds of triangles may meet in one point but for rounding, where each cuts all
  // others. Most of them only touch there, and what touches is never covered, so that it tells beforehand.
  const auto isTooDense = [this](const CoveredContacts::Contacts& left) {
    return _shake == 0 && CoveredContacts::GetDensity(left) >= Dense;
  };
  CoveredContacts::Contacts touching;
  std::ranges::remove_copy_if(contacts, std::back_inserter(touching), CoveredContacts::IsCrossing);
  _isTooDense = isTooDense(touching);
  if (_isTooDense) return contacts.clear();

  if (!_openSpace) _probe = std::make_unique<WindingProbe>(_blocks, GetOutside(), GetThreadMode());
  const std::vector<char> isCovered =
      CoveredContacts(_blocks, *_probe, _openSpace.get(), contacts, GetThreadMode()).Find();
  std::size_t nbLeft = 0;
  for (std::size_t i = 0; i < contacts.size(); ++i)
    if (!isCovered[i]) contacts[nbLeft++] = contacts[i];
  contacts.resize(nbLeft);
  _isTooDense = isTooDense(contacts);
  if (_isTooDense) contacts.clear();
}

void BlockOffset::MakeConformal() {
  if (!_overlay) return;
  QORPolyOverlayExactConformity conformity(*_overlay);
  conformity.AddObserver(std::make_shared<ConformityObserver>(*this));
  conformity.SetContactFilter(
      [this](CoveredContacts::Contacts& contacts) { RemoveCoveredContacts(contacts); });
  ThrowIfFailed(conformity.Run());
}

void BlockOffset::Dump(const char* prefix) const {
  if (IsStreamOn())
    QORPolyStreamPolyBody(GetDumpPath(prefix) + "_0.poly", *_overlay->GetOperand(0)->editable);
}

void BlockOffset::MoveBack() {
  constexpr double Rounding = 2 * std::numeric_limits<double>::epsilon();  // of the new coordinates
  QORPolyMeshImpl& mesh = *GetOffsetFace().mesh;
  double noise = _blocks.GetNoise();
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathPoint position;
    ThrowIfFailed(mesh.GetVertexPosition(vertex, position));
    const QORMathPoint moved = position + _operand.shift;
    ThrowIfFailed(mesh.SetVertexPosition(vertex, moved));
    for (const int axis : {0, 1, 2}) noise = std::max(noise, Rounding * std::abs(moved[axis]));
  }
  RemoveFlatTriangles(
      mesh, [noise](int) { return noise; },
      [this](int part, int triangle) {
        _blocks.labels.SetLabel(part, _blocks.labels.Get(triangle));
        _blocks.triangleFiliation.Merge(part, triangle);
      });
}

zul::SharedPtr<QORPolyBody> BlockOffset::Extract() {
  if (_isTooDense) return nullptr;
  if (!_overlay) return QORPolyBody::New(true);
  Dump("BeforeExtractor_");
  Extractor extractor(*_overlay, GetOffsetFace(), _blocks.labels, GetOutside(), _probe.get());
  if (!extractor.Run()) return nullptr;
  MoveBack();
  Dump("BeforeTopoOptim_");
  TopoOptimizer optimizer(*GetOffsetFace().mesh, _blocks.labels, _blocks.triangleFiliation);
  optimizer.Run(_overlay->GetThreadMode());
  return optimizer.BuildResultBody(_shrinksSolid ? -1 : 1);
}

}  // namespace Poly::FPOffset
