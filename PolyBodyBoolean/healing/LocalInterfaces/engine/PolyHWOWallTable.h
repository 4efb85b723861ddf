#pragma once

#include <limits>
#include <map>
#include <utility>
#include <vector>

namespace Poly::HWO {

/// Space as the surface of a body divides it: the volumes, and the walls between them. This is all that
/// `FindSolids` knows, so each situation can be tested without a mesh.
struct WallTable {
  /// All triangles that have the same two volumes on their sides, as areas.
  struct Wall {
    double telling = 0;  ///< of triangles that came in and tell by their turn on which side the solid is
    double silent = 0;   ///< of lids, since nobody knows which were meant, and where sheets cancel each other
    /// What tells, sorted by how much more often it encloses the volume with the higher number than the other
    /// one: 1 for a side of a plain solid with that number, -1 if the solid has the lower one.
    std::map<int, double> jumps = {};
    // Shares of what tells:
    double closed = 0;      ///< its sheet has no border
    double undecided = 0;   ///< its sheet turns both ways, so that the solid may be on either side
    double turnedOver = 0;  ///< it was turned over to agree with its sheet, which is open and proves nothing
    bool isDeclared = false;  ///< a volume that the body declares ends here
  };
  struct Volume {
    double size = std::numeric_limits<double>::infinity();  ///< tells flat ones from others
    bool isFilm = false;  ///< it only lies between sheets that coincide but for rounding
  };

  std::map<std::pair<unsigned, unsigned>, Wall> walls;  ///< by their two volumes, the lower number first
  std::vector<Volume> volumes;                          ///< by number; 1 is the outer one, 0 is none
  double rounding = 0;                                  ///< how far points may be off
};

struct SolidDecision {
  std::vector<int> enclosures;  ///< by volume, how often the surface encloses it: solid if more than 0
  /// The area around volumes that have become solid, but may have been cavities: most of their walls have
  /// solid on both sides, and were turned over.
  double buriedArea = 0;
};

/// Counts how often the surface encloses each volume: 0 times outside, and across each wall the jump is
/// added. Where triangles are missing or turned the wrong way, the walls of a volume contradict each other.
/// So each volume gets its number across one wall only. From outside inwards, that is
/// 1. the skin, if the volume lies between several others. The space between two decks of a ship does,
///    however low it is, but a recess lies in one solid;
/// 2. else, if the volume has no skin, a closed sheet. An open one, like a deck, encloses nothing;
/// 3. else the wall of which the largest area tells something, and the largest lid where none does.
///
/// Three things hold whatever the jumps say. Behind a skin that tells anything there is a solid, and behind
/// the skin of a declared volume, too. A film between volumes that are alike is like them.
SolidDecision FindSolids(WallTable table);

}  // namespace Poly::HWO
