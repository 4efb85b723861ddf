#pragma once

/// Says that what was found about two objects may be incomplete or doubtful, and which of them is the cause.
class QORPolyInterferenceWarning {
 public:
  enum WarningType : int {
    NoWarning = 0,           ///< the warning is about the other object
    OpenContainer = 1,       ///< an inclusion was tested in a solid that is not closed
    Unstable = 2,            ///< the answer hangs on the accuracy, or a collision is too deep to be trusted
    SurfacicContainer = 4,   ///< the object is a skin, so nothing can be included in it
    NotASolid = 5,           ///< so no intersection volume was computed
    NotClosed = 6,           ///< so the intersection volume is doubtful
    IntersectionFailed = 7,  ///< the intersection volume could not be computed
  };

  QORPolyInterferenceWarning(int firstId, WarningType first, int secondId, WarningType second)
      : _firstId(firstId), _secondId(secondId), _first(first), _second(second) {}
  bool operator==(const QORPolyInterferenceWarning&) const = default;

  int GetFirstObjectId() const { return _firstId; }
  int GetSecondObjectId() const { return _secondId; }
  WarningType GetFirstObjectWarning() const { return _first; }
  WarningType GetSecondObjectWarning() const { return _second; }

 private:
  int _firstId, _secondId;
  WarningType _first, _second;
};
