/*
 * Runs a boolean of two bodies, or a union of more, on their triangles and turns the outcome back
 * into a body. The operands are brought into the frame of the first and flattened, and a pipeline
 * combines their triangles. Its callback sorts what is left into one record per operand face and
 * may refuse the result by throwing. Faces that were touched are then split into connected pieces,
 * from which the body is built. The lookup of triangles by bar rests on the corners gathered in
 * the callback, so these must stay as they are afterwards.
 */
#include "QORPolyBodyGriddedBoolean.h"

#include <algorithm>
#include <optional>
#include <set>

#include "DirectBooleanRecords.h"
#include "PolyBoolean3DMeshWriter.h"
#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPipeline.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyStoppableStep.h"
#include "QORExpRounding.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyMeshArrangement.h"
#include "QORPolySubMesh.h"

namespace Poly::DirectBoolean {

namespace {

/// A copy in another place, or the body itself if it stands where it has to and nobody can edit its meshes.
zul::SharedPtr<const QORPolyBody> Place(const QORPolyBody& body, const QORMathTransformation* placement) {
  const auto isFrozen = [](const QORPolyFace* face) { return IsFrozen(face->GetSurface()); };
  // Whole faces keep their mesh in the result, so a body with an editable mesh is copied even if
  // it need not move.
  if (!placement && std::ranges::all_of(body.GetFaces(), isFrozen)) return &body;
  const auto copy = QORPolyBodyCopier(QORPolyBodyCopier::Compact).DoCopy(body, placement);
  if (!copy) ThrowExceptionHR(E_INVALIDARG);
  return copy.get();
}

// Makes a record for each face of each operand and returns, by triangle, the place of its record.
// With 6 faces in the first operand, the second starts at 6 and its face 2 has record 8.
std::vector<int> AddFaceRecords(Records& records) {
  std::vector<int> faces;  // by triangle of all operands
  for (const int operand : records.ListOperands()) {
    const int first = records.firstFaces.emplace_back(static_cast<int>(records.faces.size()));
    for (QORPolyFace* const face : records.bodies[operand]->GetFaces()) {
      FaceRecord& record = records.faces.emplace_back();
      record.face = face;
      record.operand = operand;
      record.place = static_cast<int>(records.faces.size()) - 1 - first;
    }
    for (const int place : records.flat[operand]->origins) faces.push_back(first + place);
  }
  return faces;
}

/// What tells the sides of a triangle's face apart: connected triangles with the same number are one piece.
int GetSideNumber(const Boolean3D::Boundary::Triangle& triangle) {
  // Packs both values into one number: shell 3, turned, gives 7, from which the two functions
  // below get back 7 / 2 = 3 and an odd remainder.
  return 2 * triangle.shell + triangle.isTurned;
}
int GetShell(int side) { return side / 2; }
bool IsTurned(int side) { return side % 2 != 0; }

/// Sorts the triangles of a result into the face records. Returns their side numbers, by triangle of the
/// mesh. `isMirrored`: by operand, whether its placement mirrors it.
std::vector<int> SortTriangles(const Boolean3D::Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                               const std::vector<int>& numbers, const std::vector<int>& copied,
                               const std::vector<bool>& isMirrored, Records& records) {
  const MeshArrangement::MeshAccess& input = arrangement.GetTriangles();
  // Running totals: operands of 12 and 20 triangles give 0, 12, 32.
  std::vector<int> firstTriangles{0};  // by operand
  for (const auto& flat : records.flat) {
    firstTriangles.push_back(firstTriangles.back() + static_cast<int>(flat->origins.size()));
    records.vertices.emplace_back(flat->mesh->GetMaxVertexIndex() + std::size_t{1});
  }
  records.corners.reserve(records.mesh->GetNbTriangles());
  records.origins.reserve(records.corners.capacity() + 1);
  // Triangles of the mesh count from 1, so entry 0 is filled with a dummy. The corners have no
  // such entry and are read at the number less one.
  records.origins.assign(1, -1);
  records.sources.assign(1, -1);
  std::vector<int> sides{-1};
  // Starts with all triangles of each face and counts down those that come back whole.
  std::vector<int> nbMissing(records.faces.size());  // whole triangles, by record
  for (const int operand : records.ListOperands())
    for (const int place : records.flat[operand]->origins) ++nbMissing[records.firstFaces[operand] + place];

  for (std::size_t i = 0; i < numbers.size(); ++i) {
    // Triangles without a number are not in the mesh. The entries below are appended, so the other
    // numbers have to rise one by one from 1.
    if (numbers[i] == 0) continue;
    const Boolean3D::Boundary::Triangle& triangle = boundary.triangles[i];
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(triangle.piece);
    const int origin = piece.origin, place = input.faces[origin];
    std::array<int, 3>& corners = records.corners.emplace_back();
    ThrowIfFailed(records.mesh->GetTriangle(numbers[i], corners.data()));
    records.origins.push_back(place);
    sides.push_back(GetSideNumber(triangle));
    FaceRecord& record = records.faces[place];
    // The copied number counts through all operands. With 12 triangles in the first, 15 is
    // triangle 3 of the second; its flat mesh counts from 1, hence the added one below.
    const int source = copied[origin] - firstTriangles[record.operand];
    records.sources.push_back(source);
    // The first triangle of a face sets its shell and direction. A later one that differs does not
    // count as whole, so the face will be split.
    if (record.shell < 0) {
      record.shell = triangle.shell;
      record.isTurned = triangle.isTurned;
    }
    // A turned triangle has its corners 1 and 2 exchanged, so 0, 1, 2 map to 0, 2, 1.
    const auto cornerOf = [&](int k) { return k > 0 && triangle.isTurned ? 3 - k : k; };
    bool isWhole =
        arrangement.IsWhole(piece) && record.shell == triangle.shell && record.isTurned == triangle.isTurned;
    // An uncut triangle may still have had a corner moved, so the positions must be exactly those
    // of the input.
    for (int k = 0; isWhole && k < 3; ++k)
      isWhole = boundary.points[triangle.corners[cornerOf(k)]] == input.Corner(origin, k);
    if (!isWhole) continue;
    --nbMissing[place];
    std::array<int, 3> vertices;
    ThrowIfFailed(records.flat[record.operand]->mesh->GetTriangle(source + 1, vertices.data()));
    // The flat mesh holds the triangle as it was before the placement; a mirrored one has to be
    // read with corners 1 and 2 exchanged to match the input.
    if (isMirrored[record.operand]) std::swap(vertices[1], vertices[2]);
    for (int k = 0; k < 3; ++k) records.vertices[record.operand][vertices[k]] = corners[cornerOf(k)];
  }
  for (std::size_t place = 0; place < records.faces.size(); ++place) {
    FaceRecord& record = records.faces[place];
    const bool canKeepMesh = !record.isTurned || !QORPolySubMesh::Cast(record.face->GetSurface());
    // A face without any triangle in the result may also have none missing; the test of the shell
    // keeps it from passing as whole.
    record.isWhole = nbMissing[place] == 0 && record.shell >= 0 && canKeepMesh;
  }
  // A second pass is needed because a face is known to be whole only after its last triangle.
  // Going upwards keeps the lists ascending.
  for (int triangle = 1; triangle < std::ssize(records.origins); ++triangle)
    if (FaceRecord& record = records.faces[records.origins[triangle]]; !record.isWhole)
      record.triangles.push_back(triangle);
  return sides;
}

/// Gives every connected piece of a face but the first a record of its own. A piece ends where more than two
/// triangles meet, and never has two of them on the same side of a bar. `pieces` is by triangle, and gets the
/// places of the records, counted from 1.
void SplitIntoPieces(Records& records, const MeetingTriangles& bars, const std::vector<int>& sides, int place,
                     std::vector<int>& pieces, QORPolyBodyGriddedBoolean::FaceSplitListener* listener) {
  // The list is taken out and used as a queue that grows during the loop, which therefore goes by
  // index.
  std::vector<int> seeds = std::exchange(records.faces[place].triangles, {});
  int current = -1;
  for (std::size_t s = 0; s < seeds.size(); ++s) {
    if (pieces[seeds[s]] != 0) continue;
    // The first piece stays in the record of the face, so records of operand faces never change
    // their places.
    if (current < 0) {
      current = place;
    } else {
      // Called when a further piece is about to begin, with the number of the one just finished.
      if (listener) listener->ReactToSplitFace(*records.mesh, current + 1, pieces);
      current = static_cast<int>(records.faces.size());
      // The copy is for the face, operand and place; shell, direction and triangles are set anew
      // once the piece is grown.
      records.faces.push_back(FaceRecord(records.faces[place]));
    }
    const int side = sides[seeds[s]];
    std::vector<int> grown, waiting{seeds[s]};
    std::set<std::pair<int, int>> forks;  // bars at which more than two triangles meet, as they turn
    pieces[seeds[s]] = current + 1;
    while (!waiting.empty()) {
      const int triangle = waiting.back();
      waiting.pop_back();
      const std::array<int, 3>& corners = records.corners[triangle - 1];
      int neighbours[3];
      bool fits = true;
      for (int k = 0; k < 3; ++k) {
        // The triangle itself is among those counted, so exactly two means one plain neighbour to
        // grow into.
        int nbAround = 0;
        bars.ForEach(corners[k], corners[(k + 1) % 3], [&](int other) {
          ++nbAround;
          if (other != triangle) neighbours[k] = other;
        });
        if (nbAround == 2) continue;
        neighbours[k] = 0;
        // A triangle already in the piece runs through this fork in the same direction, so both
        // would lie on the same side of the bar.
        fits = fits && !forks.contains({corners[k], corners[(k + 1) % 3]});
      }
      // The triangle is released and becomes a seed for a later piece. A seed itself always fits,
      // because no forks are known when it is taken first, so each new piece uses up at least one
      // triangle.
      if (!fits) {
        pieces[triangle] = 0;
        seeds.push_back(triangle);
        continue;
      }
      grown.push_back(triangle);
      for (int k = 0; k < 3; ++k) {
        const int next = neighbours[k];
        if (next == 0) {
          forks.emplace(corners[k], corners[(k + 1) % 3]);
        } else if (pieces[next] == 0 && records.origins[next] == place && sides[next] == side) {
          // Marked when it is queued, not when it is taken, so that two neighbours cannot queue it
          // twice.
          pieces[next] = current + 1;
          waiting.push_back(next);
        }
      }
    }
    std::sort(grown.begin(), grown.end());
    // Points the triangles to the record of their own piece, so that a bar between two pieces is
    // seen as one between different faces.
    for (const int triangle : grown) records.origins[triangle] = current;
    FaceRecord& record = records.faces[current];
    record.shell = GetShell(side);
    record.isTurned = IsTurned(side);
    record.triangles = std::move(grown);
  }
}

/// Each bar is run through as often one way as the other.
bool IsClosed(const Records& records, const MeetingTriangles& bars) {
  return std::ranges::all_of(records.corners, [&](const std::array<int, 3>& own) {
    for (int k = 0; k < 3; ++k) {
      const int a = own[k], b = own[(k + 1) % 3];
      // Each triangle adds 1 if it runs from a to b and takes 1 away otherwise. Two each way give
      // 0, while a bar with a single triangle gives 1 and fails.
      int balance = 0;
      bars.ForEach(a, b, [&](int triangle) {
        const auto& [i, j, l] = records.corners[triangle - 1];
        balance += (i == a && j == b) || (j == a && l == b) || (l == a && i == b) ? 1 : -1;
      });
      if (balance != 0) return false;
    }
    return true;
  });
}

/// Returns true if two faces have cut each other although they lie in one plane but for rounding. Slivers of
/// both are then in the result.
bool HaveFlatFacesCutEachOther(const Boolean3D::Boundary& boundary,
                               const QORPolyMeshArrangement& arrangement) {
  const MeshArrangement::MeshAccess& input = arrangement.GetTriangles();
  struct Side {
    int low, high, origin;
    auto operator<=>(const Side&) const = default;
  };
  std::vector<int> pieces;  // each once, though several triangles may come from it by now
  for (const Boolean3D::Boundary::Triangle& triangle : boundary.triangles)
    if (!arrangement.IsWhole(arrangement.GetPiece(triangle.piece))) pieces.push_back(triangle.piece);
  std::ranges::sort(pieces);
  pieces.erase(std::unique(pieces.begin(), pieces.end()), pieces.end());
  std::vector<Side> sides;
  for (const int number : pieces) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(number);
    for (int k = 0; k < 3; ++k) {
      // Ordered ends make the sides of different pieces on one bar sort next to each other.
      const auto [low, high] = std::minmax<int>(piece.corners[k], piece.corners[(k + 1) % 3]);
      sides.push_back({low, high, piece.origin});
    }
  }
  std::ranges::sort(sides);

  const auto getNormal = [&](int triangle) {
    const QORMathPoint& corner = input.Corner(triangle, 0);
    return ((input.Corner(triangle, 1) - corner) ^ (input.Corner(triangle, 2) - corner)).Normalized();
  };
  // Tells whether the bar runs through the inside of the triangle. The pieces of a triangle are
  // numbered in a row, and two of them have a bar in common only if the triangle goes on beyond
  // it.
  const auto goesOnBeyond = [&](const Side& side) {
    int nbPieces = 0;
    for (int i = arrangement.GetFirstPiece(side.origin); i < arrangement.GetFirstPiece(side.origin + 1);
         ++i) {
      const auto& [a, b, c] = arrangement.GetPiece(i).corners;
      nbPieces += (a == side.low || b == side.low || c == side.low) &&
                  (a == side.high || b == side.high || c == side.high);
    }
    return nbPieces == 2;
  };
  const auto isSameBar = [](const Side& a, const Side& b) { return a.low == b.low && a.high == b.high; };
  for (std::size_t i = 1; i < sides.size(); ++i) {
    const Side &a = sides[i - 1], &b = sides[i];
    // Exactly two sides share the bar: they are equal, and neither the side before nor the one
    // after belongs to it. The tests of the index keep the look at both within the list.
    const bool areAlone = isSameBar(a, b) && (i == 1 || !isSameBar(sides[i - 2], a)) &&
                          (i + 1 == sides.size() || !isSameBar(b, sides[i + 1]));
    // The length of the cross product of two unit normals is the sine of their angle, so faces
    // that look in opposite directions count as lying in one plane too.
    if (areAlone && input.faces[a.origin] != input.faces[b.origin] &&
        (getNormal(a.origin) ^ getNormal(b.origin)).Norm() <= PolyOverlay::GetAngleOfRounding() &&
        goesOnBeyond(a) && goesOnBeyond(b))
      return true;
  }
  return false;
}

/// Returns true if triangles of two faces are folded onto each other but for rounding. So are the two sides
/// of a film, which stays where solids are cut along faces in one plane, or touch there.
bool HasFilm(const Records& records, const MeetingTriangles& bars) {
  const auto getPosition = [&](int point) {
    QORMathPoint position;
    ThrowIfFailed(records.mesh->GetVertexPosition(point, position));
    return position;
  };
  // Compares the directions from the bar to the third corner of each triangle. Triangles that
  // continue each other flatly give opposite directions and a product of -1; folded ones give
  // about 1 and a cross product near 0.
  const auto areFolded = [&](int triangle, int other, int a, int b) {
    const QORMathPoint start = getPosition(a);
    const QORMathVector bar = (getPosition(b) - start).Normalized();
    const auto getHeight = [&](const std::array<int, 3>& corners) {
      // Taking both ends from the sum leaves the third corner: 4, 9, 6 with the bar 4, 6 gives 19
      // - 10 = 9.
      const int apex = corners[0] + corners[1] + corners[2] - a - b;
      const QORMathVector side = getPosition(apex) - start;
      // Removes the part along the bar, so that only the direction at right angles to it is
      // compared.
      return (side - bar * (side * bar)).Normalized();
    };
    const QORMathVector first = getHeight(records.corners[triangle - 1]),
                        second = getHeight(records.corners[other - 1]);
    return first * second > 0 && (first ^ second).Norm() <= PolyOverlay::GetAngleOfRounding();
  };
  for (int triangle = 1; triangle < std::ssize(records.origins); ++triangle) {
    const std::array<int, 3>& corners = records.corners[triangle - 1];
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      int nbAround = 0, other = 0;
      bars.ForEach(a, b, [&](int next) {
        ++nbAround;
        // Of two triangles the higher one finds itself here, and its operand is then the same, so
        // each pair is tested once, from the lower one.
        other = std::max(other, next);
      });
      const auto getOperand = [&](int t) { return records.faces[records.origins[t]].operand; };
      if (nbAround == 2 && getOperand(other) != getOperand(triangle) && areFolded(triangle, other, a, b))
        return true;
    }
  }
  return false;
}

/// Returns true if only the faces of an operand could tell which of its volumes lie in which part of the
/// result, and some are missing there.
bool LosesVolumes(int operand, const Records& records, const Boolean3D::Boundary& boundary,
                  const QORPolyMeshArrangement& arrangement) {
  const auto nbParts = std::ranges::count(boundary.parts, true, &Boolean3D::Boundary::Part::isInside);
  const std::span<QORPolyVolume* const> volumes = records.bodies[operand]->GetVolumes();
  if (records.operation == QORPolyBoolean::eBooleanUnion) {  // each volume lies in one part
    // A face has a shell as soon as one of its triangles is in the result, and through it the part
    // that its volume went to can be told.
    const auto hasFace = [&](const QORPolyVolume* volume) {
      return std::ranges::any_of(volume->GetFaceUses(), [&](const QORPolyVolume::FaceUse& use) {
        return records.faces[records.GetRecord(operand, *use.face)].shell >= 0;
      });
    };
    // With one part there is nothing to choose, as all volumes lie in it.
    return nbParts > 1 && !std::ranges::all_of(volumes, hasFace);
  }
  // Each part lies in one volume of the operand.
  if (volumes.size() < 2 || (operand > 0 && records.operation == QORPolyBoolean::eBooleanSubtraction))
    return false;
  // Collects the parts that are bounded by triangles of this operand. With three inner parts and
  // only two of them collected, the third has no face that names its volume.
  std::set<int> known;
  for (const Boolean3D::Boundary::Triangle& triangle : boundary.triangles)
    if (const int origin = arrangement.GetPiece(triangle.piece).origin;
        !triangle.IsGone() && records.faces[arrangement.GetTriangles().faces[origin]].operand == operand)
      known.insert(boundary.shells[triangle.shell].inside);
  return std::ssize(known) < nbParts;
}

/// Returns true if the result does not tell all cells of the operands from which its own ones come.
bool LosesOrigins(const Records& records, const Boolean3D::Boundary& boundary,
                  const QORPolyMeshArrangement& arrangement) {
  // Where triangles lie on each other, only one of them is known.
  const auto hasOneOrigin = [&](const Boolean3D::Boundary::Triangle& triangle) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(triangle.piece);
    const WindingPair own = arrangement.GetTriangles().multiplicities[piece.origin];
    // The multiplicity of a piece differs from that of its origin when further triangles lie on
    // it; the sign only tells the direction.
    return piece.multiplicity == own || piece.multiplicity == own * -1;
  };
  return !std::ranges::all_of(boundary.triangles, hasOneOrigin) ||
         std::ranges::any_of(records.ListOperands(), [&](int operand) {
           return LosesVolumes(operand, records, boundary, arrangement);
         });
}

}  // namespace

}  // namespace Poly::DirectBoolean

QORPolyBodyGriddedBoolean::QORPolyBodyGriddedBoolean(const QORPolyBody& first,
                                                     const QORMathTransformation* firstTransformation,
                                                     const QORPolyBody& second,
                                                     const QORMathTransformation* secondTransformation)
    : _operands{{const_cast<QORPolyBody*>(&first), firstTransformation, 0},
                {const_cast<QORPolyBody*>(&second), secondTransformation, 1}} {}

// Switches to the stricter mode in which a result must be closed and an empty one gives no body.
// With the second flag, doubtful results are refused as well, so that the caller can tell from the
// code that it got none.
void QORPolyBodyGriddedBoolean::ReplaceOverlay(bool withVolumes, bool refusesDoubt) {
  _refusesDoubt = refusesDoubt;
  _replacesOverlay = true;
  _withVolumes = withVolumes;
}

// Returns a code and, on success, a body that the caller owns. The result can be null with S_OK
// when an overlay is replaced and nothing is left.
HRESULT QORPolyBodyGriddedBoolean::Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                                       QORPolyBodyNaryObserver* observer) const {
  result = nullptr;
  // The range test relies on the order of the enumerators from union to subtraction. More than two
  // operands can only be united.
  if (operation < QORPolyBoolean::eBooleanUnion || operation > QORPolyBoolean::eBooleanSubtraction ||
      (_operands.size() > 2 && operation != QORPolyBoolean::eBooleanUnion))
    return E_FAIL;
  // Nobody hears of a result in place of an overlay's that is refused before its body begins.
  bool hasBegun = false;
  // Safe to call again: the flag lets only the first call through. It is needed because Combine
  // calls it in both modes.
  const auto begin = [&] {
    if (observer && !std::exchange(hasBegun, true)) observer->Begins(_operands);
  };
  if (!_replacesOverlay) begin();
  // Failures become codes inside the step, so exceptions of this type do not leave it.
  const HRESULT code = Poly::RunStoppably(_progress.get(), [&](QORProgressCallback* progress) {
    try {
      zul::SharedPtr<QORPolyBody> body = Combine(operation, observer, begin, progress);
      result = body.Detach();
      return S_OK;
    } catch (const Poly::ExceptionHR& failure) {
      return failure.code;
    }
  });
  if (observer && result) observer->Result(result, _operands[0].transformation);
  // The flag is set only if there is an observer, so it needs no test of its own, and each
  // beginning gets its end, after failures too.
  if (hasBegun) observer->Ends(code);
  return code;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyGriddedBoolean::Combine(QORPolyBoolean::BooleanOperation operation,
                                                               QORPolyBodyNaryObserver* observer,
                                                               const std::function<void()>& begin,
                                                               QORProgressCallback* progress) const {
  using namespace Poly::DirectBoolean;
  using namespace Poly::Boolean3D;
  // A callback that returns false stops the work through an exception, which Run turns into
  // E_ABORT.
  const auto report = [progress](double done) {
    if (progress && !progress->SetProgress(done, 100)) Poly::ThrowExceptionHR(E_ABORT);
  };
  const QORExpRounding nearest;
  Records records;
  records.replacesOverlay = _replacesOverlay;
  records.withVolumes = _withVolumes;
  records.operation = operation;
  records.operands = _operands;
  std::vector<std::unique_ptr<QORMathTransformation>> placements;
  std::vector<bool> isMirrored;
  for (const QORPolyBodyOperandInfo& operand : _operands) {
    const auto& placement = placements.emplace_back(
        PolyOverlay::NewRelativeTransformation(_operands[0].transformation, operand.transformation));
    isMirrored.push_back(placement && placement->IsReflection());
    // The body here is the moved copy, whereas the flat mesh of a moved operand comes from the
    // unmoved one. Places of faces connect the two, so the copy has to keep their order.
    records.bodies.push_back(Place(*operand.body, placement.get()));
    // The boolean places the operands itself, so that it sees of how many digits their coordinates are.
    records.flat.push_back(FlatBody::Of(placement ? *operand.body : *records.bodies.back()));
  }
  report(10);

  Operands operands(*records.mesh, Poly::AllThreads);
  const bool areMany = _operands.size() > 2;
  if (areMany)
    for (const int i : records.ListOperands())
      operands.CopySolid(*records.flat[i]->mesh, placements[i].get(), i + 1);
  else
    operands.CopyMeshes(*records.flat[0]->mesh, nullptr, *records.flat[1]->mesh, placements[1].get());
  // The list goes by triangle through the operands in order, the same order in which their meshes
  // were copied above.
  operands.SetFaces(AddFaceRecords(records));
  std::vector<int> sides;
  // Filled in the callback, because it needs the corners of the finished result when it is made.
  std::optional<MeetingTriangles> bars;
  Pipeline pipeline(operands, 0.0, Poly::AllThreads);
  // Runs while the boundary and the arrangement are at hand; what is needed later is copied into
  // the records. The sorting comes first, as all checks read the records.
  const auto finish = [&](const Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                          const MeshWriter& writer) {
    sides =
        SortTriangles(boundary, arrangement, writer.GetTriangleNumbers(),
                      operands.ListCopiedTriangles(arrangement.GetTriangles().Size()), isMirrored, records);
    records.shells = boundary.shells;
    records.parts = boundary.parts;
    bars.emplace(records);
    if (_replacesOverlay && !IsClosed(records, *bars)) Poly::ThrowExceptionHR(E_FAIL);
    // The refusals happen before the observer hears of a beginning, so a caller can fall back
    // without a trace. Doubtful geometry gives E_FAIL, lost origins E_NOTIMPL.
    if (_refusesDoubt && (HaveFlatFacesCutEachOther(boundary, arrangement) || HasFilm(records, *bars)))
      Poly::ThrowExceptionHR(E_FAIL);
    if (_refusesDoubt && LosesOrigins(records, boundary, arrangement)) Poly::ThrowExceptionHR(E_NOTIMPL);
  };
  if (_secondIsSheet)
    pipeline.Split(/*inFront=*/operation == QORPolyBoolean::eBooleanSubtraction, finish);
  else
    pipeline.Combine(*(areMany ? Pipeline::NewUnionOfManyRule() : Pipeline::NewRule(operation)), finish);
  report(80);

  begin();
  // Leaves after the beginning was announced, so an observer hears a beginning and an end but no
  // result.
  if (_replacesOverlay && records.corners.empty()) return nullptr;
  std::vector<int> pieces(records.origins.size());
  // Fixed before the loop, because splitting appends records, and those are single pieces already.
  const int nbFaces = static_cast<int>(records.faces.size());
  for (int place = 0; place < nbFaces; ++place)
    if (!records.faces[place].isWhole) SplitIntoPieces(records, *bars, sides, place, pieces, _listener);
  const zul::SharedPtr<QORPolyBody> body = BuildBody(records, *bars, observer);
  report(100);
  return body;
}
