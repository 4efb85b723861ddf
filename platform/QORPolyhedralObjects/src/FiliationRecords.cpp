/*
 * Traces the cells, points and triangles of result bodies back to the operands, through as many
 * steps as lie between. AddPoints and AddTriangle gather what is told about one cell in `_told`,
 * and EndCell then files it under that cell's body and tag. Origins with a record of their own are
 * replaced by what that record says, so later steps need not walk back through earlier ones.
 * Points lie in one flat array with a slot per operand for each vertex, which means that the
 * number of operands must stay the same while records with points are in use. Edits in place
 * adjust the records, and TellCells finally reports them to the listener.
 */
#include "FiliationRecords.h"

#include <algorithm>
#include <utility>

#include "PolySmallVector.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"

namespace Poly::Bodies {

namespace {

// The weight is the share of the whole point in a sum; the point has weights of its own for up to
// three vertices.
struct WeightedPoint {
  QORPolyCellPoint point;
  double weight;
};

// Orientation is not compared: of two entries with the same cell and tag the first stays. One body
// used as two operands has two tags and so keeps both entries.
void AddOnce(QORPolyBodyOperandCells& cells, const QORPolyBodyOperandCell& added) {
  const auto isSame = [&](const QORPolyBodyOperandCell& held) {
    return held.cell == added.cell && held.tag == added.tag;
  };
  if (std::ranges::none_of(cells, isSame)) cells.push_back(added);
}

const QORPolyVertex* AsVertex(const QORPolyCell& cell) {
  return cell.GetDimension() == 0 ? static_cast<const QORPolyVertex*>(&cell) : nullptr;
}
const QORPolyEdge* AsEdge(const QORPolyCell& cell) {
  return cell.GetDimension() == 1 ? static_cast<const QORPolyEdge*>(&cell) : nullptr;
}

/// Returns the vertex of the edge's curve, or of the face's mesh, at a vertex of a cell on its border; 0 when
/// there is none.
int GetVertexOn(const QORPolyCell& target, const QORPolyCell* cell, int vertex) {
  // A point on the target itself needs no translation.
  if (cell == &target) return vertex;
  const QORPolyVertex* const corner = AsVertex(*cell);
  if (const QORPolyEdge* const edge = AsEdge(target)) {
    const QORIPolyCurve* const curve = GetCurve(edge);
    if (!corner || !curve) return 0;
    // For a closed edge, whose start and end are one vertex, this gives the first vertex of the
    // curve.
    return edge->GetStartVertex() == corner ? curve->GetFirstVertex()
           : edge->GetEndVertex() == corner ? curve->GetLastVertex()
                                            : 0;
  }
  if (target.GetDimension() != 2) return 0;
  const auto* const face = static_cast<const QORPolyFace*>(&target);
  if (corner) {
    for (const QORPolyVertex::PointUse& use : corner->GetPointUses())
      if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get()); point && use.face == face)
        return point->GetSurfaceVertex();
    return 0;
  }
  // The curve on this very face is needed, as the same row has another surface vertex on each
  // face.
  const QORPolyEdge* const edge = AsEdge(*cell);
  const auto* const line = edge ? QORIPolySurfaceVertexLine::Cast(GetCurve(edge, face)) : nullptr;
  return line ? line->GetSurfaceVertex(vertex) : 0;
}

/// Returns the weighted sum of the points as a point of that cell; no point when one of them lies elsewhere
/// or it takes more than three vertices.
QORPolyCellPoint SumOn(QORPolyCell& target, std::span<const WeightedPoint> points) {
  // Equal vertices share a slot and their weights add up. Half of a point with 0.5 at vertex 4 and
  // 0.5 at vertex 7, plus half of a point at vertex 7, gives 0.25 at 4 and 0.25 + 0.5 = 0.75 at 7.
  QORPolyCellPoint sum{&target, {}};
  for (const WeightedPoint& each : points)
    for (int i = 0; i < 3; ++i) {
      if (!each.point.point.vertices[i]) continue;
      const int vertex = GetVertexOn(target, each.point.cell, each.point.point.vertices[i]);
      int slot = 0;
      while (slot < 3 && sum.point.vertices[slot] && sum.point.vertices[slot] != vertex) ++slot;
      // Either the point does not lie on the target, or a fourth vertex would be needed.
      if (!vertex || slot == 3) return {};
      sum.point.vertices[slot] = vertex;
      sum.point.weights[slot] += each.weight * each.point.point.weights[i];
    }
  return sum;
}

/// Returns the weighted sum as a point of the lowest cell that has all the points, or no point.
QORPolyCellPoint Sum(std::span<const WeightedPoint> points) {
  // One unknown point makes the whole sum unknown.
  for (const WeightedPoint& each : points)
    if (!each.point.cell) return {};
  // A single point is returned as it is, without its weight being applied.
  if (points.size() < 2) return points.empty() ? QORPolyCellPoint() : points[0].point;

  // One of the points may lie on a cell that has the others on its border, as an edge has its end
  // vertices. If none does, a cell that has all the points must touch that of the first, so only
  // the surroundings of the first are searched.
  for (const WeightedPoint& each : points)
    if (const QORPolyCellPoint sum = SumOn(*each.point.cell, points); sum.cell) return sum;
  QORPolyCell* const first = points[0].point.cell;
  const auto sumOnFaces = [&](const auto& uses) {
    for (const auto& use : uses)
      if (const QORPolyCellPoint sum = use.face ? SumOn(*use.face, points) : QORPolyCellPoint(); sum.cell)
        return sum;
    return QORPolyCellPoint();
  };
  if (const QORPolyEdge* const edge = first->CastToEdge()) return sumOnFaces(edge->GetUses());
  const QORPolyVertex* const vertex = first->CastToVertex();
  if (!vertex) return {};
  // Edges come before faces: the two ends of an edge are to give a point of that edge and not of a
  // face beside it.
  for (QORPolyEdge* const edge : vertex->GetEdges())
    if (const QORPolyCellPoint sum = SumOn(*edge, points); sum.cell) return sum;
  return sumOnFaces(vertex->GetPointUses());
}

}  // namespace

// ---- finding ----

const FiliationRecords::StepResult* FiliationRecords::FindResult(const QORPolyBody* body) const {
  const auto found =
      std::ranges::find_if(_results, [body](const StepResult& result) { return result.body == body; });
  return found == _results.end() ? nullptr : &*found;
}

const FiliationRecords::Record* FiliationRecords::Find(const QORPolyCell* cell) const {
  const StepResult* const result = cell ? FindResult(cell->GetBody()) : nullptr;
  if (!result) return nullptr;
  const auto found = result->cells.find(cell->GetTag());
  return found == result->cells.end() ? nullptr : &found->second;
}

// A body seen for the first time gets a tag above those of all operands and results so far.
// `_lastTag` follows the body written to last, whether it is new or not.
FiliationRecords::Record& FiliationRecords::FindOrAdd(const QORPolyCell& cell) {
  auto* result = const_cast<StepResult*>(FindResult(cell.GetBody()));
  if (!result) result = &_results.emplace_back(StepResult{cell.GetBody(), ++_highestTag, {}});
  _lastTag = result->tag;
  return result->cells[cell.GetTag()];
}

/// Returns the position of the operand, from 0, or -1. The tag matters where one body is several operands.
int FiliationRecords::FindOperand(const QORPolyBody* body, int tag) const {
  int found = -1;
  // Runs backwards so that, without a matching tag, the first operand with this body is what
  // remains. If operands 0 and 1 are one body with tags 1 and 2, tag 2 gives 1 at once, and tag 0
  // passes both and gives 0.
  for (int i = static_cast<int>(_operands.size()) - 1; i >= 0; --i) {
    if (_operands[i].body != body) continue;
    found = i;
    if (_operands[i].tag == tag) break;
  }
  return found;
}

/// With the tag of the first operand that has the cell.
QORPolyBodyOperandCell FiliationRecords::Describe(QORPolyCell* cell) const {
  if (!cell) return {};
  const int operand = FindOperand(cell->GetBody());
  return {cell->GetBody(), cell, operand < 0 ? 0 : _operands[operand].tag};
}

/// Whether an earlier step has made the body of the cell, so that no operand has it.
bool FiliationRecords::IsMade(const QORPolyCell& cell) const {
  // A body that is edited in place can be a result and an operand at once; it does not count as
  // made.
  return FindResult(cell.GetBody()) && FindOperand(cell.GetBody()) < 0;
}

const QORPolyBodyOperandCells* FiliationRecords::FindOperandCells(const QORPolyCell* cell) const {
  const Record* const record = Find(cell);
  return record ? &record->cells : nullptr;
}

// ---- what a step tells ----

void FiliationRecords::SetOperands(Operands operands) {
  _operands.assign(operands.begin(), operands.end());
  // The highest tag only grows, so results cannot get the tag of an operand that was set earlier.
  for (const QORPolyBodyOperandInfo& operand : operands) _highestTag = std::max(_highestTag, operand.tag);
}

void FiliationRecords::AddPoints(int vertex, Points points) {
  // With two operands, vertex 3 has the slots 6 and 7. Cells that are body vertices use number 0.
  const std::size_t nbOperands = _operands.size(), first = vertex * nbOperands;
  if (_told.points.size() < first + nbOperands) _told.points.resize(first + nbOperands);
  for (std::size_t i = 0; i < points.size(); ++i) {
    const QORPolyCellPoint& point = points[i];
    if (!point.cell) continue;
    // The cell comes from an earlier step, so its point is followed to each operand. Slots for
    // which nothing is found keep what another point may have put there.
    if (const Record* const origin = Find(point.cell); origin && !origin->points.empty()) {
      for (std::size_t operand = 0; operand < nbOperands; ++operand)
        if (const QORPolyCellPoint traced = TracePoint(*origin, point, operand); traced.cell)
          _told.points[first + operand] = traced;
      continue;
    }
    // The position in `points` tells which operand of the step is meant, and its tag separates
    // operands that share a body. A point on a made body without recorded points finds no operand
    // and is dropped.
    const int tag = i < _operandsOfStep.size() ? _operandsOfStep[i].tag : 0;
    if (const int operand = FindOperand(point.cell->GetBody(), tag); operand >= 0)
      _told.points[first + operand] = point;
  }
}

/// Returns where a point of a cell, whose record is given, lies on an operand.
QORPolyCellPoint FiliationRecords::TracePoint(const Record& origin, const QORPolyCellPoint& point,
                                              std::size_t operand) const {
  // The point is a weighted mean of up to three vertices. The place of each on the operand is
  // looked up, and the places are summed with the same weights: the middle of vertices 4 and 5
  // becomes half the place of 4 plus half that of 5.
  SmallVector<WeightedPoint, 3> corners;
  for (int i = 0; i < 3; ++i) {
    if (!point.point.vertices[i]) continue;
    const Points places = GetPoints(origin, point.cell->CastToVertex() ? 0 : point.point.vertices[i]);
    if (places.empty()) return {};
    corners.push_back({places[operand], point.point.weights[i]});
  }
  return Sum({corners.data(), corners.size()});
}

void FiliationRecords::AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) {
  if (!origin || triangle < 1) return;
  OperandTriangle traced{origin, originTriangle};
  if (const Record* const earlier = Find(origin); earlier && !earlier->triangles.empty()) {
    // Triangles count from 1, and entry 0 stays blank. A triangle that the earlier record does not
    // reach gets a blank entry, which is not told later.
    const bool isKnown = originTriangle < static_cast<int>(earlier->triangles.size());
    traced = isKnown ? earlier->triangles[originTriangle] : OperandTriangle();
  } else if (IsMade(*origin)) {
    // The face was made by an earlier step that told no triangles, so nothing leads back to an
    // operand.
    return;
  }
  if (triangle >= static_cast<int>(_told.triangles.size())) _told.triangles.resize(triangle + 1);
  _told.triangles[triangle] = traced;
}

void FiliationRecords::EndCell(const QORPolyCell* result, Origins origins) {
  // Taken out before the test for a result, so that what was told of a cell that did not come
  // about cannot end up in the next one.
  Record told = std::exchange(_told, {});
  if (!result) return;
  for (const QORPolyBodyOperandCell& origin : origins) {
    if (!origin.cell) continue;
    if (const Record* const earlier = Find(origin.cell)) {
      for (QORPolyBodyOperandCell source : earlier->cells) {
        // Orientations multiply along the way: reversed twice, -1 times -1, is 1 again.
        source.orientation *= origin.orientation;
        AddOnce(told.cells, source);
      }
    } else if (origin.cell->GetBody() == result->GetBody() || !FindResult(origin.cell->GetBody())) {
      // Without a record, a cell counts as an origin itself if its body is no result or is the one
      // being edited. A cell of another result has no known origin and is left out.
      AddOnce(told.cells, origin);
    }
  }
  Record& recorded = FindOrAdd(*result);
  for (const QORPolyBodyOperandCell& origin : told.cells) AddOnce(recorded.cells, origin);
  // Cells pile up over several calls, but points and triangles are replaced, and only when new
  // ones were told.
  if (!told.points.empty()) recorded.points = std::move(told.points);
  if (!told.triangles.empty()) recorded.triangles = std::move(told.triangles);
}

void FiliationRecords::EndCell(const QORPolyCell* result, QORPolyCell* first, QORPolyCell* second) {
  // Null cells turn into empty entries, which the other EndCell skips.
  const QORPolyBodyOperandCell origins[] = {Describe(first), Describe(second)};
  EndCell(result, origins);
}

void FiliationRecords::AddUnedited(const QORPolyCell* result, const QORPolyBodyOperandCell& origin,
                                   const QORMapOfIntToInt& vertices) {
  // Nothing is kept without a listener.
  if (!_listener || !result || !origin.cell) return;
  std::vector<Unedited> traced;
  if (const Record* const earlier = Find(origin.cell)) {
    traced = earlier->unedited;
    // The two vertex maps are chained: the keys stay, and each value is looked up in the new map.
    // If 3 led to 5 before and 5 now leads to 8, then 3 leads to 8.
    for (Unedited& source : traced) {
      source.origin.orientation *= origin.orientation;
      for (unsigned i = 0; i < source.vertices.Size(); ++i)
        vertices.Locate(source.vertices.GetValue(i), source.vertices.GetValue(i));
    }
  } else if (!IsMade(*origin.cell)) {
    traced.push_back({origin, vertices});
  }
  std::ranges::move(traced, std::back_inserter(FindOrAdd(*result).unedited));
}

// ---- edits of a result in place ----

/// An edit of this cell has changed those around it as well.
void FiliationRecords::ForgetUneditedAround(const QORPolyCell& cell) {
  // Only cells of higher dimension are reached: from a vertex its edges and faces, from an edge
  // its faces. A free use has a null face, which Find accepts.
  const auto forget = [this](const QORPolyCell* changed) {
    if (Record* const record = Find(changed)) record->unedited.clear();
  };
  forget(&cell);
  if (const QORPolyVertex* const vertex = AsVertex(cell)) {
    for (const QORPolyEdge* const edge : vertex->GetEdges()) forget(edge);
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses()) forget(use.face);
  }
  if (const QORPolyEdge* const edge = AsEdge(cell))
    for (const QORPolyEdge::Use& use : edge->GetUses()) forget(use.face);
}

void FiliationRecords::RemoveCell(const QORPolyCell& cell) {
  // This follows the edges and uses of the cell, so the cell must still be connected when it is
  // removed here.
  ForgetUneditedAround(cell);
  if (auto* const result = const_cast<StepResult*>(FindResult(cell.GetBody())))
    result->cells.erase(cell.GetTag());
}

void FiliationRecords::AppendToCell(const QORPolyCell& cell, Origins origins) {
  const QORPolyBodyOperandCells added(origins.begin(), origins.end());  // they may be the cell's own
  Record& recorded = FindOrAdd(cell);
  for (const QORPolyBodyOperandCell& origin : added) AddOnce(recorded.cells, origin);
  ForgetUneditedAround(cell);
}

// To be called after the cut, when `second` begins at the new vertex and `first` still has the
// record of the whole edge. Both new cells inherit all its origins.
void FiliationRecords::SplitEdge(const QORPolyEdge& first, const QORPolyEdge& second) {
  const Record* const whole = Find(&first);
  const QORPolyVertex* const middle = second.GetStartVertex();
  if (!whole || !middle) return;
  const Record copy = *whole;
  AppendToCell(second, copy.cells);
  AppendToCell(*middle, copy.cells);
  // The points can be copied whole because both halves keep their row numbers. Entries for rows
  // that a half no longer has do no harm, as telling goes by the curve's own vertices.
  FindOrAdd(second).points = copy.points;
  // If the second half begins at row 3, the slots of row 3 become those of number 0 of the new
  // vertex.
  const Points places = GetPoints(copy, GetCurve(&second)->GetFirstVertex());
  FindOrAdd(*middle).points.assign(places.begin(), places.end());
}

void FiliationRecords::RenumberFace(const QORPolyFace& face, std::span<const int> formerVertices,
                                    std::span<const int> formerTriangles) {
  Record* const record = Find(&face);
  if (!record) return;
  if (!record->points.empty()) {
    // `formerVertices[i]` is the old number of the new vertex i + 1. With two operands and former
    // numbers 2 and 5, the new vertex 2 takes its slots 4 and 5 from 10 and 11.
    std::vector<QORPolyCellPoint> points((formerVertices.size() + 1) * _operands.size());
    for (std::size_t i = 0; i < formerVertices.size(); ++i)
      std::ranges::copy(GetPoints(*record, formerVertices[i]), points.begin() + (i + 1) * _operands.size());
    record->points = std::move(points);
  }
  // A record without triangles stays without them, because AddTriangle takes an empty list as a
  // sign that none were told.
  std::vector<OperandTriangle> triangles(record->triangles.empty() ? 0 : formerTriangles.size() + 1);
  // A negative former number becomes huge as an unsigned one, fails the test and leaves a blank
  // entry.
  for (std::size_t i = 1; i < triangles.size(); ++i)
    if (const std::size_t former = formerTriangles[i - 1]; former < record->triangles.size())
      triangles[i] = record->triangles[former];
  record->triangles = std::move(triangles);
  // The vertex maps of these entries lead to the old numbers.
  record->unedited.clear();
}

void FiliationRecords::ForgetResult(int tag) {
  std::erase_if(_results, [tag](const StepResult& result) { return result.tag == tag; });
}

// ---- telling ----

void FiliationRecords::TellCells(const QORPolyBody& body) const {
  const auto tellAll = [this](const auto& cells) {
    // Cells without a record are told as well, with nothing in it, so the listener hears of each
    // cell of the body. A listener must be set.
    static const Record none;
    for (auto* const cell : cells) {
      const Record* const record = Find(cell);
      Tell(cell, record ? *record : none);
    }
  };
  tellAll(body.GetVertices());
  tellAll(body.GetEdges());
  tellAll(body.GetFaces());
  tellAll(body.GetVolumes());
}

/// Returns one point for each operand, or none at all.
FiliationRecords::Points FiliationRecords::GetPoints(const Record& record, int vertex) const {
  // The result is a view into the record and holds only until its points change. Single slots in
  // it may be without a cell, where an operand does not have the point.
  const std::size_t first = vertex * _operands.size();
  if (first + _operands.size() > record.points.size()) return {};
  return {record.points.data() + first, _operands.size()};
}

void FiliationRecords::Tell(QORPolyVertex* vertex, const Record& record) const {
  // Points come between begin and end, the origins with the end, and unedited sources after it.
  // Edges and faces keep the same order.
  _listener->BeginVertex(GetPoints(record, 0));
  _listener->EndVertex(vertex, record.cells);
  for (const Unedited& same : record.unedited)
    _listener->UneditedPoints(vertex, same.origin.cell->CastToVertex(), same.origin.body, same.origin.tag);
}

void FiliationRecords::Tell(QORPolyEdge* edge, const Record& record) const {
  _listener->BeginEdge();
  if (const QORIPolyCurve* const curve = GetCurve(edge); curve && !record.points.empty())
    for (const int vertex : QORPolyCurveVertexIterator(*curve))
      _listener->AppendCurveVertex(vertex, GetPoints(record, vertex));
  _listener->EndEdge(edge, record.cells);
  for (const Unedited& same : record.unedited)
    _listener->UneditedCurves(edge, same.origin.cell->CastToEdge(), same.origin.body, same.origin.tag,
                              same.origin.orientation);
}

void FiliationRecords::Tell(QORPolyFace* face, const Record& record) const {
  _listener->BeginFace();
  if (const QORIPolyMesh* const mesh = face->GetMesh()) {
    if (!record.points.empty())
      for (const int vertex : QORIPolySurfaceVertexIterator(*mesh))
        _listener->AddSurfaceVertex(vertex, GetPoints(record, vertex));
    // Numbers that are no triangles of the mesh now, and triangles without a known origin, are
    // passed over.
    for (int triangle = 1; triangle < static_cast<int>(record.triangles.size()); ++triangle)
      if (const OperandTriangle& origin = record.triangles[triangle];
          origin.face && mesh->IsTriangle(triangle))
        _listener->AddTriangle(triangle, origin.face, origin.triangle);
  }
  _listener->EndFace(face, record.cells);
  for (const Unedited& same : record.unedited)
    _listener->UneditedSurface(face, same.origin.cell->CastToFace(), same.origin.body, same.origin.tag,
                               same.origin.orientation, same.vertices);
}

void FiliationRecords::Tell(QORPolyVolume* volume, const Record& record) const {
  // Volumes are told by their origins alone.
  _listener->BeginVolume();
  _listener->EndVolume(volume, record.cells);
}

}  // namespace Poly::Bodies
