#pragma once

#include <vector>

class QORPolyBody;
class QORPolyFace;

/// The faces of a body in groups that hang together by edges. An edge with more than two faces joins none.
class QORPolyInterfFaceGroups {
 public:
  /// Until it is built, all faces are one group.
  void Build(const QORPolyBody& body);

  int GetNbGroups() const { return _nbGroups; }
  /// From 0, in the order of the groups' first faces.
  int GetGroup(const QORPolyFace& face) const;

 private:
  int _nbGroups = 1;
  std::vector<int> _groups;  ///< of each face, by its position
};
