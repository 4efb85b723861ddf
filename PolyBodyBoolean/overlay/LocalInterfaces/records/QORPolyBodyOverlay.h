#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayRecordPool.h"
#include "PolyOverlayRecords.h"
#include "PolyThreadMode.h"
#include "QORMathBox.h"
#include "QORResult.h"

struct QORPolyBodyOperandInfo;
namespace PolyOverlay {
struct ElementTables;
}

/// Two or more bodies laid over each other: the operands, their cells, the records of what touches what, and
/// those who want to hear of changes. Every stage of the engine works on this one object, which is always
/// held by a shared pointer. It takes no lock: only reading is safe on several threads.
///
/// Operations on records answer S_FALSE when there was nothing to do. An out-argument receives the stored
/// record, or null.
class QORPolyBodyOverlay {
 public:
  enum State : unsigned {
    AllPointsConformal = 0x1,  ///< the cached "yes" of AreAllPointsConformal
    IncidencesComplete = 0x2,  ///< from now on a new explicit bar or triangle first gets its tips
    VolumesKnown = 0x4,
    PatchesFrozen = 0x8,  ///< no more patches are accepted
    ExactPoints = 0x10,   ///< the faces carry exact points beside their rounded positions
  };

  /// `box` holds all operands, in the frame of the first. The arithmetic may be null.
  QORPolyBodyOverlay(std::shared_ptr<QORPolyBodyOverlayOptions> options, const QORMathBox& box,
                     std::shared_ptr<QORPolyExactArithmetic> arithmetic);
  QORPolyBodyOverlay(const QORPolyBodyOverlay&) = delete;
  QORPolyBodyOverlay& operator=(const QORPolyBodyOverlay&) = delete;
  /// Observers hear nothing of what ends here.
  ~QORPolyBodyOverlay();

  // ---- Options, arithmetic, state

  QORPolyBodyOverlayOptions& GetOptions() const { return *_options; }
  const std::shared_ptr<QORPolyBodyOverlayOptions>& GetSharedOptions() const { return _options; }
  /// Makes `options` the current ones until PopOptions.
  void PushOptions(std::shared_ptr<QORPolyBodyOverlayOptions> options);
  void PopOptions();
  /// Passes an error of QORPolyBodyOverlayDiagnosis on to the diagnosis of the options, if there is one.
  void ReportError(unsigned code) const;

  const QORMathBox& GetBox() const { return _box; }
  const std::shared_ptr<QORPolyExactArithmetic>& GetArithmetic() const { return _arithmetic; }
  /// True if the faces carry exact points. Whether there is a grid is the arithmetic's mode.
  bool IsExactArithmetic() const { return HasState(ExactPoints); }
  /// Gives every face a place for exact points, once.
  void SwitchToExactArithmetic();

  bool HasState(State state) const { return _state & state; }
  void SetState(State state, bool on) { _state = on ? _state | state : _state & ~state; }

  bool IsMultithreaded() const;
  Poly::ThreadMode GetThreadMode() const {
    return IsMultithreaded() ? Poly::AllThreads : Poly::CallingThread;
  }
  unsigned GetThreadCount() const;

  // ---- Operands

  /// Returns null for a body that is not valid, unless the options accept non-manifold elements.
  QORPolyOverlayOperand* AddOperand(QORPolyBody* body, const QORMathTransformation* transformation, int tag);
  QORPolyOverlayOperand* AddOperand(const QORPolyBodyOperandInfo& operand);
  /// Stops with E_FAIL at the first body that is refused; those before it stay, but get no cells.
  HRESULT AddOperands(std::span<const QORPolyBodyOperandInfo> operands);

  int GetNbOperands() const { return static_cast<int>(_operands.size()); }
  /// The operand with that index, counted from 0; null when there is none.
  QORPolyOverlayOperand* GetOperand(int index) const {
    return index >= 0 && index < GetNbOperands() ? _operands[index] : nullptr;
  }
  std::span<QORPolyOverlayOperand* const> GetOperands() const { return _operands; }
  /// True if a cell of some operand has been modified.
  bool HasTouchedOperand() const;
  /// Whether the winding numbers with respect to that operand are known on all triangles.
  bool IsOperandDone(int index) const { return _done[index]; }
  void SetOperandDone(int index, bool done) { _done[index] = done; }

  // ---- Cells

  // The operands call these. Each returns null for a null cell; a face must have a mesh.
  QORPolyOverlayVolume* CreateVolumeCell(QORPolyOverlayOperand* operand, QORPolyVolume* volume,
                                         QORPolyVolume* origin);
  QORPolyOverlayFace* CreateFaceCell(QORPolyOverlayOperand* operand, QORPolyFace* face, QORPolyFace* origin);
  QORPolyOverlayEdge* CreateEdgeCell(QORPolyOverlayOperand* operand, QORPolyEdge* edge, QORPolyEdge* origin);
  QORPolyOverlayVertex* CreateVertexCell(QORPolyOverlayOperand* operand, QORPolyVertex* vertex,
                                         QORPolyVertex* origin);
  /// Deletes the cell and clears the pointer. Its id is not used again.
  HRESULT RemoveCell(QORPolyOverlayCell*& cell);

  /// The highest id given to a cell so far. Ids start at 1.
  unsigned GetMaxCellId() const { return static_cast<unsigned>(_cells.size()); }
  /// Null for the id 0 and for a cell that was removed.
  QORPolyOverlayCell* GetCell(unsigned id) const { return id - 1 < _cells.size() ? _cells[id - 1] : nullptr; }
  /// Null when the cell is not a face.
  QORPolyOverlayFace* GetFace(unsigned id) const { return id - 1 < _faces.size() ? _faces[id - 1] : nullptr; }
  /// The number of cells of one dimension in all operands.
  unsigned GetNbCells(int dimension) const { return _nbCells[dimension]; }

  // ---- Elements

  /// Stores a copy of the prototype. An explicit element is attached to its cell; when the cell has one there
  /// already, nothing is stored and the answer is the cell's.
  HRESULT AddTip(const QORPolyOverlayTip& prototype, QORPolyOverlayTip*& tip);
  HRESULT AddTipFromCell(QORPolyOverlayCell* cell, int vertex, QORPolyOverlayTip*& tip);
  /// Returns S_FALSE, with that bar, when an implicit prototype's tips are already joined in its cell.
  HRESULT AddBar(const QORPolyOverlayBar& prototype, QORPolyOverlayBar*& bar);
  HRESULT AddBarFromCell(QORPolyOverlayCell* cell, int barIndex, QORPolyOverlayBar*& bar);
  HRESULT AddTriangle(QORPolyOverlayFace* face, int triangleIndex, QORPolyOverlayTriangle*& triangle);

  /// These remove all contacts on the element as well; a tip also takes its implicit bars along. The record
  /// stays readable: it is no longer live.
  HRESULT RemoveTip(QORPolyOverlayTip* tip);
  HRESULT RemoveBar(QORPolyOverlayBar* bar);
  HRESULT RemoveTriangle(QORPolyOverlayTriangle* triangle);
  HRESULT RemoveElement(QORPolyOverlayElement* element);
  /// Pass 0 removes the patches and what ties the element to other elements, but keeps its explicit links and
  /// its own contact; pass 1 removes all that is left.
  HRESULT RemoveElementContacts(QORPolyOverlayElement* element, int pass);

  /// The implicit tip has become that vertex of its cell. Fails when it has no explicit counterpart.
  HRESULT MakeTipExplicit(QORPolyOverlayTip* tip, int vertex);
  /// The implicit bar has become that bar of its cell. Fails when it has no explicit counterpart.
  HRESULT MakeBarExplicit(QORPolyOverlayBar* bar, int barIndex);
  /// Moves the tip; an explicit one moves its vertex in all cells that share it.
  HRESULT SetTipPosition(QORPolyOverlayTip* tip, const QORMathPoint& position);

  /// Returns the map from tips to their implicit bars, which is made on first need. It is null as long as
  /// there is no implicit tip.
  PolyOverlay::TipBarMap* GetTipBarMap();
  void ReleaseTipBarMap();
  /// Returns the implicit bar of `cell` between the two tips, in either order, or null.
  QORPolyOverlayBar* FindImplicitBar(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b,
                                     const QORPolyOverlayCell* cell);

  // ---- Contacts

  /// Stores a copy of the prototype, or returns S_FALSE with the point that has the same two supports.
  HRESULT AddPoint(const QORPolyOverlayPoint& prototype, QORPolyOverlayPoint*& point);
  /// Both ends must be stored points. Returns S_FALSE without a segment when they are the same, and S_FALSE
  /// with the equal segment when there is one, to which the prototype's multiplicity is then added.
  HRESULT AddSegment(const QORPolyOverlaySegment& prototype, QORPolyOverlaySegment*& segment);
  /// Returns S_FALSE with the equal patch when there is one. Fails once the patches are frozen.
  HRESULT AddPatch(const QORPolyOverlayPatch& prototype, QORPolyOverlayPatch*& patch);
  /// Returns the point whose sides lie on these two elements, in either order, or null.
  QORPolyOverlayPoint* FindPoint(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) const;

  /// A point takes its segments along, and a segment its patches. Removing a record again does nothing.
  HRESULT RemovePoint(QORPolyOverlayPoint* point);
  HRESULT RemoveSegment(QORPolyOverlaySegment* segment);
  HRESULT RemovePatch(QORPolyOverlayPatch* patch);
  HRESULT RemoveContact(QORPolyOverlayContact* contact);

  /// Gives a side of a stored contact another support, and returns the contact that now says so. That is the
  /// side's own, unless an equal one was there: that one then takes over its segments or patches, and the
  /// moved one is removed. The side of a point that comes to lie on a bar or triangle takes `weights`;
  /// without them, those of its position.
  QORPolyOverlayContact* MoveSide(QORPolyOverlayCoelement* side, QORPolyOverlayElement* element,
                                  const double* weights = nullptr);
  /// Makes the segments of `source` end at `target` instead, and removes `source`.
  HRESULT MergePoints(QORPolyOverlayPoint* target, QORPolyOverlayPoint* source);

  /// True if every point joins two tips: the operands then agree wherever they touch.
  bool AreAllPointsConformal();
  /// Puts the triangles that others cover out of play, and accepts no patch after that. Does nothing when
  /// there is no patch.
  HRESULT FreezePatches();
  /// Makes the exact contacts permanent and removes the conformal ones that lie on a degenerate element:
  /// first among `contacts`, then among all.
  HRESULT UpgradeContactsAsPermanent(std::span<QORPolyOverlayContact* const> contacts);

  // ---- Shorthands that fill a prototype and add it. S_FALSE: the contact was there already.

  /// The single-sided point that stands for a tip.
  HRESULT GetOrAddPointOfElement(QORPolyOverlayTip* tip, QORPolyOverlayPoint*& point);
  HRESULT AddPointOnElements(QORPolyOverlayTip* a, QORPolyOverlayTip* b, QORPolyOverlayPoint*& point);
  /// The tips get records when they have none.
  HRESULT AddPointBetweenTips(const PolyOverlay::Tip& a, const PolyOverlay::Tip& b,
                              QORPolyOverlayPoint*& point);
  /// With `snap`, each side that lies on a bar or triangle first gets an implicit tip.
  HRESULT AddPointWithTipSnapping(const QORPolyOverlayPoint& prototype, bool snap,
                                  QORPolyOverlayPoint*& point);

  /// The single-sided segment that stands for a bar, from the point of its first tip to that of its second.
  HRESULT GetOrAddSegmentOfBar(QORPolyOverlayBar* bar, QORPolyOverlaySegment*& segment);
  /// A segment without multiplicity.
  HRESULT AddSegmentOnElements(QORPolyOverlayElement* a, QORPolyOverlayElement* b, QORPolyOverlayPoint* begin,
                               QORPolyOverlayPoint* end, QORPolyOverlaySegment*& segment);
  HRESULT AddSegmentWithMultiplicity(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                     QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end, int multiplicity,
                                     QORPolyOverlaySegment*& segment);
  /// A segment whose supports follow from the sides of its points, within `a` and within `b`. It may come to
  /// nothing, with a code that is no failure and a null segment.
  ///
  /// With `onTips` the points join tips, the segment runs from p to q, and a side with an implicit end lies
  /// on an implicit bar, which is made. Otherwise it begins at the point with the lower id, its sides lie on
  /// the smallest elements of the meshes that hold its ends, and a or b may be null.
  HRESULT AddSegmentBetweenPoints(QORPolyOverlayPoint* p, QORPolyOverlayPoint* q, QORPolyOverlayElement* a,
                                  QORPolyOverlayElement* b, bool onTips, QORPolyOverlaySegment*& segment);

  /// A negative sign says that the triangles are opposite. The first operand gets side 0. Null entries of the
  /// border are skipped.
  HRESULT AddPatchBetweenFaces(QORPolyOverlayFace* faceA, int triangleA, QORPolyOverlayFace* faceB,
                               int triangleB, int sign, std::span<QORPolyOverlaySegment* const> border,
                               QORPolyOverlayPatch*& patch);
  /// The same with the sign from the triangles' main directions; E_FAIL when these are along different axes.
  HRESULT AddPatchBetweenTriangles(QORPolyOverlayFace* faceA, int triangleA, QORPolyOverlayFace* faceB,
                                   int triangleB, std::span<QORPolyOverlaySegment* const> border,
                                   QORPolyOverlayPatch*& patch);

  // ---- All records: `for (QORPolyOverlayPoint* point : overlay.Points())`

  PolyOverlay::ElementTableIterator<QORPolyOverlayTip> Tips() const;
  PolyOverlay::ElementTableIterator<QORPolyOverlayBar> Bars() const;
  PolyOverlay::ElementTableIterator<QORPolyOverlayTriangle> Triangles() const;
  PolyOverlay::ElementTableIterator<QORPolyOverlayPoint> Points() const;
  PolyOverlay::ElementTableIterator<QORPolyOverlaySegment> Segments() const;
  PolyOverlay::ElementTableIterator<QORPolyOverlayPatch> Patches() const;

  unsigned GetNbTips() const { return _nbTips; }
  unsigned GetNbImplicitTips() const { return _nbImplicitTips; }
  unsigned GetNbBars() const { return _nbBars; }
  unsigned GetNbImplicitBars() const { return _nbImplicitBars; }
  unsigned GetNbTriangles() const { return _nbTriangles; }
  unsigned GetNbPoints() const { return _nbPoints; }
  unsigned GetNbSegments() const { return _nbSegments; }
  unsigned GetNbPatches() const { return _nbPatches; }

  // ---- Observers, which are not owned

  void AddObserver(PolyOverlay::ElementObserver* observer) { _observers.push_back(observer); }
  void RemoveObserver(PolyOverlay::ElementObserver* observer);
  void AddCellObserver(PolyOverlay::CellEditObserver* observer) { _cellObservers.push_back(observer); }
  void RemoveCellObserver(PolyOverlay::CellEditObserver* observer);

  /// Sends an event to the element observers, from the first registered to the last:
  /// `NotifyObservers(&ElementObserver::ReactMergeTip, tip)`.
  template <class Event, class... Arguments>
  void NotifyObservers(Event event, const Arguments&... arguments) const {
    NotifyForwards(_observers, event, arguments...);
  }
  /// From the last to the first, as for what is about to change or to be removed.
  template <class Event, class... Arguments>
  void NotifyObserversBackwards(Event event, const Arguments&... arguments) const {
    NotifyBackwards(_observers, event, arguments...);
  }
  template <class Event, class... Arguments>
  void NotifyCellObservers(Event event, const Arguments&... arguments) const {
    NotifyForwards(_cellObservers, event, arguments...);
  }
  template <class Event, class... Arguments>
  void NotifyCellObserversBackwards(Event event, const Arguments&... arguments) const {
    NotifyBackwards(_cellObservers, event, arguments...);
  }

  /// The journal that records the edit in progress, or null. It is not owned.
  PolyOverlay::EditJournal* GetEditJournal() const { return _journal; }
  void SetEditJournal(PolyOverlay::EditJournal* journal) { _journal = journal; }

  // ---- Search structures, null until contact detection has built them

  PolyOverlay::ITriangleIndex* GetTriangleIndex() const { return _triangleIndex.get(); }
  PolyOverlay::IBarIndex* GetEdgeBarIndex() const { return _edgeBarIndex.get(); }
  PolyOverlay::ITipIndex* GetTipIndex() const { return _tipIndex.get(); }
  void SetTriangleIndex(std::unique_ptr<PolyOverlay::ITriangleIndex> index);
  void SetEdgeBarIndex(std::unique_ptr<PolyOverlay::IBarIndex> index);
  void SetTipIndex(std::unique_ptr<PolyOverlay::ITipIndex> index);
  /// Updates the indexes of triangles and of edge bars, where they exist. `mode` is an IndexUpdateMode.
  HRESULT UpdateKDTrees(unsigned mode);

 private:
  // Both loops bear an observer that registers or leaves while it is told.
  template <class Observers, class Event, class... Arguments>
  static void NotifyForwards(const Observers& observers, Event event, const Arguments&... arguments) {
    for (std::size_t i = 0; i < observers.size(); ++i) (observers[i]->*event)(arguments...);
  }
  template <class Observers, class Event, class... Arguments>
  static void NotifyBackwards(const Observers& observers, Event event, const Arguments&... arguments) {
    for (std::size_t i = observers.size(); i-- > 0;)
      if (i < observers.size()) (observers[i]->*event)(arguments...);
  }

  QORPolyOverlayOperand* AppendOperand(const QORPolyBodyOperandInfo& operand);
  HRESULT InitOperandCells();
  template <class Cell>
  Cell* AppendCell(QORPolyOverlayOperand* operand, QORPolyCell* bodyCell, QORPolyCell* origin);
  QORPolyOverlayPoint* MoveCopoint(QORPolyCopoint* side, QORPolyOverlayElement* element,
                                   const double* weights);
  void AbsorbPoint(QORPolyOverlayPoint* target, QORPolyOverlayPoint* source);
  void AbsorbSegment(QORPolyOverlaySegment* target, QORPolyOverlaySegment* source,
                     const QORPolyOverlayPoint* from);
  void RemoveImplicitBarsAtTip(QORPolyOverlayTip* tip);

  std::shared_ptr<QORPolyBodyOverlayOptions> _options;
  std::vector<std::shared_ptr<QORPolyBodyOverlayOptions>> _savedOptions;
  QORMathBox _box;
  std::shared_ptr<QORPolyExactArithmetic> _arithmetic;
  unsigned _state = 0;

  std::vector<QORPolyOverlayOperand*> _operands;  ///< owned
  std::vector<bool> _done;                        ///< by operand
  std::vector<QORPolyOverlayCell*> _cells;        ///< owned; the cell with id i stands at i - 1
  std::vector<QORPolyOverlayFace*> _faces;        ///< the same, with null for what is not a face
  unsigned _nbCells[4] = {};

  std::unique_ptr<PolyOverlay::ElementTables> _tables;
  std::unique_ptr<PolyOverlay::TipBarMap> _implicitBars;
  unsigned _nbTips = 0, _nbImplicitTips = 0, _nbBars = 0, _nbImplicitBars = 0, _nbTriangles = 0;
  unsigned _nbPoints = 0, _nbSegments = 0, _nbPatches = 0;

  std::vector<PolyOverlay::ElementObserver*> _observers;
  std::vector<PolyOverlay::CellEditObserver*> _cellObservers;
  std::unique_ptr<PolyOverlay::ElementObserver> _eventPrinter;  ///< only with debug output
  PolyOverlay::EditJournal* _journal = nullptr;

  std::unique_ptr<PolyOverlay::ITriangleIndex> _triangleIndex;
  std::unique_ptr<PolyOverlay::IBarIndex> _edgeBarIndex;
  std::unique_ptr<PolyOverlay::ITipIndex> _tipIndex;
};
