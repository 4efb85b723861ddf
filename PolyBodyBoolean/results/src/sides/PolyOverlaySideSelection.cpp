/*
 * Picks the triangles of one operand that lie on a wanted side of the other, the tool, and adds
 * them to a body builder with a given winding value. Sides are read at bars where a segment joins
 * the two operands; from there a flood spreads over neighbouring triangles and stops where such a
 * bar is a border. Exact runs ask how the tool's triangles lie around the bar, tolerant runs add
 * up signed segment multiplicities. Marks on faces and triangles outlast a single flood, so they
 * are prepared before the first one, and parts that no flood reached are decided last from what
 * the marks say.
 */
#include "PolyOverlaySideSelection.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayComponentClassifiers.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySideCheck.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayUnreachedShells.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBoolean.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Diagnosis = QORPolyBodyOverlayDiagnosis;

bool JoinsOperands(const QORPolyCosegment* side) {
  return side->support->GetOperand() != side->GetMate()->support->GetOperand();
}

/// +1 if the triangle runs from the side's begin to its end, -1 the other way, 0 if that cannot be told.
int GetDirectionInTriangle(const QORPolyCosegment* side, QORPolyOverlayFace* face, int triangle) {
  // Two signs are multiplied: how the side runs on its bar, and how the bar runs in the triangle.
  // A side against its bar (-1) on a bar against the triangle (-1) gives +1.
  const QORPolyOverlayBar* const bar = GetBarOfSide(side);
  return bar ? GetCosegmentOrientationOnBar(side) * GetBarOrientationInTriangle(face, triangle, bar) : 0;
}

/// Spreads one side over the triangles of one operand, face by face.
class SideFlood {
 public:
  // TolerantOfOpposite differs from Tolerant only in that a flooded triangle may show the opposite
  // side at a bar without making the flood fail.
  enum Mode { Exact, Tolerant, TolerantOfOpposite };

  // Without a builder the flood still sets all marks but adds no triangles and changes no winding
  // numbers.
  SideFlood(Mode mode, QORPolyOverlayBodyBuilder* builder, int side, int value)
      : _mode(mode), _builder(builder), _side(side), _value(value) {}

  // Starts at the triangles around the bar that are on the wanted side. Neighbouring segments
  // often lead to the same region; its triangles are then visited already, and the run ends
  // quickly.
  HRESULT Run(QORPolyOverlayBar* bar) {
    for (const OrientedTriangle& around : EdgeTriangles(bar)) {
      if (around.face->IsTriangleVisited(around.triangle)) continue;
      int side = 0;
      if (const HRESULT code = GetSide(bar, around, side); FAILED(code)) return code;
      if (side == _side) _pending.push_back({around.face, around.triangle});
    }
    while (!_pending.empty()) {
      const auto [face, triangle] = _pending.back();
      _pending.pop_back();
      // Asked again here because a triangle can be queued several times before its turn, and its
      // face may have been taken whole in the meantime.
      if ((face->flags & QORPolyOverlayFace::Visited) || face->IsTriangleVisited(triangle)) continue;
      // Set without a builder as well, since SelectUnreached tells by this flag which faces the
      // segments have already decided.
      face->flags |= QORPolyOverlayFace::Reached;
      if (const HRESULT code = face->IsUntouched() ? TakeWholeFace(face) : FloodFace(face, triangle);
          FAILED(code))
        return code;
    }
    return S_OK;
  }

 private:
  /// At a bar without length. The flood does not cross it, and arrives beyond it on other ways.
  static constexpr int Unknown = 4;

  /// Writes 0 when the bar is no border between sides.
  HRESULT GetSide(const QORPolyOverlayBar* bar, const OrientedTriangle& around, int& side) const {
    side = 0;
    for (const QORPolyCosegment* along : bar->Segments()) {
      if (!JoinsOperands(along)) continue;
      // In exact mode the first joining segment whose mate lies on a bar decides alone. Those
      // whose mate lies on something else are passed over, so a bar that has only such segments is
      // no border.
      if (_mode == Exact && along->GetMate()->support->IsBar())
        return GetSideAroundBar(along->GetMate(), around.face, around.triangle, around.GetPosition(2), side);
      // Curves that have come to lie on each other add up.
      if (int one = 0; _mode != Exact && GetSideFromSegment(along, around.face, around.triangle, one) == S_OK)
        side += one;
    }
    // Only the sign counts. Sides of 2 and -1 add up to 1 and give 1, while 1 and -1 cancel to 0,
    // and the bar no longer separates anything.
    side = (side > 0) - (side < 0);
    return S_OK;
  }

  // Queues the triangles across all edges without asking for sides. The orbit may contain
  // triangles of this face too; these are dropped later because the face is marked as visited
  // first.
  HRESULT TakeWholeFace(QORPolyOverlayFace* face) {
    face->flags |= QORPolyOverlayFace::Visited;
    for (QORPolyOverlayEdge* edge : FaceEdgeCellIterator(face))
      for (const OrientedTriangle& next : GetOrbitOfFirstBar(face, edge))
        _pending.push_back({next.face, next.triangle});
    return _builder ? AddWholeFace(*_builder, face, _value) : S_OK;
  }

  // Floods the connected part of one face around the seed. Triangles are marked when they are
  // queued, not when they are handled, so none is added to the builder twice. BuildFaces comes
  // only after the whole part has been collected.
  HRESULT FloodFace(QORPolyOverlayFace* face, int seed) {
    face->MarkTriangleVisited(seed);
    for (_inFace.assign(1, seed); !_inFace.empty();) {
      const int triangle = _inFace.back();
      _inFace.pop_back();
      int corners[3];
      if (FAILED(GetTriangleVertices(face, triangle, corners))) return E_FAIL;
      if (_builder) {
        _builder->AddTriangle(triangle, corners, _value);
        UpdateOtherOperandWN(face, triangle, _value);
      }
      for (int k = 0; k < 3; ++k)
        if (const HRESULT code = Cross(face, triangle, corners[k], corners[(k + 1) % 3]); FAILED(code))
          return code;
    }
    return _builder ? _builder->BuildFaces(face, false) : S_OK;
  }

  // Looks at all triangles around one edge of a flooded triangle, including that triangle itself.
  // Its own side is checked against the wanted one, the others are candidates to go on with, and
  // the orientations are summed to see whether the surface is closed here.
  HRESULT Cross(QORPolyOverlayFace* face, int triangle, int a, int b) {
    QORPolyOverlayCell* const owner = GetOverlayCellOfBar(face, a, b);
    const QORPolyOverlayBar* const bar = owner->GetBar(a, b);
    int parity = 0;
    for (const OrientedTriangle& around : EdgeTriangles(owner, a, b)) {
      parity += around.GetOrientation();
      int side = 0;
      if (const HRESULT code = bar ? GetSide(bar, around, side) : S_OK; FAILED(code)) return code;
      // A curve may pass through a bar without length, and has left no segment on it.
      if (side == 0 && _mode != Exact && around.GetPosition(0) == around.GetPosition(1)) side = Unknown;
      // If the flooded triangle itself shows another side here, the flood has come round to where
      // it does not belong, and its result would mix both sides.
      if (around.face == face && around.triangle == triangle) {
        if (side != 0 && side != _side && side != Unknown && _mode != TolerantOfOpposite)
          return Fail(face, Diagnosis::eDetectionContacts_Sides);
      } else if ((side == 0 || (_mode == Exact && side == _side)) &&
                 !around.face->IsTriangleVisited(around.triangle)) {
        // A neighbour with side 0 has no border before it. In exact mode one may also be entered
        // across a border if it is on the wanted side itself; in the tolerant modes any other
        // value stops the flood.
        Enter(face, around);
      }
    }
    // Around an edge of a closed surface as many triangles run one way as the other: 1 - 1 = 0,
    // whereas a lone triangle leaves 1 or -1. Exact mode asks for this only when volumes are built
    // from an operand with solids, the tolerant modes whenever the operand has solids and nothing
    // else.
    const bool mustClose =
        _mode == Exact ? _builder && _builder->BuildsVolumes() && GetHighestDimension(face->operand) == 3
                       : face->operand->dimensions == QORPolyOverlayOperand::Solids;
    return mustClose && parity != 0 ? Fail(face, Diagnosis::eOperandNotWatertight) : S_OK;
  }

  void Enter(QORPolyOverlayFace* from, const OrientedTriangle& next) {
    // A triangle of another face must stay unmarked here, or Run would skip it when its turn
    // comes. Run also has to choose first whether that face is taken whole.
    if (next.face != from) return _pending.push_back({next.face, next.triangle});
    from->MarkTriangleVisited(next.triangle);
    _inFace.push_back(next.triangle);
  }

  HRESULT Fail(const QORPolyOverlayFace* face, unsigned error) const {
    // A failure in exact mode is only returned; the tolerant modes also report the reason to the
    // overlay.
    if (_mode != Exact) face->GetOverlay().ReportError(error);
    return E_FAIL;
  }

  Mode _mode;
  QORPolyOverlayBodyBuilder* _builder;
  int _side, _value;
  /// Triangles from which a face is still to be flooded.
  std::vector<std::pair<QORPolyOverlayFace*, int>> _pending;
  std::vector<int> _inFace;
};

/// Calls `visit` with the side on the operand of each segment between it and another one, until it fails.
template <class Visitor>
HRESULT ForEachSideOn(const QORPolyOverlayOperand* operand, const Visitor& visit) {
  // Success codes other than S_OK, such as the S_FALSE for a segment at a tip, neither stop the
  // loop nor reach the caller.
  for (QORPolyOverlaySegment* segment : operand->overlay->Segments().ToVector())
    for (QORPolyCosegment& side : segment->side)
      if (segment->IsStored() && side.support->GetOperand() == operand && JoinsOperands(&side))
        if (const HRESULT code = visit(&side); FAILED(code)) return code;
  return S_OK;
}

/// Decides about the parts of the operand that no segment has reached.
HRESULT SelectUnreached(QORPolyOverlayOperand* operand, int side, int value,
                        QORPolyOverlayBodyBuilder* builder, bool keepsWholeLumps) {
  // Must run after all floods, because it relies on the marks they leave.
  QORPolyBodyOverlay& overlay = *operand->overlay;
  if (side == OnTool) return S_OK;
  UnreachedShells shells(operand);
  if (!shells.ShareAFace() && CountProcessedFaces(operand) == std::ssize(operand->faces)) return S_OK;
  // With both sides wanted there is nothing to classify: whatever is left belongs to the result
  // with the same value.
  if (side == BothSidesOfTool) {
    if (shells.ShareAFace()) return shells.AddAll(builder, value);
    for (QORPolyOverlayFace* face : operand->faces)
      if (builder && !(face->flags & QORPolyOverlayFace::Reached) &&
          FAILED(AddWholeFace(*builder, face, value)))
        return E_FAIL;
    return S_OK;
  }
  const int toolDimension = GetHighestDimension(overlay.GetOperand(1 - operand->index));
  const bool isCut = std::ranges::any_of(operand->faces, [](const QORPolyOverlayFace* face) {
    return face->flags & QORPolyOverlayFace::Reached;
  });
  // Lumps are added only if a surface cuts a solid and at least one face was reached. They are
  // added before the remaining shells are classified.
  const bool addsLumps = keepsWholeLumps && isCut && GetHighestDimension(operand) == 3 && toolDimension == 2;
  if (const HRESULT code = addsLumps ? shells.AddLumps(builder, value) : S_OK; FAILED(code)) return code;
  const auto classify = [&](const ComponentClassifier& classifier) {
    return addsLumps || shells.ShareAFace() ? shells.AddKept(builder, classifier)
                                            : ClassifyUnreachedFaces(overlay, builder, classifier);
  };
  if (toolDimension != 3 || (side != BehindTool && side != BeforeTool))
    return classify(RayTriangleWindingTest(operand->index, value));
  // Behind a solid tool means inside it, which is what an intersection keeps; before it means
  // outside, as in a subtraction.
  const int type =
      side == BehindTool ? QORPolyBoolean::eBooleanIntersection : QORPolyBoolean::eBooleanSubtraction;
  return classify(BooleanComponentClassifier(type, operand->index, value));
}

}  // namespace

int GetHighestDimension(const QORPolyOverlayOperand* operand) {
  // The dimensions are a bit mask with bit d for dimension d. For 5, which is bits 0 and 2, the
  // bit width is 3 and the result 2; an empty mask gives -1.
  return static_cast<int>(std::bit_width(operand->dimensions)) - 1;
}

// Orders the tool's triangles around the bar as seen from the probe and takes the side from the
// orientation of the first one. The value in `side` counts only if S_OK is returned.
HRESULT GetSideAroundBar(const QORPolyCosegment* toolCosegment, QORPolyOverlayFace* face, int triangle,
                         const QORMathPoint& probe, int& side) {
  side = 0;
  const QORPolyOverlayBar* const bar = GetBarOfSide(toolCosegment);
  if (!bar) return E_FAIL;
  // For a wire the side follows from the direction of the curve, since the steps below need a fan
  // of triangles.
  if (bar->cell->AsEdge() && bar->cell->AsEdge()->IsWire())
    return GetSideAlongEdge(toolCosegment, face, triangle, side);
  if (const QORPolyOverlayTriangle* record = face->GetTriangle(triangle); record && record->patches) {
    side = OnTool;
    return S_OK;
  }

  const EdgeTriangles fan(bar);
  const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
  int parity = 0;
  for (const OrientedTriangle& around : fan) parity += around.GetOrientation();
  // Without a fan there is no first triangle, with unbalanced orientations the tool has a border
  // here and no clear sides, and a probe in line with the bar points in no direction around it.
  if (fan.empty() || parity != 0 || exact.AreColinear(bar->end[0], bar->end[1], probe)) return E_FAIL;
  using Point = TrianglesAroundBarOrder::Point;
  const TrianglesAroundBarOrder order({fan.begin(), fan.end()}, Point(bar->end[0]), Point(bar->end[1]),
                                      Point(probe));
  const QORMathPoint apex = order[0].GetPosition(2);
  const QORMathVector along = bar->end[1] - bar->end[0];
  // Coplanar is not enough, as the probe may lie in the same plane across the bar. With the bar
  // along x and the apex at (0,1,0), a probe at (0,2,0) gives a dot product of 2 and is on the
  // tool; one at (0,-2,0) gives -2 and is not.
  const bool isOnTool = exact.Orientation3D(bar->end[0], bar->end[1], apex, probe) == 0 &&
                        (along ^ (apex - bar->end[0])) * (along ^ (probe - bar->end[0])) > 0;
  side = isOnTool ? OnTool : order[0].GetOrientation();
  return S_OK;
}

HRESULT GetSideAlongEdge(const QORPolyCosegment* toolCosegment, QORPolyOverlayFace* face, int triangle,
                         int& side) {
  // The bars of an edge run as its curve does.
  side = GetCosegmentOrientationOnBar(toolCosegment) *
         GetDirectionInTriangle(toolCosegment->GetMate(), face, triangle);
  return side == 0 ? E_FAIL : S_OK;
}

HRESULT GetSideFromSegment(const QORPolyCosegment* cosegment, QORPolyOverlayFace* face, int triangle,
                           int& side) {
  // The multiplicity is a weight: 2 with direction -1 gives -2. S_FALSE for 0 passes SUCCEEDED, so
  // a caller that needs a side has to compare with S_OK.
  side = cosegment->GetSegment()->multiplicity * GetDirectionInTriangle(cosegment, face, triangle);
  return side == 0 ? S_FALSE : S_OK;
}

HRESULT PropagateFromCosegment(QORPolyCosegment* cosegment, QORPolyOverlayBodyBuilder* builder, int side,
                               int value) {
  if (GetTipOfSide(cosegment)) return S_FALSE;
  QORPolyOverlayBar* const bar = GetBarOfSide(cosegment);
  return bar ? SideFlood(SideFlood::Exact, builder, side, value).Run(bar) : E_FAIL;
}

HRESULT PropagateFromCosegmentTol(QORPolyCosegment* cosegment, QORPolyOverlayBodyBuilder* builder, int side,
                                  int value, bool tolerateOpposite) {
  if (GetTipOfSide(cosegment)) return S_FALSE;
  QORPolyOverlayBar* const bar = GetBarOfSide(cosegment);
  // Tolerant sides are reduced to a sign, so a flood for any other kind of side could not find its
  // triangles.
  if (!bar || (side != BehindTool && side != BeforeTool)) return E_FAIL;
  return SideFlood(tolerateOpposite ? SideFlood::TolerantOfOpposite : SideFlood::Tolerant, builder, side,
                   value)
      .Run(bar);
}

HRESULT PropagateFromSegments(QORPolyBodyOverlay& overlay, unsigned operand, int side, int value,
                              QORPolyOverlayBodyBuilder* builder) {
  return ForEachSideOn(overlay.GetOperand(static_cast<int>(operand)), [&](QORPolyCosegment* along) {
    return PropagateFromCosegment(along, builder, side, value);
  });
}

HRESULT PropagateFromSegmentsTol(QORPolyOverlayOperand* operand, int side, int value,
                                 QORPolyOverlayBodyBuilder* builder, bool bothSides) {
  const bool wantsBoth = side == BothSidesOfTool;
  if (!wantsBoth && side != BehindTool && side != BeforeTool) return S_OK;
  const int first = wantsBoth ? BehindTool : side;
  return ForEachSideOn(operand, [&](QORPolyCosegment* along) {
    const HRESULT code = PropagateFromCosegmentTol(along, builder, first, value, wantsBoth);
    if (FAILED(code) || !(wantsBoth || bothSides)) return code;
    // The opposite side is flooded as well. If both are wanted it is added too; otherwise it gets
    // no builder and is merely marked, so that SelectUnreached does not pick it up.
    return PropagateFromCosegmentTol(along, wantsBoth ? builder : nullptr, -first, value, wantsBoth);
  });
}

HRESULT SelectOperandSide(QORPolyBodyOverlay& overlay, unsigned index, int side, int value,
                          QORPolyOverlayBodyBuilder* builder, bool keepsWholeLumps) {
  if (index > 1 || overlay.GetNbOperands() < 2) return E_FAIL;
  QORPolyOverlayOperand* const operand = overlay.GetOperand(static_cast<int>(index));
  const int dimension = GetHighestDimension(operand),
            toolDimension = GetHighestDimension(overlay.GetOperand(1 - operand->index));
  // S_FALSE says that this case is not handled here, and leaves the marks untouched.
  if (toolDimension == 3 && dimension < 2) return S_FALSE;
  MarkDisconnectedFaces(operand);
  ClearProcessedFlag(overlay);
  const FloodScope scope(overlay);

  // What is not wanted is flooded too, so that it is not taken for something that no segment reaches.
  HRESULT code = S_OK;
  for (const int each : {BehindTool, BeforeTool, OnTool}) {
    const bool isWanted = each == side || (side == BothSidesOfTool && each != OnTool);
    if (FAILED(code = PropagateFromSegments(overlay, index, each, value, isWanted ? builder : nullptr)))
      return code;
  }
  // A surface that cuts a solid also has to close it, so the part of the tool inside the solid is
  // added. It bounds the two pieces from opposite sides: with a value of 1 it enters as 1 for the
  // piece behind the tool and as -1 for the piece before it.
  if (dimension == 3 && toolDimension == 2 && side != BothSidesOfTool)
    code =
        PropagateFromSegments(overlay, 1 - index, BehindTool, side == BehindTool ? value : -value, builder);
  return FAILED(code) ? code : SelectUnreached(operand, side, value, builder, keepsWholeLumps);
}

HRESULT SelectOperandSideTol(QORPolyBodyOverlay& overlay, unsigned index, int side, int value,
                             QORPolyOverlayBodyBuilder* builder, bool keepsWholeLumps) {
  if (index > 1 || overlay.GetNbOperands() < 2) return E_FAIL;
  QORPolyOverlayOperand* const operand = overlay.GetOperand(static_cast<int>(index));
  QORPolyOverlayOperand* const tool = overlay.GetOperand(1 - operand->index);
  if (GetHighestDimension(tool) == 3 && GetHighestDimension(operand) != 2) return S_FALSE;
  MarkDisconnectedFaces(operand);
  ClearProcessedFlag(overlay);
  const FloodScope scope(overlay);

  HRESULT code = PropagateFromSegmentsTol(operand, side, value, builder, /*bothSides=*/true);
  if (SUCCEEDED(code) && GetHighestDimension(operand) == 3 && GetHighestDimension(tool) == 2 &&
      side != BothSidesOfTool)
    code =
        PropagateFromSegmentsTol(tool, -1, side != BeforeTool ? value : -value, builder, /*bothSides=*/true);
  if (SUCCEEDED(code)) code = SelectUnreached(operand, side, value, builder, keepsWholeLumps);
  // Multiplicities can be consistent and still give the wrong part. For a surface cut by a solid,
  // the chosen triangles are therefore compared with their real place inside or outside the tool,
  // and a mismatch turns success into a failure.
  const bool isCut = builder && GetHighestDimension(tool) == 3 && (side == BehindTool || side == BeforeTool);
  return SUCCEEDED(code) && isCut &&
                 HasMisplacedTriangleOfSurface(overlay, operand->index, side == BehindTool)
             ? E_FAIL
             : code;
}

}  // namespace PolyOverlay
