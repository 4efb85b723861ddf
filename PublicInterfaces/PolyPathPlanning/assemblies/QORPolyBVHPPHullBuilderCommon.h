#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORMathBox.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBVHTreeSet.h"

class QORSoftwareConfiguration;

/// The steps from bodies to coarse closed hulls on a grid of voxels.
class QOR_EXPORT QORPolyBVHPPHullBuilderCommon {
 public:
  using BodyList = std::vector<std::pair<zul::SharedPtr<QORPolyBody>, QORMathTransformation>>;
  /// The objects that each hull stands for, by its number.
  using GroupMap = std::map<int, std::vector<int>>;
  /// How the bodies of one hull are split into clusters that are built side by side.
  struct ClusteringOptions {
    int method = 0;          ///< 1 dealt in turn, 2 by their triangles, 3 by their places; else not at all
    int nbCluster = -1;      ///< twice the cores unless above 0
    bool mergeHulls = true;  ///< else each cluster gives a face of its own
  };

  virtual ~QORPolyBVHPPHullBuilderCommon() = default;
  /// Sets the number of threads. Unless it is above 0, all cores but one work.
  void SetNbThread(int count) { nbThread = count; }
  void SetClusteringOptions(const ClusteringOptions& options) { clusteringOptions = options; }
  /// Always returns 0, since each hull has a size of its own.
  double GetLastVoxelSizeUsed() const { return 0; }

  /// If there are no groups, makes one of all objects under the number of the first.
  static void AutoGroupHull(const QORBVHTreeSet& treeSet, GroupMap& groups);
  /// Returns a hull for each group that has bodies, in the frame that `GetHullPosition` gives.
  static std::map<int, zul::SharedPtr<QORPolyBody>> MakeHullBVHSet(
      const QORPolyBodyBVHTreeSet& treeSet, double voxelSize, unsigned long& oOriginalTriangles,
      unsigned long& oHullTriangles, GroupMap groups, int nbThread, const QORMathBox* userFilterBox,
      double offset, ClusteringOptions options);
  /// Returns the position of the object with the hull's number or, without one, of the first object. So a
  /// hull stands where its objects do, in a scene and in a moving part alike.
  static QORMathTransformation GetHullPosition(const QORBVHTreeSet& treeSet, int key);
  /// Returns the hull of some bodies, or null without bodies and after a failure. The grid covers the bodies,
  /// or else the filter box. Unless the size of the voxels is above 0, twenty of them make its diagonal; a
  /// size that gives more than 16 million is raised.
  static zul::SharedPtr<QORPolyBody> MakeHull(const BodyList& bodies, double voxelSize,
                                              unsigned long& oOriginalTriangles,
                                              unsigned long& oHullTriangles, int nbThread,
                                              const QORMathBox* userFilterBox, double offset,
                                              ClusteringOptions options);
  /// Returns the hull on a given grid.
  static zul::SharedPtr<QORIPolyMesh> DoHull(const BodyList& bodies, QORMathBox box, int nx, int ny, int nz,
                                             int nbThread, unsigned long& oOriginalTriangles,
                                             unsigned long& oHullTriangles, QORSoftwareConfiguration&);

  // These write files for looking into faults. The name of their folder has a slash at its end.
  static void DumpPoly(const QORPolyBody& body, std::string path);
  static void DumpPoly(QORIPolyMesh& mesh, std::string path);
  static std::string TZQPathName();
  static int NBRun;  ///< how many descriptions of runs were written

 protected:
  QORPolyBVHPPHullBuilderCommon() = default;
  QORPolyBVHPPHullBuilderCommon(const QORPolyBVHPPHullBuilderCommon&) = default;
  QORPolyBVHPPHullBuilderCommon& operator=(const QORPolyBVHPPHullBuilderCommon&) = default;

  int nbThread = -1;
  ClusteringOptions clusteringOptions;
};
