#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "PolySet.h"
#include "QORMathPoint.h"
#include "QORPolyBodyBarQueue.h"

class QORPolyBody;
class QORPolyBodyBarVertexDataComputer;
class QORProgressCallback;

/// Refines the meshes of a body by splitting bars, the greatest first, until none is left that its filters
/// accept. A bar on an edge is split in all faces of the edge; faces that are not editable stay as they are,
/// and so do their edges. Builders and operators make such faces, so:
///
///     Poly::SubstituteWithEditableGeometry(body);             // of QORPolyBodyEdits.h
///     QORPolyBodySplitRefiner(2.0, true, nullptr).Run(body);  // no bar is longer than 2 afterwards
///
/// Beside a long bar that may not be split, triangles could only get flatter for ever. So, when bars are
/// taken by length, the sides of a nearly flat triangle stay as well if its longest side stays.
///
/// The refiner holds a reference on all that it is given.
class QOR_EXPORT QORPolyBodySplitRefiner {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  /// Tells a filter whether another bar is locked.
  class QOR_EXPORT QORPolyIsBarLocked {
   public:
    virtual ~QORPolyIsBarLocked() = default;
    virtual bool operator()(const Bar_Data& /*bar*/) const { return false; }
  };

  /// Says which bars may wait in the queue (`IsCandidate`) and which may be split now. Factories hand one
  /// reference to the caller.
  class QOR_EXPORT Filter : public QORIPolyBodyBarCache::BarFilter {
   public:
    /// A filter that refuses may set `*remove` to ask that the bar leave the queue. The refiner drops every
    /// refused bar.
    virtual bool IsEligibleBarToSplit(const Bar_Data& bar, const QORPolyIsBarLocked& isLocked,
                                      bool* remove) = 0;
    virtual bool IsBarLocked(const Bar_Data& /*bar*/) { return false; }

    /// Accepts bars whose data exceed the square of the length: with a manager of lengths, longer bars.
    static Filter* CreateLengthFilter(double length);
    /// Accepts a bar while each vertex opposite to it has fewer neighbours than this.
    static Filter* CreateValenceFilter(int valence);
    /// Accepts a bar while each angle opposite to it is at least twice this one, in radians.
    static Filter* CreateAngleLockFilter(double angle);
    /// Locks the bars of the given faces, or of all other faces, with those on their edges.
    static Filter* CreateFacesLockFilter(const QORSetOfPtr& faces, bool lockGivenFaces);
    /// With `inside`, locks the bars that reach into none of the spheres (centre and radius); without, those
    /// that reach into one.
    static Filter* CreateSphereFilter(const std::vector<std::pair<QORMathPoint, double>>& spheres,
                                      bool inside);
    static Filter* CreateSphereFilter(double radius, const QORMathPoint& center, bool inside);
    /// Locks every bar that has the two vertex numbers of a bar in the cache, **whatever its cell**.
    static Filter* CreateBarLockFilter(QORIPolyBodyBarCache* bars);
  };

  /// Says which bar is the greatest and where it is split.
  class QOR_EXPORT BarDataManager : public QORIPolyBodyBarCache::BarDataManager {
   public:
    /// From the bar's first vertex, 0, to its second, 1.
    virtual double ComputeBestSplitRatio(const Bar_Data& /*bar*/) { return 0.5; }
    /// Whether `UpdateActiveBar` has to be called after each split.
    virtual bool IsUpdateRequired() { return false; }
    /// The new vertex is one of the bar's cell. The new bars are queued already.
    virtual HRESULT UpdateActiveBar(const Bar_Data& /*splitBar*/, int /*newVertex*/,
                                    QORIPolyBodyBarCache& /*cache*/) {
      return S_OK;
    }
    /// Chooses the bar to split. The iterator stands on the greatest bar that the filter accepts. Null ends
    /// the run.
    virtual Bar_Data* FindPriorityBar(QORPolyBodyBarQueue::Iterator greatest, Filter& /*filter*/) {
      return greatest.Get();
    }

    /// Takes the longest bar first and splits it in the middle. With one reference for the caller.
    static BarDataManager* CreateSplitMiddleDataManager();
  };

  /// Hears of each split. The answers are ignored, and the records hold only during the call.
  class QOR_EXPORT Observer : public QORPolyObserver<Observer> {
   public:
    virtual HRESULT PrepareToSplitBar(const Bar_Data& /*bar*/) { return S_OK; }
    /// The new bars are both halves, then one across each triangle that was cut.
    virtual HRESULT ReactToSplitBar(const Bar_Data& /*bar*/, const std::vector<Bar_Data*>& /*newBars*/) {
      return S_OK;
    }
  };

  /// Splits until no bar is longer than the length: in the middle, or else so that a bar falls into as few
  /// equal pieces as it can. Without a computer, the new vertices lie on the bars.
  QORPolyBodySplitRefiner(double length, bool splitInTheMiddle,
                          QORPolyBodyBarVertexDataComputer* computer = nullptr);
  /// Filter and computer may be null. It is up to the filters to end the run.
  QORPolyBodySplitRefiner(BarDataManager* manager, Filter* filter,
                          QORPolyBodyBarVertexDataComputer* computer);
  ~QORPolyBodySplitRefiner();
  QORPolyBodySplitRefiner(const QORPolyBodySplitRefiner&) = delete;
  QORPolyBodySplitRefiner& operator=(const QORPolyBodySplitRefiner&) = delete;

  void AddFilter(Filter* filter);
  void RemoveFilter(Filter* filter);
  void RegisterObserver(Observer* observer);
  void UnregisterObserver(Observer* observer);
  /// A refusal ends the run with S_OK.
  void SetProgressCallback(QORProgressCallback* callback);

  /// Refines the body in place. With a cache, which stays as it is, the run begins with its bars instead of
  /// all.
  ///
  /// S_FALSE when none of the faces is editable. E_INVALIDARG for a length that is not above 0, E_OUTOFMEMORY
  /// for one that asks for more than 50 million triangles, E_FAIL without a manager. After a later failure
  /// the splits before it stay done.
  HRESULT Run(QORPolyBody& body, QORIPolyBodyBarCache* bars = nullptr);

 private:
  class Impl;
  std::unique_ptr<Impl> _impl;
};
