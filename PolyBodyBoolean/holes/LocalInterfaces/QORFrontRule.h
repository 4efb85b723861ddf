#pragma once

#include "CandidateQueue.h"
#include "QORFront.h"

class QORIPolyMesh;

namespace QORPolyHoleFillingUtils {

/// One way to advance the front at a node N; N+1, N+2 ... are its successors. Every step shortens the front,
/// so the filling ends. The mesh has vertex normals.
class QORFrontRule {
 public:
  QORFrontRule(QORIPolyMesh& mesh, QORFront& front);
  virtual ~QORFrontRule() = default;

  /// Makes the node current and gives the rule's candidate there. S_FALSE, and a candidate without a rule,
  /// when the node's loop is too short.
  HRESULT EvaluateCandidate(int nodeId, Candidate& candidate);
  /// Changes the mesh and the front.
  virtual HRESULT Apply(const Candidate& candidate) = 0;

  /// The nodes N-1 to N+4: entry 1 is N.
  struct Stretch {
    static constexpr int Size = 6;
    const QORFront::Node* nodes[Size];
    QORMathPoint p[Size];
    QORMathVector n[Size];

    /// Whether the vertex of entry `of` comes again in the entries after it, up to entry `last`.
    bool Repeats(int of, int last) const;
  };

 protected:
  /// Rates the step at the stretch around the current node.
  virtual HRESULT Evaluate(const Stretch& stretch, Candidate& candidate) = 0;

  HRESULT ReadStretch(Stretch& stretch) const;
  /// Covers the sides from N to N+3 with three triangles that meet in a vertex, and removes N+1 and N+2.
  HRESULT AddFan(int vertex);

  QORIPolyMesh& _mesh;
  QORFront& _front;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> _normals;
};

/// Cuts off N+1 with one triangle.
class QORCloseAngle final : public QORFrontRule {
 public:
  using QORFrontRule::QORFrontRule;
  HRESULT Apply(const Candidate& candidate) override;

 private:
  HRESULT Evaluate(const Stretch& stretch, Candidate& candidate) override;
};

/// Replaces N+1 and N+2 by a new point, with three triangles.
class QORInsertPoint final : public QORFrontRule {
 public:
  using QORFrontRule::QORFrontRule;
  HRESULT Apply(const Candidate& candidate) override;

 private:
  HRESULT Evaluate(const Stretch& stretch, Candidate& candidate) override;
};

/// Replaces N+1 and N+2 by a distant node that lies opposite them, with three triangles. That cuts the loop
/// in two, or joins two loops.
class QORSplitFront final : public QORFrontRule {
 public:
  using QORFrontRule::QORFrontRule;
  HRESULT Apply(const Candidate& candidate) override;

 private:
  HRESULT Evaluate(const Stretch& stretch, Candidate& candidate) override;

  std::vector<QORFront::Node*> _near;
};

}  // namespace QORPolyHoleFillingUtils
