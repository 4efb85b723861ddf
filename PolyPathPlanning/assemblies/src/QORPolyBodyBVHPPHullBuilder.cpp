/*
 * Replaces the objects of a tree set by one hull per group, and gives the new set back only if it
 * is light enough to be worth using. Run settles the groups, has the hulls built in their own
 * frames, places them again and finally compares the triangle counts. When an environment variable
 * asks for it, the input is first written as a JSON description with one file per body, numbered
 * through the shared NBRun.
 */
#include "QORPolyBodyBVHPPHullBuilder.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <locale>
#include <memory>

#include "PolyPlacedBodies.h"
#include "QORGetEnv.h"
#include "QORPolyPPReport.h"

using Builder = QORPolyBodyBVHPPHullBuilder;

namespace {

/// Writes each item, and commas between them.
template <class Range, class Write>
void WriteList(std::ostream& out, const Range& items, const Write& write) {
  const char* separator = "";
  for (const auto& item : items) {
    // exchange hands out the old separator, which is empty for the first item and a comma from
    // then on. An empty range writes nothing, so the JSON list around it stays valid.
    out << std::exchange(separator, ",");
    write(item);
  }
}

// An id without an object is still written, with an empty list of bodies.
void DescribeObject(std::ostream& out, const QORBVHTreeSet& treeSet, int id, const std::string& folder) {
  Builder::BodyList bodies;
  if (const QORBVHNodeConst* node = treeSet.GetObjectNode(id))
    Poly::Planning::CollectTreeBodies(*treeSet.GetTree(*node), bodies);
  out << "\n{ \"id\":" << id << ", \"bodies\":[";
  int index = 0;
  WriteList(out, bodies, [&](const auto& placed) {
    std::string name = folder + "bodyID" + std::to_string(id) + "_nb" + std::to_string(index++) + ".poly";
    Builder::DumpPoly(*placed.first, name);
    // A backslash would begin an escape in a JSON string. The body has been written by now, so its
    // file keeps the path in its first form.
    std::replace(name.begin(), name.end(), '\\', '/');
    out << "\n{ \"polybody\":\"" << name << "\",\n\t\"Transformation\":[";
    // Matrix rows count from 1 and the components of the vector from 0. The 16 numbers go row by
    // row with the translation at the end of each row: a pure shift by (5, 6, 7) gives 1,0,0,5,
    // 0,1,0,6, 0,0,1,7, 0,0,0,1.
    for (int row = 0; row < 3; ++row) {
      const QORMathVector turn = placed.second.GetMatrix().GetRow(row + 1);
      out << turn.x << ',' << turn.y << ',' << turn.z << ',' << placed.second.GetVector()[row] << ',';
    }
    out << "0,0,0,1]}";
  });
  out << "\n]}";
}

void DescribeRun(const QORBVHTreeSet& treeSet, double voxelSize, double ratio,
                 const Builder::GroupMap& groups, const QORMathBox* filter, double offset) {
  const std::string folder = Builder::TZQPathName();
  // With an error code the call does not throw. If the folder cannot be made, the stream does not
  // open and the run goes on without a description.
  std::error_code ignored;
  std::filesystem::create_directories(folder, ignored);
  std::ofstream out(folder + "QORPolyBVHPPHullBuilderCommon" + std::to_string(Builder::NBRun++) + ".json");
  // A global locale could otherwise write decimal commas or group digits, which would break the
  // JSON numbers.
  out.imbue(std::locale::classic());
  out << "{\n\t\"Operator\":\"QORPolyBodyBVHPPHullBuilder\",\n\t\"voxelSize\":" << voxelSize
      << ",\n\t\"ratioToUseHull\":" << ratio << ",\n\t\"idToGroupInHull\":[";
  WriteList(out, groups, [&](const auto& group) {
    out << "\n{ \"id\":" << group.first << ",\"group\":[";
    WriteList(out, group.second, [&](int id) { out << id; });
    out << "]}";
  });
  out << "\n],\n\t\"OffsetToApply\":" << offset;
  if (filter) {
    const QORMathPoint &low = filter->GetLow(), &high = filter->GetHigh();
    out << ",\n\t\"UserFilterBox\":{\n\t\t\"Low\":[" << low.x << ',' << low.y << ',' << low.z
        << " ],\n\t\t\"High\":[" << high.x << ',' << high.y << ',' << high.z << " ]\n\t}";
  }
  out << ",\n\"bvhtree\":[";
  WriteList(out, treeSet.GetObjectIds(), [&](int id) { DescribeObject(out, treeSet, id, folder); });
  out << "]\n}\n";
}

}  // namespace

// The caller owns the returned set. Null means either that a hull could not be made or that the
// hulls have too many triangles; the caller cannot tell which.
QORPolyBodyBVHTreeSet* Builder::Run(const QORPolyBodyBVHTreeSet& treeSet, double voxelSize,
                                    double ratioToUseHull, GroupMap groups, const QORMathBox* userFilterBox,
                                    double offsetToApply) {
  constexpr double UsualRatio = 0.05;
  // Comes before AutoGroupHull, so the description shows the groups as the caller gave them,
  // possibly none.
  if (QORGetEnv("QORPolyBodyBVHPPHullBuilderJSON"))
    DescribeRun(treeSet, voxelSize, ratioToUseHull, groups, userFilterBox, offsetToApply);
  // MakeHullBVHSet fills in only its own copy of the groups, and the loop below needs the same
  // keys.
  AutoGroupHull(treeSet, groups);
  unsigned long nbOriginal = 0, nbHull = 0;
  const auto hulls = MakeHullBVHSet(treeSet, voxelSize, nbOriginal, nbHull, groups, nbThread, userFilterBox,
                                    offsetToApply, clusteringOptions);
  auto result = std::make_unique<QORPolyBodyBVHTreeSet>();
  for (const auto& [key, ids] : groups) {
    // A group of which no object exists has nothing to replace, so its missing hull is no failure.
    if (std::none_of(ids.begin(), ids.end(), [&](int id) { return treeSet.GetObjectNode(id); })) continue;
    // A set that lacks a hull would let parts pass through its objects.
    const QORMathTransformation position = GetHullPosition(treeSet, key);
    if (!hulls.contains(key) || FAILED(result->AddPolyBody(key, *hulls.at(key), &position))) return nullptr;
  }

  if (ratioToUseHull < 0) ratioToUseHull = UsualRatio;
  if (const char* forced = QORGetEnv("PPForceMixedRatio")) {
    QORPolyPPReport::Write("PPForceMixedRatio detected will value '", forced, "' replace current ratio of ",
                           1 / ratioToUseHull, "\n");
    // The variable counts the other way round, in original triangles per hull triangle: 20 becomes
    // a ratio of 0.05.
    ratioToUseHull = 1 / std::stod(forced);
  }
  QORPolyPPReport::Write("Hulls of ", nbHull, " triangles for ", nbOriginal, ", ratio ",
                         nbHull ? 1.0 * nbOriginal / nbHull : -1.0, "\n");
  // With 1000 original triangles and a ratio of 0.05, hulls of 50 triangles are still accepted and
  // hulls of 51 are dropped.
  return nbHull > nbOriginal * ratioToUseHull ? nullptr : result.release();
}
