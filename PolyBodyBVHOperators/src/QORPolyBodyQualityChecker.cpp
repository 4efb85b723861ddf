/*
 * Looks for folds in a body in three passes: within the mesh of a face, along the curve of an
 * edge, and between two faces that meet at an edge. Run makes one Examination, which calls the
 * detection tool, tells the observers about folds and progress, and gathers the outcome. A failure
 * in one place does not stop the rest, but it decides the final code.
 */
#include "QORPolyBodyQualityChecker.h"

#include <algorithm>

#include "PolySet.h"
#include "QORPolyCellQueries.h"
#include "QORPolyFoldsDetectionTool.h"

/// One run over a body.
class QORPolyBodyQualityChecker::Examination {
 public:
  // Progress counts a face once and an edge twice, for its curve and for its meeting. A cube with
  // 6 faces and 12 edges makes 6 + 24 = 30 steps.
  Examination(const QORPolyBodyQualityChecker& checker, const QORPolyBody& body)
      : _observers(checker._observers),
        _tool(checker._tolerance),
        _total(body.GetNbFaces() + 2 * body.GetNbEdges()) {
    _tool.SetAngularThresholds(checker._insideCurve, checker._insideSurface, checker._betweenSurfaces);
  }

  void ExamineSurface(QORPolyFace& face) {
    const QORIPolyMesh* const mesh = face.GetMesh();
    // A face without a mesh does not advance the progress; the last call in Run brings it to 100
    // all the same.
    if (!mesh) return;
    QORRawCollint bars[2];
    if (Note(_tool.DetectFoldBarsOnSurface(*mesh, bars), bars[0]))
      _observers.Tell([&](auto& observer) { observer.AddFoldBarsOnSurface(&face, bars); });
    Advance();
  }

  void ExamineCurve(QORPolyEdge& edge) {
    QORIPolyCurve* const curve = Poly::GetCurve(&edge);
    if (!curve) return;
    QORRawCollint points;
    if (Note(_tool.DetectFoldPointsOnCurve(*curve, points), points))
      _observers.Tell([&](auto& observer) { observer.AddFoldPointsOnCurve(&edge, curve, points); });
    Advance();
  }

  /// Looks for folds along the edges of a face, where the face is the first of two that bound the volume or,
  /// without a volume, of two that bound none.
  void FoldBarsBetweenFaces(const QORPolyFace& face, QORPolyVolume* volume) {
    for (QORPolyEdge* const edge : face.GetEdges()) {
      std::vector<const QORPolyEdge::Use*> sides;
      for (const QORPolyEdge::Use& use : edge->GetUses())
        if (use.face && Bounds(*use.face, volume)) sides.push_back(&use);
      // Both faces of a meeting come through here, but only the one listed first examines it. With
      // sides A and B, the visit from A does the work and the visit from B passes.
      if (sides.size() >= 2 && sides[0]->face == &face) ExamineMeeting(*edge, *sides[0], *sides[1], volume);
      // An edge is reached from several faces and volumes, yet counts once towards the total.
      if (_edges.Insert(edge) == S_OK) Advance();
    }
  }

  // A failure outranks folds: E_FAIL if any detection failed, else S_FALSE if folds were found,
  // else S_OK.
  HRESULT GetResult() const { return FAILED(_failure) ? _failure : _hasFolds ? S_FALSE : S_OK; }

 private:
  static bool Bounds(const QORPolyFace& face, const QORPolyVolume* volume) {
    const auto uses = face.GetVolumeUses();
    return volume
               ? std::any_of(uses.begin(), uses.end(), [=](const auto& use) { return use.volume == volume; })
               : uses.empty();
  }

  void ExamineMeeting(QORPolyEdge& edge, const QORPolyEdge::Use& first, const QORPolyEdge::Use& second,
                      QORPolyVolume* volume) {
    QORIPolySurfaceVertexLine* const lines[2] = {QORIPolySurfaceVertexLine::Cast(first.curve.get()),
                                                 QORIPolySurfaceVertexLine::Cast(second.curve.get())};
    // Both sides need a vertex line on their surface to be compared; otherwise the meeting is
    // passed over without affecting the result.
    if (!lines[0] || !lines[1]) return;
    QORPolyFace* const faces[2] = {first.face, second.face};
    QORRawCollint bars[2][2];
    if (Note(_tool.DetectFoldBarsBetweenSurfaces({lines[0], lines[1]}, bars), bars[0][0]))
      _observers.Tell(
          [&](auto& observer) { observer.AddFoldBarsBetweenSurfaces(&edge, faces, lines, volume, bars); });
  }

  /// Remembers a failure, and returns true if folds were found.
  bool Note(HRESULT code, const QORRawCollint& found) {
    if (FAILED(code)) _failure = E_FAIL;
    if (FAILED(code) || found.IsEmpty()) return false;
    return _hasFolds = true;
  }
  void Advance() {
    ++_done;
    _observers.Tell([&](auto& observer) { observer.SetProgress(100.0 * _done / _total, 100.0); });
  }

  const Observer::List& _observers;
  QORPolyFoldsDetectionTool _tool;
  int _done = 0, _total;
  QORSetOfPtr _edges;  ///< whose meetings count as done
  bool _hasFolds = false;
  HRESULT _failure = S_OK;
};

HRESULT QORPolyBodyQualityChecker::Run(const QORPolyBody& body) const {
  _observers.Tell([](auto& observer) { observer.SetProgress(0.0, 100.0); });
  Examination examination(*this, body);
  for (QORPolyFace* const face : body.GetFaces()) examination.ExamineSurface(*face);
  for (QORPolyEdge* const edge : body.GetEdges()) examination.ExamineCurve(*edge);
  for (QORPolyVolume* const volume : body.GetVolumes())
    for (const auto& use : volume->GetFaceUses()) examination.FoldBarsBetweenFaces(*use.face, volume);
  // Faces that bound no volume are compared among themselves, as the volume loop does not reach
  // them.
  for (QORPolyFace* const face : body.GetFaces())
    if (face->GetVolumeUses().empty()) examination.FoldBarsBetweenFaces(*face, nullptr);
  _observers.Tell([](auto& observer) { observer.SetProgress(100.0, 100.0); });
  return examination.GetResult();
}
