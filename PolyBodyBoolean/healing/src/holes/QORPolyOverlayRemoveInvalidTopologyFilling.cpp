// The steps that fill holes, and tie the fills to the bars around them.

#include "PolyOverlayBorders.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayHoleFiller.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayMinBars.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"
#include "QORPolyOverlayRemoveInvalidTopology.h"

using namespace PolyOverlay;

// A bar with a contact to foreign elements is tied. One without, or one that the overlay holds no
// element for, is free. Pairs are sorted and made of permanent keys, so bars of several faces
// between the same tips give one entry.
HRESULT QORPolyOverlayRemoveInvalidTopology::SplitBarsByTipPairs(const Bars& bars, TipPairSet& free,
                                                                 TipPairSet& tied) const {
  for (const Bar& key : bars) {
    Tip a, b;
    if (const HRESULT code = GetBarTipHandles(_overlay, key, a, b); FAILED(code)) return code;
    const QORPolyOverlayBar* const bar = FindBar(_overlay, key);
    (bar && HasForeignContact(bar) ? tied : free)
        .insert(std::minmax({GetPermanentRefKey(_overlay, a), GetPermanentRefKey(_overlay, b)}));
  }
  return S_OK;
}

// The free bars are the borders of the holes, and the tied ones merely help to complete a way
// around them. Without free bars, or if no fill came about, the overlay stays as it is.
HRESULT QORPolyOverlayRemoveInvalidTopology::FillFreeBarHoles(const Bars& bars) {
  TipPairSet free, tied;
  HRESULT code = SplitBarsByTipPairs(bars, free, tied);
  if (FAILED(code) || free.empty()) return code;

  HoleFiller filler(_overlay);
  HoleFiller::Mesh mesh;
  code = filler.FillHolesAlongBars(free, tied, mesh);
  if (FAILED(code) || !mesh) return code;

  std::map<Tip, int> vertices;
  filler.CopyTipVertexMap(vertices);
  QORPolyOverlayFace* fill = nullptr;
  // The order matters: the face must exist before its tips can be merged, and its orientation is
  // taken over across bars that have to be connected by then.
  code = QORPolyOverlayOperandEditor::AddFace(_overlay.GetOperand(0), mesh.get(), fill);
  if (SUCCEEDED(code)) code = ConnectFillToBars(_overlay, vertices, fill);
  return FAILED(code) ? code : PropagateOrientation(bars, fill);
}

HRESULT QORPolyOverlayRemoveInvalidTopology::FillEmptyFaces() {
  for (const unsigned id : _emptyFaces) {
    QORPolyOverlayFace* const face = _overlay.GetFace(id);
    // This is the face's own mesh, so the fill goes straight into it and no new face is added.
    HoleFiller::Mesh mesh(face->RebuildEditableMesh());
    if (!mesh) return E_FAIL;
    Bars bars;
    for (const QORPolyOverlayEdge* edge : FaceEdgeCellIterator(face))
      for (const Bar& bar : BodyCellCursor(edge)) bars.Insert(bar);

    TipPairSet free, tied;
    // Each face needs a new filler, because the filler remembers vertex numbers that hold for one
    // mesh only.
    HoleFiller filler(_overlay);
    filler.SetOptions(_options);
    HRESULT code = SplitBarsByTipPairs(bars, free, tied);
    // A closed outline has at least three sides, so fewer free pairs are not tried.
    if (SUCCEEDED(code) && free.size() >= 3) code = filler.FillHolesAlongBars(free, tied, mesh);
    if (FAILED(code)) return code;

    // The fill stands on the face's own vertices, and so its edges tie it.
    if (QORPolyOverlayCell* cell = face; mesh->GetNbTriangles() == 0) {
      // The face is about to be deleted, and its id must not stay among the volume faces that are
      // searched later.
      _volumeFaces.erase(id);
      code = QORPolyOverlayOperandEditor::DeleteCell(cell, /*keepContacts=*/false);
    } else if (SUCCEEDED(code = PropagateOrientation(bars, face))) {
      code = QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh);
    }
    if (FAILED(code)) return code;
  }
  return S_OK;
}

// Gives the fill the winding of the sheet beside it. It starts at bars where one triangle of the
// fill meets one of another face, and spreads from there over the sides within the fill. Triangles
// that cannot be reached so keep the winding they have.
HRESULT QORPolyOverlayRemoveInvalidTopology::PropagateOrientation(const Bars& bars,
                                                                  QORPolyOverlayFace* fill) {
  // Serves as both the set of triangles seen and the queue of those to be handed on, since they
  // can be read in the order of insertion.
  KeySet<int> reached;
  // Neighbours on an oriented surface run along their bar in opposite directions.
  const auto handOn = [&](const OrientedTriangle& from, const OrientedTriangle& to) {
    // The first to reach a triangle decides. From a winding of 1, a neighbour that runs along the
    // bar the other way gets -1 * 1 * 1 * -1 = 1, and one that runs the same way gets -1.
    if (reached.Insert(to.triangle) == S_OK)
      SetTriangleFirstWN(
          fill, to.triangle,
          -GetTriangleFirstWN(from.face, from.triangle, 0) * from.GetOrientation() * to.GetOrientation(), 0);
  };
  // Counts across all bars, so that a later bar adds just the parts of the fill that earlier ones
  // have not reached.
  unsigned nbDone = 0;
  for (const Bar& bar : bars) {
    const EdgeOrbit orbit(_overlay, bar);
    // With more than two triangles, or with both or neither in the fill, the bar gives no clear
    // neighbour to start from.
    if (orbit.size() != 2 || (orbit[0].face == fill) == (orbit[1].face == fill)) continue;
    // The comparisons serve as indices 0 and 1: the first picks the triangle outside the fill, the
    // second the one inside.
    handOn(orbit[orbit[0].face == fill], orbit[orbit[0].face != fill]);
    for (; nbDone < reached.Size(); ++nbDone) {
      int corners[3];
      const int triangle = reached[nbDone];
      fill->mesh->GetTriangle(triangle, corners);
      for (int side = 0; side < 3; ++side)
        for (const OrientedTriangle& across : EdgeTriangles(fill, corners[side], corners[(side + 1) % 3]))
          handOn(OrientedTriangle(fill, triangle, corners, side), across);
    }
  }
  return S_OK;
}

HRESULT QORPolyOverlayRemoveInvalidTopology::EnsureVolumeAreClosed() {
  if (_volumeFaces.empty() || !(_stitches || _fills)) return S_OK;
  const auto isVolumeFace = [this](QORPolyOverlayFace* face) { return _volumeFaces.contains(face->id); };
  Bars bars;
  // Borders come as pairs of tips, whereas stitching and filling need bars, so each single border
  // is turned into the bars between its tips.
  const auto collect = [&](const Tip& a, const Tip& b, bool isSingle) {
    return !isSingle ? S_OK
                     : IterateThroughMinBars(_overlay, a, b,
                                             BarKeyVisitor([&](const Bar& bar) { return bars.Insert(bar); }));
  };
  HRESULT code =
      GoThroughBorders(_overlay, /*outsideOnly=*/false, isVolumeFace, collect, /*oddCounts=*/false);
  if (SUCCEEDED(code) && _stitches) code = StitchFreeBars(bars);
  // Filling here needs a switch of its own besides the general one. Otherwise the code of the last
  // step is returned, which may be S_FALSE.
  return SUCCEEDED(code) && _fills && _fillsVolumes ? FillFreeBarHoles(bars) : code;
}
