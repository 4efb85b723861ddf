#pragma once

#include <functional>
#include <utility>
#include <vector>

class QORIPolyMesh;

namespace Poly::Remeshing {

/// The border of a mesh as it was at one time, for finding the stretch between two of its vertices.
class Border {
 public:
  using Bar = std::pair<int, int>;

  explicit Border(const QORIPolyMesh& mesh);

  /// Each has the mesh on its left; sorted.
  const std::vector<Bar>& GetBars() const { return _bars; }
  /// Returns the vertices along the border from `from` to `to`, both included, where all between them are
  /// passable; nothing when there is no such stretch.
  std::vector<int> FindStretch(int from, int to, const std::function<bool(int vertex)>& isPassable) const;

 private:
  std::vector<Bar> _bars;
};

}  // namespace Poly::Remeshing
