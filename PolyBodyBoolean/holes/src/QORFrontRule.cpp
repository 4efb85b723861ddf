// Angles turn counter-clockwise about the normal. The hole lies on the right of the front, so the angle from
// the predecessor of a node to its successor is the one that opens into the hole, and a new triangle runs
// against the front.

#include "QORFrontRule.h"

#include <algorithm>

#include "QORIPolyMesh.h"
#include "QORMathConstants.h"

namespace QORPolyHoleFillingUtils {
namespace {

/// Below every signed angle.
constexpr double NoAngle = -4.0;

/// Returns the angle at b from a to c, from 0 to below 2 pi.
double FrontAngle(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                  const QORMathVector& normal) {
  return (a - b).GetAngleTo(c - b, normal);
}

/// The same from -pi to below pi: negative in a triangle that is turned over.
double SignedCornerAngle(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                         const QORMathVector& normal) {
  const double angle = FrontAngle(a, b, c, normal);
  return angle >= QORPI ? angle - QOR2PI : angle;
}

/// Rates a step by the `longest` bar that it makes, the smallest `angle` that it makes or leaves, the
/// `shortest` side that it covers, and the angle of the front that it `closes`. Short sides go first, and a
/// sharp corner before all others of its size.
void SetCandidateScore(Candidate& candidate, double longest, double angle, double shortest,
                       double closes = QOR2PI) {
  constexpr double SharpCorner = 5.0 * QORPI / 12.0;
  constexpr double RadiusPerLength = 1.5;
  if (!(longest > 0.0 && angle > NoAngle)) candidate.rule = nullptr;
  if (closes >= 0.0 && closes <= SharpCorner)
    candidate.score = QOR2PI / shortest;
  else
    candidate.score = angle < 0.0 ? -shortest : angle / shortest;
  if (std::isnan(candidate.score)) candidate.score = 0.0;  // no angle beside a side without length
  if (!candidate.rule) candidate.score = -QORdoubleMax;
  candidate.radius = RadiusPerLength * longest;
}

/// Of the three sides from N to N+3.
double GetShortestSide(const QORMathPoint p[]) {
  return std::min({p[1].DistanceTo(p[2]), p[2].DistanceTo(p[3]), p[3].DistanceTo(p[4])});
}

/// Of the four bars from the nodes N to N+3 to a point.
double GetLongestSpoke(const QORMathPoint p[], const QORMathPoint& hub) {
  return std::max({hub.DistanceTo(p[1]), hub.DistanceTo(p[2]), hub.DistanceTo(p[3]), hub.DistanceTo(p[4])});
}

}  // namespace

QORFrontRule::QORFrontRule(QORIPolyMesh& mesh, QORFront& front)
    : _mesh(mesh), _front(front), _normals(mesh.GetVertexNormalLayer()) {}

bool QORFrontRule::Stretch::Repeats(int of, int last) const {
  for (int i = of + 1; i <= last; ++i)
    if (nodes[i]->vertex == nodes[of]->vertex) return true;
  return false;
}

HRESULT QORFrontRule::ReadStretch(Stretch& stretch) const {
  const QORFront::Node* node = _front.current->prev;
  for (int i = 0; i < Stretch::Size; ++i, node = node->next) {
    stretch.nodes[i] = node;
    stretch.p[i] = node->position;
    if (const HRESULT result = _normals->Get(node->vertex, stretch.n[i]); FAILED(result)) return result;
  }
  return S_OK;
}

HRESULT QORFrontRule::EvaluateCandidate(int nodeId, Candidate& candidate) {
  candidate = {};
  candidate.nodeId = nodeId;
  candidate.rule = this;
  _front.current = _front.NodeOfId(nodeId);
  Stretch stretch;
  HRESULT result = ReadStretch(stretch);
  if (SUCCEEDED(result)) result = Evaluate(stretch, candidate);
  if (result != S_OK) SetCandidateScore(candidate, 0.0, NoAngle, QORdoubleMax);
  return result;
}

HRESULT QORFrontRule::AddFan(int vertex) {
  const QORFront::Node* node = _front.current;
  for (int side = 0, triangle; side < 3; ++side, node = node->next)
    if (const HRESULT result = _mesh.AddTriangle(node->vertex, vertex, node->next->vertex, triangle);
        FAILED(result))
      return result;
  const HRESULT result = _front.RemoveNext();
  return FirstFailure(result, _front.RemoveNext());
}

// ---- closing an angle ----

HRESULT QORCloseAngle::Evaluate(const Stretch& stretch, Candidate& candidate) {
  if (stretch.Repeats(2, 4)) return S_FALSE;
  const auto& [nodes, p, n] = stretch;
  const double angle =
      std::min({SignedCornerAngle(p[3], p[1], p[2], n[1]), SignedCornerAngle(p[2], p[3], p[1], n[3]),
                FrontAngle(p[0], p[1], p[3], n[1]), FrontAngle(p[1], p[3], p[4], n[3])});
  SetCandidateScore(candidate, p[1].DistanceTo(p[3]), angle,
                    std::min(p[1].DistanceTo(p[2]), p[2].DistanceTo(p[3])),
                    FrontAngle(p[1], p[2], p[3], n[2]));
  return S_OK;
}

HRESULT QORCloseAngle::Apply(const Candidate& candidate) {
  QORFront::Node* const node = _front.current = _front.NodeOfId(candidate.nodeId);
  int triangle;
  HRESULT result = _mesh.AddTriangle(node->vertex, node->next->next->vertex, node->next->vertex, triangle);
  if (SUCCEEDED(result)) result = _front.RemoveNext();
  if (FAILED(result) || node->next->next != node) return result;
  result = _front.RemoveNext();
  return FirstFailure(result, _front.RemoveNext());
}

// ---- inserting a point ----

HRESULT QORInsertPoint::Evaluate(const Stretch& stretch, Candidate& candidate) {
  if (stretch.Repeats(2, 5)) return S_FALSE;
  const auto& [nodes, p, n] = stretch;

  // The mean of the apexes of three equilateral triangles, one on each side.
  QORMathVector sum;
  for (int i = 1; i <= 3; ++i) {
    const QORMathVector side = p[i + 1] - p[i];
    sum += (p[i] - p[1]) + side * 0.5 - ((n[i] + n[i + 1]).Normalized() ^ side) * (QORSQRT3 / 2.0);
  }
  const QORMathPoint center = candidate.point = p[1] + sum / 3.0;

  const QORMathVector normal = (n[1] + n[2] + n[3] + n[4]).Normalized();
  double angle =
      std::min(SignedCornerAngle(p[0], p[1], center, n[1]), SignedCornerAngle(center, p[4], p[5], n[4]));
  for (int i = 1; i <= 3; ++i)
    angle = std::min({angle, SignedCornerAngle(center, p[i], p[i + 1], n[i]),
                      SignedCornerAngle(p[i], p[i + 1], center, n[i + 1]),
                      SignedCornerAngle(p[i + 1], center, p[i], normal)});
  SetCandidateScore(candidate, GetLongestSpoke(p, center), angle, GetShortestSide(p));
  return S_OK;
}

HRESULT QORInsertPoint::Apply(const Candidate& candidate) {
  QORFront::Node* const node = _front.current = _front.NodeOfId(candidate.nodeId);
  Stretch stretch;
  int vertex;
  HRESULT result = ReadStretch(stretch);
  if (SUCCEEDED(result)) result = _mesh.AddVertex(candidate.point, vertex);
  if (SUCCEEDED(result))
    result = _normals->Set(vertex, (stretch.n[1] + stretch.n[2] + stretch.n[3] + stretch.n[4]).Normalized());
  if (SUCCEEDED(result)) result = AddFan(vertex);
  if (SUCCEEDED(result)) result = _front.AddNode(vertex);
  _front.current = node;
  return result;
}

// ---- splitting the front ----

HRESULT QORSplitFront::Evaluate(const Stretch& stretch, Candidate& candidate) {
  constexpr double RadiusPerLength = 0.4;
  if (stretch.Repeats(1, 5)) return S_FALSE;
  const auto& [nodes, p, n] = stretch;
  _front.NodesNear(RadiusPerLength * (p[1].DistanceTo(p[2]) + p[2].DistanceTo(p[3]) + p[3].DistanceTo(p[4])),
                   _near);

  double best = NoAngle;
  for (const QORFront::Node* const other : _near) {
    // By vertex, since a second node of one of these vertices would make triangles without area.
    const auto isOther = [other](const QORFront::Node* node) { return node->vertex == other->vertex; };
    if (std::any_of(nodes, nodes + Stretch::Size, isOther)) continue;
    QORMathVector normal;
    if (const HRESULT result = _normals->Get(other->vertex, normal); FAILED(result)) return result;

    bool isTurnedOver = false;
    for (int i = 1; i <= 3; ++i) {
      const QORMathVector back = (p[i + 1] - p[i]) ^ (other->position - p[i]);
      isTurnedOver = isTurnedOver || back * (n[i] + n[i + 1]) > 0.0 || back * normal > 0.0;
    }
    if (isTurnedOver) continue;
    const double angle = SignedCornerAngle(p[3], other->position, p[2], n[2] + n[3]);
    if (!(angle > best)) continue;
    best = angle;
    candidate.secondNodeId = other->id;
    candidate.point = other->position;
  }
  if (best == NoAngle) return S_FALSE;

  const double leftAtEnds = std::min(SignedCornerAngle(p[0], p[1], candidate.point, n[1]),
                                     SignedCornerAngle(candidate.point, p[4], p[5], n[4]));
  if (leftAtEnds <= 0.0) best = std::min(best, leftAtEnds);
  SetCandidateScore(candidate, GetLongestSpoke(p, candidate.point), best, GetShortestSide(p));
  return S_OK;
}

HRESULT QORSplitFront::Apply(const Candidate& candidate) {
  QORFront::Node* const node = _front.current = _front.NodeOfId(candidate.nodeId);
  QORFront::Node* const distant = _front.NodeOfId(candidate.secondNodeId);
  if (!distant) return E_FAIL;
  HRESULT result = AddFan(distant->vertex);
  if (SUCCEEDED(result)) result = _front.AddNode(distant->vertex);
  if (FAILED(result)) return result;

  // The distant node and its twin exchange their successors.
  QORFront::Node* const twin = std::exchange(_front.current, node);
  std::swap(distant->next, twin->next);
  distant->next->prev = distant;
  twin->next->prev = twin;
  return S_OK;
}

}  // namespace QORPolyHoleFillingUtils
