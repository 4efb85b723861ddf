/*
 * Gathers the mesh triangles around the permanent cluster of a tip, or along that of a bar, and
 * answers the queries about neighbours, borders and common triangles from them. Most queries first
 * build a complete list with ListAroundTip or ListAroundBar and then visit it. Several triangles
 * of a cluster can stand for the same one, so a query either asks the list for references only, or
 * takes all triangles and compares their permanent reference keys. Keys without a record in the
 * overlay are served straight from the mesh.
 */
#include "PolyOverlayPermanentTriangles.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

using TriangleList = Poly::SmallVector<OrientedTriangle, 16>;

// Triangles that pass IsTriangleOneSided are left out in both modes. With referencesOnly, a
// triangle must also be its own permanent reference, so that mates are not listed beside it.
template <class Triangles>
void AppendUnlessFlat(const Triangles& triangles, bool referencesOnly, TriangleList& list) {
  for (const OrientedTriangle& around : triangles) {
    if (IsTriangleOneSided(around.face, around.triangle)) continue;
    if (!referencesOnly || IsPermanentRef(around.face, around.triangle)) list.push_back(around);
  }
}

// A key without a tip record is looked up by its canonical tip, and referencesOnly is not applied
// to the triangles found that way.
TriangleList ListAroundTip(const QORPolyBodyOverlay& overlay, const Tip& key, bool referencesOnly) {
  TriangleList list;
  QORPolyOverlayTip* const tip = FindTip(overlay, key);
  if (!tip) AppendUnlessFlat(TipTriangleIterator(overlay, GetCanonicalTip(overlay, key)), false, list);
  for (const QORPolyOverlayTip* const member : GetPermanentCluster(tip))
    AppendUnlessFlat(TipTriangleIterator(member), referencesOnly, list);
  return list;
}

/// Lists the triangles along each member of a bar's cluster. They begin at the first vertex of the bar's
/// record, or of the key when it has none.
TriangleList ListAroundBar(const QORPolyBodyOverlay& overlay, const Bar& key, bool referencesOnly) {
  TriangleList list;
  const QORPolyOverlayBar* const bar = FindBar(overlay, key);
  if (!bar) {
    AppendUnlessFlat(EdgeOrbit(overlay, key), false, list);
    return list;
  }
  ForEachPermanentMate(bar, [&](const QORPolyOverlayBar* mate, QORPolyOverlayCoelement* side) {
    // A mate can run against the bar. With a negative segment orientation first is 1, so its edge
    // is walked from vertex[1] to vertex[0] and the corners of all listed triangles correspond.
    const int first = GetSegmentOrientation(side->owner->AsSegment()) < 0 ? 1 : 0;
    AppendUnlessFlat(EdgeTriangles(mate->cell, mate->vertex[first], mate->vertex[1 - first]), referencesOnly,
                     list);
  });
  AppendUnlessFlat(EdgeTriangles(bar), referencesOnly, list);
  return list;
}

HRESULT VisitWithCorners(const TriangleList& list, CornerVisitor visitor) {
  return VisitUntilFailure(list, [&](const OrientedTriangle& around) {
    return visitor(around.face, around.triangle, around.vertex);
  });
}

// Corners count from the vertex or bar that the triangle was listed around. Visitors of tips get
// corners 1 and 2, visitors of bars get corner 2.
Tip GetCornerReference(const QORPolyBodyOverlay& overlay, const OrientedTriangle& around, int corner) {
  return GetPermanentRefKey(overlay, Tip(around.face->id, around.vertex[corner]));
}

/// Visits the triangles around the members of a tip's cluster.
template <class Visitor>
HRESULT VisitAllAround(const QORPolyBodyOverlay& overlay, const Tip& key, const Visitor& visit) {
  return IterateThroughPermanentMates(overlay, key, [&](const Tip& member) {
    return VisitUntilFailure(TipTriangleIterator(overlay, member),
                             [&](const OrientedTriangle& around) { return visit(around.GetKey()); });
  });
}

// Returns the first vertex around the cell whose face uses the mesh, or a null tip when there is
// none.
Tip GetTipOnMesh(QORPolyOverlayCell* cell, int vertex, const QORIPolyMesh* mesh) {
  for (const FaceVertex& at : TipFaceCellIterator(cell, vertex))
    if (at.face->mesh.get() == mesh) return Tip(at.face, at.vertex);
  return Tip();
}

}  // namespace

HRESULT IterateThroughPermanentTriangles(const QORPolyBodyOverlay& overlay, const Tip& key,
                                         CornerVisitor visitor) {
  return VisitWithCorners(ListAroundTip(overlay, key, false), visitor);
}

HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Tip& key,
                                            CornerVisitor visitor) {
  return VisitWithCorners(ListAroundTip(overlay, key, true), visitor);
}

HRESULT IterateThroughRefPermanentTriangles(
    const QORPolyBodyOverlay& overlay, const Tip& key,
    Poly::FunctionRef<HRESULT(const Triangle&, const Tip&, const Tip&)> visitor) {
  return VisitUntilFailure(ListAroundTip(overlay, key, true), [&](const OrientedTriangle& around) {
    return visitor(around.GetKey(), GetCornerReference(overlay, around, 1),
                   GetCornerReference(overlay, around, 2));
  });
}

HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Bar& key,
                                            Poly::FunctionRef<HRESULT(const OrientedTriangle&)> visitor) {
  return VisitUntilFailure(ListAroundBar(overlay, key, true), visitor);
}

// Visits each reference triangle once. The list is taken with all triangles, because a reference
// need not lie along this bar's cluster itself; the set then drops repeats. If three triangles map
// to references R, S and R, the visitor gets R and S, and its result for S is returned.
HRESULT IterateThroughRefPermanentTriangles(const QORPolyBodyOverlay& overlay, const Bar& key,
                                            Poly::FunctionRef<HRESULT(const Triangle&, const Tip&)> visitor) {
  KeySet<Triangle> seen;
  HRESULT result = S_OK;
  for (const OrientedTriangle& around : ListAroundBar(overlay, key, false)) {
    const Triangle reference = GetPermanentRefKeyOfTriangle(around.face, around.triangle);
    if (seen.Insert(reference) == S_OK) result = visitor(reference, GetCornerReference(overlay, around, 2));
    if (FAILED(result)) break;
  }
  return result;
}

// Finds the triangles that have a corner in each of the three clusters by narrowing a set.
// Triangles 1, 2, 3 around the first tip and 2, 3, 4 around the second leave 2 and 3; the visitor
// then gets those of them that also lie around the third. Its failure ends the last pass and is
// returned.
HRESULT IterateOnTrianglesPermanentCluster(const QORPolyBodyOverlay& overlay, const Tip tips[3],
                                           Poly::FunctionRef<HRESULT(const Triangle&)> visitor) {
  KeySet<Triangle> atFirst, atFirstTwo;
  VisitAllAround(overlay, tips[0], [&](const Triangle& key) { return atFirst.Insert(key); });
  VisitAllAround(overlay, tips[1],
                 [&](const Triangle& key) { return atFirst.Contains(key) ? atFirstTwo.Insert(key) : S_OK; });
  return VisitAllAround(overlay, tips[2],
                        [&](const Triangle& key) { return atFirstTwo.Contains(key) ? visitor(key) : S_OK; });
}

// Adds to the set without clearing it, and creates records for triangles that have none. A null
// tip fails before anything is touched; a triangle that cannot be created stops the search, with
// those found earlier still in the set.
HRESULT GetTrianglesPermanentCluster(QORPolyOverlayTip* const tips[3],
                                     KeySet<QORPolyOverlayTriangle*>& triangles) {
  QORPolyBodyOverlay* const overlay = tips[0] && tips[1] && tips[2] ? tips[0]->GetOverlay() : nullptr;
  if (!overlay) return E_FAIL;
  const Tip keys[3] = {Tip(tips[0]), Tip(tips[1]), Tip(tips[2])};
  return IterateOnTrianglesPermanentCluster(*overlay, keys, [&](const Triangle& key) {
    QORPolyOverlayTriangle* const triangle = GetOrCreateTriangle(*overlay, key);
    if (triangle) triangles.Insert(triangle);
    return triangle ? S_OK : E_FAIL;
  });
}

// The neighbour must be null on entry, since a value already there counts as the first one found.
// Mates with the same reference count once: beside the own triangle, T and T give true, while T
// and U give false and leave T in the neighbour. No neighbour at all gives false, too.
bool GetUniqueNeighbRef(QORPolyOverlayFace* face, int a, int b, int triangle, Triangle& neighbour) {
  const Triangle own = GetPermanentRefKeyOfTriangle(face, triangle);
  for (const OrientedTriangle& around : ListAroundBar(face->GetOverlay(), Bar(face, a, b), false)) {
    const Triangle reference = GetPermanentRefKeyOfTriangle(around.face, around.triangle);
    if (reference == own) continue;
    if (!neighbour.IsNull() && neighbour != reference) return false;
    neighbour = reference;
  }
  return !neighbour.IsNull();
}

// A bar is on the border when at most one distinct reference triangle in play lies along its
// cluster. References R, R and S, with S out of play, make a border; with S in play they do not. A
// bar without any such triangle counts as border.
bool IsBorderPermanentContact(const QORPolyBodyOverlay& overlay, const Bar& key) {
  Triangle first;
  for (const OrientedTriangle& around : ListAroundBar(overlay, key, false)) {
    const Triangle reference = GetPermanentRefKeyOfTriangle(around.face, around.triangle);
    if (reference == first || !IsInPlay(overlay, reference)) continue;
    if (!first.IsNull()) return false;  // two are enough
    first = reference;
  }
  return true;
}

bool IsBorderPermanentContact(QORPolyOverlayBar* bar) {
  const QORPolyOverlayElement* const host = bar ? GetExplicitBar(bar) : nullptr;
  return host && host->IsBar() && IsBorderPermanentContact(*host->GetOverlay(), Bar(host->AsBar()));
}

// A tip that lies within a bar is on the border if that bar is, and one whose host is neither a
// tip nor a bar is not. For an explicit tip, the visitor returns E_FAIL as a signal that a border
// bar was found, which ends the search, so failure means true here.
bool IsBorderPermanentContact(QORPolyOverlayTip* tip) {
  QORPolyOverlayElement* const host = tip ? GetExplicitTip(tip) : nullptr;
  if (!host || !host->IsTip()) return host && IsBorderPermanentContact(host->AsBar());
  const QORPolyBodyOverlay& overlay = *host->GetOverlay();
  return FAILED(IterateThroughRefPermanentBar(overlay, Tip(host->AsTip()), [&](const Bar& bar) {
    return IsBorderPermanentContact(overlay, bar) ? E_FAIL : S_OK;  // one is enough
  }));
}

bool IsOnEdgePermanentCluster(const QORPolyBodyOverlay& overlay, const Bar& key) {
  for (const QORPolyOverlayBar* const member : GetPermanentCluster(FindBar(overlay, key)))
    if (member->cell->AsEdge()) return true;
  // The key is tested as well, which covers a bar that has no record.
  return IsOnEdgeCell(overlay, key);
}

// Prefers the vertex of the key itself and then takes the first explicit member of its cluster
// that has a face on the mesh. The result is null if no member reaches it.
Tip GetPermanentTipOnMesh(const QORPolyBodyOverlay& overlay, const Tip& key, const QORIPolyMesh* mesh) {
  const Tip own = GetCanonicalTip(overlay, key);
  Tip found = GetTipOnMesh(overlay.GetCell(own.cellId), own.vertex, mesh);
  for (const QORPolyOverlayTip* const member : GetPermanentCluster(FindTip(overlay, own)))
    if (found.IsNull() && !member->IsImplicit()) found = GetTipOnMesh(member->cell, member->index, mesh);
  return found;
}

}  // namespace PolyOverlay
