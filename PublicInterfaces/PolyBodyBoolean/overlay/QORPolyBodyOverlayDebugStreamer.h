#pragma once

#include "QORPolyBodyOverlayDebug.h"
#include "QORUnicodeString.h"

/// Writes the bodies of chosen stages of an overlay to ".poly" files. Register it as the `Callbacks` of a
/// `QORPolyBodyOverlayDebug`; these are asked only at debug level 1.
///
/// The stages are counted from 1 as they come. A file's name is the base name, "_", that count less one in
/// two digits, the stage's name, and an ending such as "_Op0.poly" or "_Segment_Op1.poly".
class QOR_EXPORT QORPolyBodyOverlayDebugStreamer : public QORPolyBodyOverlayDebug::Callbacks {
 public:
  explicit QORPolyBodyOverlayDebugStreamer(const QORUnicodeString& baseName) : _baseName(baseName) {}
  QORPolyBodyOverlayDebugStreamer(const QORPolyBodyOverlayDebugStreamer&) = default;
  ~QORPolyBodyOverlayDebugStreamer() override = default;

  /// Only the stages whose count lies in this range, both ends included, are written; at first none is.
  void SetRange(unsigned first, unsigned last);

  /// Each call counts as a new stage.
  bool DoBuildOperandBodies(OperationType family, unsigned stage) override;
  void OverlayOperandBody(unsigned operand, QORPolyBody& body) override;
  bool DoBuildSegmentBodies(OperationType family, unsigned stage) override;
  void OverlaySegmentBody(unsigned operand, QORPolyBody& body) override;
  bool DoBuildPatchBodies(OperationType family, unsigned stage) override;
  void OverlayPatchBody(unsigned operand, QORPolyBody& body) override;

  /// Notes the stage's name for the files, and returns true if stages of this kind are worth writing.
  virtual bool DebugStage(OperationType family, unsigned stage);

 protected:
  QORUnicodeString _baseName;
  QORUnicodeString _stageName;
  bool _streamOperands = true;
  bool _streamSegments = true;
  bool _streamPatches = true;

 private:
  bool IsWanted(OperationType family, unsigned stage);
  void Write(const char* kind, unsigned operand, const QORPolyBody& body) const;

  unsigned _counter = 0;
  unsigned _first = 1;
  unsigned _last = 0;
};
