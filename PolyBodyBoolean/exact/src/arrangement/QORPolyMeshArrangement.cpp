/*
 * Cuts the triangles of a mesh where they touch each other and stores the resulting pieces by the
 * triangle they come from. The constructor does all the work: it builds the box tree, searches the
 * contacts, cuts the touched triangles in parallel batches and gathers the batches into one array.
 * If hidden triangles are to go, it either finds the outer pieces directly or drops the enclosed
 * triangles before cutting. New points are numbered behind the input points, and `_firstPieces`
 * leads from a triangle to its pieces.
 */
#include "QORPolyMeshArrangement.h"

#include <algorithm>
#include <memory>
#include <numeric>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementEnclosedTriangles.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMergedVertices.h"
#include "PolyMeshArrangementOuterTriangles.h"
#include "PolyMeshArrangementTriangleCutter.h"
#include "PolyStageTimer.h"
#include "QORExpRounding.h"
#include "QORMathDebug.h"

using namespace Poly;
using namespace Poly::MeshArrangement;

/// What is left of a stretch of the triangles that others touch.
struct QORPolyMeshArrangement::Batch {
  std::vector<Piece> pieces;    ///< by ascending origin; a corner ~i stands for `keys[i]`
  std::vector<VertexKey> keys;  ///< of the new points, once for each triangle that has them
};

namespace {

/// Whether a contact cuts the triangle: otherwise it meets only its corners, its edges or all of it.
bool NeedsTriangulation(const ContactGraph& contacts, int triangle) {
  for (int number : contacts.GetContacts(triangle)) {
    const Contact& contact = contacts[number];
    if (contact.IsOverlap() && QORPolyMeshArrangement::IsCoplanarOptimDisabled()) return true;
    // A contact along a whole edge has two points, both of them corners, and so does not cut this
    // triangle, though it may cut the other one.
    for (int i = 0; i < contact.count; ++i)
      if (contact.points[i].GetKind(contact.GetSide(triangle)) != QORPolyIntersectionPoint::Corner)
        return true;
  }
  return false;
}

/// A triangle that nothing cuts is one piece with all that cover it, unless one of those owns it.
void KeepWhole(const MeshAccess& mesh, const ContactGraph& contacts, const Seams& seams, int triangle,
               std::vector<Piece>& pieces) {
  WindingPair multiplicity = mesh.multiplicities[triangle];
  for (int number : contacts.GetContacts(triangle)) {
    if (!contacts[number].IsOverlap()) continue;
    const int other = contacts[number].GetOther(triangle);
    // The owner adds the piece for both, so adding it here as well would count the surface twice.
    if (seams.Owns(other, triangle)) return;
    const MeshAccess::Projection axes = mesh.ChooseProjection(triangle);
    // Both turns are taken in the same projection, so their product is 1 if the triangles face the
    // same way and -1 if not. Equal multiplicities that face opposite ways thus add up to zero.
    multiplicity += mesh.multiplicities[other] * (mesh.GetTurn(triangle, axes) * mesh.GetTurn(other, axes));
  }
  if (multiplicity != WindingPair() || mesh.keepsCancelled)
    pieces.push_back({mesh.corners[triangle], multiplicity, triangle});
}

}  // namespace

// `CreateBVH` reads `_triangles`, `_mode` and `_timing`, so these have to be declared before
// `_tree` in the class.
QORPolyMeshArrangement::QORPolyMeshArrangement(MeshAccess triangles, ThreadMode mode, std::ostream* timing)
    : _triangles(std::move(triangles)), _mode(mode), _timing(timing), _tree(CreateBVH()) {
  if (_triangles.dropsHidden) {
    FillMeshWithoutHidden();
  } else {
    const ContactGraph contacts = ComputeIntersections();
    NoteTouches(contacts);
    FillMesh(contacts, RunTriangulation(contacts));
  }
}

bool QORPolyMeshArrangement::IsCoplanarOptimDisabled() {
  // Read once, at the first call; a later change of the variable has no effect in this process.
  static const bool isDisabled = QORMathDebug::_integerGetEnv("QORPolyMeshDisableCoplanarOptim") != 0;
  return isDisabled;
}

std::unique_ptr<const TriangleTree> QORPolyMeshArrangement::CreateBVH() const {
  const StageTimer timer("QORPolyMeshArrangement::CreateBVH", _timing);
  return std::make_unique<TriangleTree>(_triangles, _mode);
}

ContactGraph QORPolyMeshArrangement::ComputeIntersections() const {
  const StageTimer timer("QORPolyMeshArrangement::ComputeIntersections", _timing);
  return ContactGraph(IntersectionSearch(_triangles, *_tree, _mode).Run(), _triangles.Size());
}

void QORPolyMeshArrangement::NoteTouches(const ContactGraph& contacts) {
  _touches = LargeArray<char>(_triangles.Size(), _mode);
  for (int i = 0; i < contacts.Size(); ++i) {
    const auto& [a, b] = std::pair(contacts[i].first, contacts[i].second);
    // Without origins there is a single mesh. Otherwise two triangles belong together if they
    // share an origin; `Unproven` is masked out, as it marks a state and not a mesh.
    const bool isOwn = _triangles.origins.empty() ||
                       (_triangles.origins[a] & _triangles.origins[b] & ~MeshAccess::Unproven) != 0;
    // The flags are combined, because a triangle may touch its own mesh in one contact and another
    // mesh in the next.
    for (int triangle : {a, b}) _touches[triangle] |= isOwn ? ByOwnMesh : ByOtherMesh;
  }
}

void QORPolyMeshArrangement::FillMeshWithoutHidden() {
  const IntersectionSearch search(_triangles, *_tree, _mode);
  // The choice between the two ways is about cost. `NoteTouches` runs on neither of them.
  if (DoOuterTrianglesPay(_triangles, *_tree, search)) return FillMeshWithOuterTriangles(search);
  const ContactGraph contacts = DropEnclosedTriangles(search);
  FillMesh(contacts, RunTriangulation(contacts));
}

void QORPolyMeshArrangement::FillMeshWithOuterTriangles(const IntersectionSearch& search) {
  const StageTimer timer("QORPolyMeshArrangement::FillMeshWithOuterTriangles", _timing);
  auto [pieces, keys] = FindOuterTriangles(_triangles, *_tree, search, _mode);
  _firstPieces = LargeArray<int>(_triangles.Size() + std::size_t{1}, _mode);
  // Counts become offsets: 2, 0, 1 pieces and the extra last entry give 0, 2, 2, 3, so the pieces
  // of t lie from entry t up to entry t + 1.
  for (const Piece& piece : pieces) ++_firstPieces[piece.origin];
  std::exclusive_scan(_firstPieces.begin(), _firstPieces.end(), _firstPieces.begin(), 0);
  // Copied in the order found, so the pieces have to come by ascending origin for the offsets to
  // fit.
  _pieces.assign(pieces.begin(), pieces.end());
  // Has to come before the keys are moved away.
  _newPositions = RoundPoints(_triangles, keys, _mode);
  _newKeys = std::move(keys);
}

ContactGraph QORPolyMeshArrangement::DropEnclosedTriangles(const IntersectionSearch& search) {
  const StageTimer timer("QORPolyMeshArrangement::DropEnclosedTriangles", _timing);
  // The search covers all triangles, as the enclosed ones are found from these contacts.
  const ContactGraph contacts(search.Run(), _triangles.Size());
  _isDropped = FindEnclosedTriangles(_triangles, *_tree, contacts, _mode);
  std::vector<Contact> left;
  // Contacts with a dropped triangle go, so that it no longer cuts those that stay. It then looks
  // untouched itself, which is why `FillMesh` also asks `_isDropped`. An empty array means that
  // nothing is dropped.
  for (int i = 0; i < contacts.Size(); ++i)
    if (_isDropped.empty() || !(_isDropped[contacts[i].first] || _isDropped[contacts[i].second]))
      left.push_back(contacts[i]);
  return ContactGraph(std::move(left), _triangles.Size());
}

auto QORPolyMeshArrangement::RunTriangulation(const ContactGraph& contacts) const -> std::vector<Batch> {
  const StageTimer timer("QORPolyMeshArrangement::Triangulate", _timing);
  const std::vector<int> touched =
      Select(_triangles.Size(), _mode, [&](int t) { return !contacts.GetContacts(t).empty(); });
  const Seams seams = IsCoplanarOptimDisabled() ? Seams() : Seams(_triangles, contacts, _mode);
  // Where few triangles are touched, each of them may be a lot of work.
  const std::size_t grain = std::clamp<std::size_t>(touched.size() / 2048, 1, 64);
  std::vector<Batch> batches((touched.size() + grain - 1) / grain);
  std::vector<std::unique_ptr<TriangleCutter>> cutters(GetNbThreadsForCPUIntensiveUsage());
  ForEachRange(
      touched.size(), grain,
      [&](std::size_t begin, std::size_t end, unsigned thread) {
        const QORExpRounding nearest;  // the shapes of the pieces hang on rounded positions
        auto& cutter = cutters[thread];
        // Each thread makes its cutter at its first batch and uses it again for the later ones.
        if (!cutter) cutter = std::make_unique<TriangleCutter>(_triangles, contacts, seams);
        Batch batch;
        for (int triangle : std::span(touched).subspan(begin, end - begin))
          if (NeedsTriangulation(contacts, triangle))
            cutter->Cut(triangle, batch.pieces, batch.keys);
          else
            KeepWhole(_triangles, contacts, seams, triangle, batch.pieces);
        // Every batch has its own slot, so no lock is needed, and the order of the triangles does
        // not depend on which thread is done first.
        batches[begin / grain] = std::move(batch);
      },
      _mode);
  return batches;
}

// Replaces the corners ~i, which count within a batch, by point numbers of the whole arrangement.
void QORPolyMeshArrangement::NumberNewPoints(std::vector<Batch>& batches) {
  // Batches with 3 and 2 keys give 0, 3, 5: where the keys of each batch start in the joint list,
  // and the total.
  std::vector<std::size_t> firstKeys{0};
  for (const Batch& batch : batches) firstKeys.push_back(firstKeys.back() + batch.keys.size());
  std::vector<VertexKey> keys;
  ReserveLarge(keys, firstKeys.back(), _mode);
  for (Batch& batch : batches) {
    // Takes the keys over so that their memory is freed batch by batch while the joint list grows.
    const std::vector<VertexKey> own = std::move(batch.keys);
    keys.insert(keys.end(), own.begin(), own.end());
  }

  MergedVertices merged(_triangles, std::move(keys), _mode);
  const int firstNew = static_cast<int>(_triangles.points.size());
  ForEachIndex(batches.size(), 16, _mode, [&](int i) {
    for (Piece& piece : batches[i].pieces)
      for (int& corner : piece.corners)
        if (corner < 0) corner = firstNew + merged.numbers[firstKeys[i] + ~corner];
  });
  _newKeys = std::move(merged.keys);
  _newPositions = std::move(merged.positions);
}

void QORPolyMeshArrangement::FillMesh(const ContactGraph& contacts, std::vector<Batch> batches) {
  const StageTimer timer("QORPolyMeshArrangement::FillMesh", _timing);
  NumberNewPoints(batches);
  const auto forEachBatch = [&](const auto& body) {
    ForEachIndex(batches.size(), 16, _mode, [&](int i) { body(batches[i].pieces); });
  };

  const int count = _triangles.Size();
  // A dropped triangle has no contacts left either, but must not come back as a whole piece.
  const auto isUntouched = [&](int t) {
    return contacts.GetContacts(t).empty() && (_isDropped.empty() || !_isDropped[t]);
  };
  _firstPieces = LargeArray<int>(count + std::size_t{1}, _mode);
  ForEachIndex(count, _mode, [&](int t) { _firstPieces[t] = isUntouched(t); });
  // The counters need no atomics, since the pieces of a triangle are all in one batch. A touched
  // triangle may also end up with no piece.
  forEachBatch([&](const std::vector<Piece>& pieces) {
    for (const Piece& piece : pieces) ++_firstPieces[piece.origin];
  });
  std::exclusive_scan(_firstPieces.begin(), _firstPieces.end(), _firstPieces.begin(), 0);

  // May stay unset, because the two loops below fill exactly the slots that were counted above.
  _pieces = LargeUnsetArray<Piece>(_firstPieces[count], _mode);
  ForEachIndex(count, _mode, [&](int t) {
    if (isUntouched(t)) _pieces[_firstPieces[t]] = {_triangles.corners[t], _triangles.multiplicities[t], t};
  });
  forEachBatch([&](const std::vector<Piece>& pieces) {
    // `to` starts anew whenever the origin changes, which relies on the pieces of one triangle
    // standing next to each other.
    for (std::size_t i = 0, to = 0; i < pieces.size(); ++i) {
      if (i == 0 || pieces[i].origin != pieces[i - 1].origin) to = _firstPieces[pieces[i].origin];
      _pieces[to++] = pieces[i];
    }
  });
}
