/*
 * Finds the pairs of cells in which two placed bodies meet and adds one entry for each pair to the
 * results. What the leaves of the two trees hold decides the path: faces against faces, with or
 * without curves, or edges against faces. Each path narrows the work down by boxes and lets
 * threads do the exact tests. Only the calling thread then adds to the results, in the order of
 * the cells' tags, so that this order does not hang on timing.
 */
#include "PolyCellClashes.h"

#include <algorithm>

#include "PolyDescendDepthFirst.h"
#include "PolyEdgeCrossing.h"
#include "PolyFaceClashes.h"
#include "PolyForEachRange.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyCurveFromBarsIterator.h"

using namespace Poly::Clashes;

namespace {

// Only for nodes that carry the attribute and have an owner cell: neither is checked here.
unsigned GetTag(const QORBVHNodeConst* node) {
  return QORPolyBVHAttribute::Get(*node)->GetOwnerCell()->GetTag();
}

/// The leaves whose boxes meet that of the other node, in the order of their cells.
std::vector<const QORBVHNodeConst*> FindLeaves(const QORBVHNodeConst& root, const QORBVHNodeConst& other,
                                               const Poly::BoxOverlap& overlap) {
  std::vector<const QORBVHNodeConst*> leaves, left{&root};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    // A node that fails takes everything below it out of the search. The other side is one fixed
    // box, so only this tree is descended.
    if (!overlap(node, other)) continue;
    if (node.IsLeaf()) leaves.push_back(&node);
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
  }
  // The stack yields the leaves in an order that depends on the shape of the tree; sorting by tag
  // makes it that of the cells.
  std::ranges::sort(leaves, {}, GetTag);
  return leaves;
}

}  // namespace

PolyCellClashes::PolyCellClashes(Oper::ClashMode mode, Oper::ClashEntities entities, bool bothDirections,
                                 bool excludeExtremities, Poly::ThreadMode threads)
    : _mode(mode), _excludeExtremities(excludeExtremities), _threads(threads) {
  using enum Oper::ClashEntities;
  _faceFace = entities == FaceFace || entities == FaceFaceAndEdgeFace || entities == FaceFaceAndFaceEdge ||
              entities == AllEntities;
  _edgeFace = entities == EdgeFace || entities == FaceFaceAndEdgeFace || entities == AllEntities;
  _faceEdge = entities == FaceEdge || entities == FaceFaceAndFaceEdge || entities == AllEntities;
  // Either direction switches on both: FaceFaceAndEdgeFace then tests faces against edges as well,
  // while FaceFace alone still tests no edges.
  if (bothDirections) _edgeFace = _faceEdge = _edgeFace || _faceEdge;
}

HRESULT PolyCellClashes::ClashPolyBodies(const PolyPlacedBody& first, const PolyPlacedBody& second,
                                         Results& results) const {
  // Trees over other things are an error, but a combination that was not asked for, or that has no
  // test, such as edges against edges, succeeds and adds nothing.
  const int a = first.GetCellDimension(), b = second.GetCellDimension();
  if (a < 0 || b < 0) return E_INVALIDARG;
  if (a == 2 && b == 2 && _faceFace)
    return _mode == Oper::FirstClash ? DescentToPolyCells(first, second, results)
                                     : AddFaces(first, second, results);
  if (a == 1 && b == 2 && _edgeFace) return AddEdges(first, second, true, results);
  // AddEdges takes the edges first, so the bodies are swapped here, and the flag puts the cells
  // back in the caller's order.
  if (a == 2 && b == 1 && _faceEdge) return AddEdges(second, first, false, results);
  return S_OK;
}

// Collects the pairs of faces whose boxes overlap, tests each pair up to its first clash, and adds
// those that do clash.
HRESULT PolyCellClashes::DescentToPolyCells(const PolyPlacedBody& first, const PolyPlacedBody& second,
                                            Results& results) const {
  const std::optional<Poly::BoxOverlap> overlap = first.GetOverlap(second);
  if (!overlap) return E_INVALIDARG;
  struct Faces {
    const QORBVHNodeConst *first, *second;
    HRESULT code = S_OK;
    bool clash = false;
  };
  std::vector<Faces> near;
  // Nodes of whole faces are not split any further, so that a face with many leaves is tested as
  // one. The visitor answers true throughout, since all pairs are wanted.
  PolyDescendDepthFirst(first.root, second.root, Oper::IsPolyFace, *overlap,
                        [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
                          near.push_back({&a, &b});
                          return true;
                        });

  const auto test = [&](std::size_t begin, std::size_t end, unsigned) {
    // Each range writes only to its own elements, and the list does not grow meanwhile, so no lock
    // is needed.
    for (Faces& faces : std::span(near).subspan(begin, end - begin)) {
      std::vector<PolyFaceClashes> parts;
      // The node of the face takes the place of the root, under the placement of its whole body.
      faces.code = PolyFaceClashes::Find({*faces.first, first.placement}, {*faces.second, second.placement},
                                         PolyFaceClashes::AnyClash, _threads, parts);
      faces.clash =
          std::ranges::any_of(parts, [](const PolyFaceClashes& part) { return !part.couples.empty(); });
    }
  };
  Poly::ForEachRange(near.size(), 16, test, _threads);

  // Has to come before the pairs without a clash are erased, as a failed pair may be among them
  // and its error would be lost.
  for (const Faces& faces : near)
    if (FAILED(faces.code)) return faces.code;
  std::erase_if(near, [](const Faces& faces) { return !faces.clash; });
  std::ranges::sort(near, {},
                    [](const Faces& faces) { return std::pair(GetTag(faces.first), GetTag(faces.second)); });
  for (const Faces& faces : near)
    results.AddCurves(GetCellIdFromNode(faces.first).get(), GetCellIdFromNode(faces.second).get(), nullptr,
                      Oper::Clash);
  return S_OK;
}

// Clashes are found between leaves, of which a face may have several. They are gathered here into
// one entry per pair of faces.
HRESULT PolyCellClashes::AddFaces(const PolyPlacedBody& first, const PolyPlacedBody& second,
                                  Results& results) const {
  const PolyFaceClashes::Detail detail =
      _mode == Oper::BoxesOnly ? PolyFaceClashes::BoxesOnly : PolyFaceClashes::AllSegments;
  std::vector<PolyFaceClashes> parts;
  if (const HRESULT result = PolyFaceClashes::Find(first, second, detail, _threads, parts); FAILED(result))
    return result;

  struct Couple {
    std::pair<unsigned, unsigned> faces;  ///< tags
    const QORBVHNodeConst *first, *second;
    std::span<const PolyFaceClashes::Segment> segments;
  };
  std::vector<Couple> couples;
  for (const PolyFaceClashes& part : parts) {
    // The segments of a part lie one after the other, and each couple takes the next ones: counts
    // of 2, 0 and 3 give the first two, none, and the last three. The spans point into the parts,
    // which must stay unchanged until the curves are made.
    const PolyFaceClashes::Segment* segments = part.segments.data();
    for (const auto& [a, b, nbSegments] : part.couples) {
      couples.push_back({{GetTag(a), GetTag(b)}, a, b, {segments, nbSegments}});
      segments += nbSegments;
    }
  }
  // Brings the couples of the same two faces together. Being stable, it keeps them in the order in
  // which they were found, so the bars are joined in the same order on any number of threads.
  std::ranges::stable_sort(couples, {}, &Couple::faces);

  for (auto next = couples.begin(); next != couples.end();) {
    // The first couple of a group stands for all of it; the reference stays valid while the
    // iterator moves on to the next group.
    const Couple& couple = *next;
    std::unique_ptr<QORPolyCurveFromBarsIterator> curves;
    // For boxes only, the curves stay null. The loop below relies on such couples having no
    // segments.
    if (detail == PolyFaceClashes::AllSegments) curves = std::make_unique<QORPolyCurveFromBarsIterator>();
    for (; next != couples.end() && next->faces == couple.faces; ++next)
      for (const auto& [start, end] : next->segments) curves->GetConcatenator().AddBar(start, end);
    results.AddCurves(GetCellIdFromNode(couple.first).get(), GetCellIdFromNode(couple.second).get(),
                      std::move(curves), Oper::Clash);
  }
  return S_OK;
}

// Tests each edge near the faces against their whole tree, then adds one entry for each face that
// the edge crosses.
HRESULT PolyCellClashes::AddEdges(const PolyPlacedBody& edges, const PolyPlacedBody& faces,
                                  bool edgesAreFirst, Results& results) const {
  const std::optional<Poly::BoxOverlap> overlap = edges.GetOverlap(faces);
  if (!overlap) return E_INVALIDARG;
  const std::vector<const QORBVHNodeConst*> near = FindLeaves(edges.root, faces.root, *overlap);

  // Sized in advance, so that each edge has its own list and code, which threads can fill without
  // moving those of others.
  std::vector<std::vector<PolyEdgeCrossing>> found(near.size());
  std::vector<HRESULT> codes(near.size());
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i)
      codes[i] = PolyEdgeCrossing::Find({*near[i], edges.placement}, faces, _excludeExtremities, found[i]);
  };
  Poly::ForEachRange(near.size(), 16, run, _threads);

  for (std::size_t i = 0; i < near.size(); ++i) {
    // The edges before this one have been added by now, so after an error the results may hold
    // part of the crossings.
    if (FAILED(codes[i])) return codes[i];
    const auto edge = GetCellIdFromNode(near[i]);
    // The crossings come sorted by face, so those of one face are neighbours: faces A, A, B give
    // an entry with two points and another with one.
    for (std::span<const PolyEdgeCrossing> left = found[i]; !left.empty();) {
      QORPolyFace* const face = left.front().face;
      const auto end =
          std::ranges::find_if(left, [=](const auto& crossing) { return crossing.face != face; });
      const std::size_t count = end - left.begin();
      // The three arrays run in parallel: element k of each belongs to the same crossing. Their
      // ownership passes to the results.
      auto points = std::make_unique<QORMathPoint[]>(count);
      auto bars = std::make_unique<int[]>(count), triangles = std::make_unique<int[]>(count);
      for (std::size_t k = 0; k < count; ++k)
        points[k] = left[k].point, bars[k] = left[k].bar, triangles[k] = left[k].triangle;
      // Only now may the span move on, as the copies above read from its start.
      left = left.subspan(count);
      const auto other = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(face));
      results.AddIntersectionPoints((edgesAreFirst ? edge : other).get(),
                                    (edgesAreFirst ? other : edge).get(), static_cast<int>(count),
                                    std::move(points), std::move(bars), std::move(triangles));
    }
  }
  return S_OK;
}
