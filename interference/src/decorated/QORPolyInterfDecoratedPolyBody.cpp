/*
 * Wraps one body of the tree with its position, accuracy and the surfaces made for its leaves.
 * Surfaces are made when first asked for and kept by leaf, so the iterators can tell registered
 * faces from the others. Whether the body is closed is noted in the flags of the shared tree
 * element, so that costly test is not repeated once it has succeeded. Normal clusters are gathered
 * in the frame of the body and placed when they are read.
 */
#include "QORPolyInterfDecoratedPolyBody.h"

#include <algorithm>
#include <mutex>

#include "BodyNodes.h"
#include "NormalClusters.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellEdgeIterator.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORPolySubMesh.h"
#include "QORPolyVertexFaceIterator.h"

using namespace Poly::Interferences;

namespace {

template <class Element>
class ListIterator final : public QORIDecoPBIterator<Element> {
 public:
  // The iterator owns its list, so surfaces registered during the loop do not disturb it. It
  // stands on the first element even before Begin.
  explicit ListIterator(std::vector<Element> elements) : _elements(std::move(elements)) {}
  void Begin() override { _index = 0; }
  ListIterator& operator++() override {
    ++_index;
    return *this;
  }
  bool End() const override { return _index >= _elements.size(); }
  Element operator*() const override { return _elements[_index]; }

 private:
  std::vector<Element> _elements;
  std::size_t _index = 0;
};

using SurfacePtr = zul::SharedPtr<QORIPolySurface>;

/// The spacing of doubles at the largest coordinate that the box has, in its own frame or in the world.
double GetGridStep(const QORPolyBoxf& box, const QORMathTransformation& position) {
  // The largest distance of a coordinate from zero: a box from -8 to 3 gives 8. With stretch 1 and
  // a shift of 100 the next step makes it 108.
  double largest = 0.0;
  for (int axis = 0; axis < 3; ++axis) largest = std::max<double>({largest, -box.low[axis], box.high[axis]});
  largest = std::max(largest, largest * position.GetLargestStretch() + position.GetVector().Norm());
  QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  arithmetic.SetMaxCoord(largest);
  return arithmetic.GetStep();
}

/// Threads that want to test the same body wait for the first of them; those with other bodies rarely do.
std::mutex& GetClosureMutex(const void* element) {
  constexpr std::size_t NbMutexes = 61;
  static std::mutex mutexes[NbMutexes];
  // The remainder by a prime spreads aligned addresses: 64 gives 3 and 128 gives 6, while with 64
  // mutexes both would give 0. Two elements that share a mutex merely wait for each other.
  return mutexes[reinterpret_cast<std::uintptr_t>(element) % NbMutexes];
}

}  // namespace

QORPolyInterfDecoratedPolyBody::QORPolyInterfDecoratedPolyBody(
    const QORBVHNodeConst& node, QORPolyInterfDecoratedTree& tree,
    QORPolyInterfClashContactOper::AccuracyChooser* chooser, const QORTolerance& tolerance)
    : _node(node),
      _element(QORPolyBVHAttribute::Get(node)),
      _tree(tree),
      _chooser(chooser),
      _tolerance(tolerance) {
  // Has to come last, as it reads the members set above.
  ComputeAbsolutePosition();
}

QORPolyInterfDecoratedPolyBody::~QORPolyInterfDecoratedPolyBody() = default;

QORPolyBody* QORPolyInterfDecoratedPolyBody::GetPolyBody(bool) const {
  return _element ? _element->GetPolyBody() : nullptr;
}

const QORMathTransformation& QORPolyInterfDecoratedPolyBody::GetTreeTransformation() const {
  return _tree.GetCurrentPosition();
}

void QORPolyInterfDecoratedPolyBody::ComputeAbsolutePosition() {
  const QORMathTransformation* const own = _element ? _element->GetPosition() : nullptr;
  // The own position applies first, then that of the tree.
  _position = own ? GetTreeTransformation() * *own : GetTreeTransformation();
  if (!GetPolyBody()) return;
  // The sag is a length in the body's frame and takes the whole stretch, while the box is already
  // in the frame of the tree and needs only the tree's position. A sag of 0.1 under a stretch of 2
  // becomes 0.2; the chooser may replace it, but the accuracy never falls below the grid step.
  const double sag = QORPolyGetSag(*GetPolyBody()) * _position.GetLargestStretch();
  _accuracy = std::max(GetGridStep(_node.GetBox(), GetTreeTransformation()),
                       _chooser ? _chooser->ChooseAccuracy(sag) : sag);
}

void QORPolyInterfDecoratedPolyBody::Move(const QORMathTransformation& motion) {
  // The position is read from the tree, so the tree has to be moved first; the motion itself is
  // for the registered surfaces.
  ComputeAbsolutePosition();
  for (unsigned i = 0; i < _surfaces.Size(); ++i) _surfaces.GetValue(i)->Move(motion);
}

bool QORPolyInterfDecoratedPolyBody::IsSurfacic() const {
  const QORPolyBody* const body = GetPolyBody();
  if (!body) return true;
  const QORPolyBodyNativeAttributes* const attributes = body->GetAttributes();
  // A stored value decides without looking at the shape, and zero means surfacic. Only when there
  // is none does the closure test run.
  if (attributes && attributes->dimensions[3]) return !*attributes->dimensions[3];
  return !IsGeometricallyClosed();
}

// Needs an element with a body; IsSurfacic checks that before it calls.
bool QORPolyInterfDecoratedPolyBody::IsGeometricallyClosed() const {
  if (!_element->TestFlag(QORPolyBVHAttribute::ClosureTested)) {
    const std::lock_guard lock(GetClosureMutex(_element));
    // Another thread may have finished the test while this one waited for the lock.
    if (!_element->TestFlag(QORPolyBVHAttribute::ClosureTested)) {
      const HRESULT closed = QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*GetPolyBody());
      // A failed test sets no flag, so the body counts as open this time and the next call tries
      // again.
      if (FAILED(closed)) return false;
      // Others read the flags without the lock, so the answer has to be there before it is announced.
      if (closed == S_OK) _element->EnableFlag(QORPolyBVHAttribute::BodyClosed);
      _element->EnableFlag(QORPolyBVHAttribute::ClosureTested);
    }
  }
  return _element->TestFlag(QORPolyBVHAttribute::BodyClosed);
}

bool QORPolyInterfDecoratedPolyBody::HasNoFaces() const {
  return !GetPolyBody() || GetPolyBody()->GetNbFaces() == 0;
}

bool QORPolyInterfDecoratedPolyBody::HasAnalyticFaces() const {
  return _element && _element->TestFlag(QORPolyBVHAttribute::HasAnalyticFaces);
}

bool QORPolyInterfDecoratedPolyBody::IsEmpty() const {
  const QORPolyBody* const body = GetPolyBody();
  // A body of loose edges has no faces but is not empty.
  return !body || body->GetNbFaces() + body->GetNbEdges() + body->GetNbVertices() == 0;
}

QORPolyInterferenceDecoratedSurface* QORPolyInterfDecoratedPolyBody::GetCorrespondingSurface(
    const QORBVHNodeConst& leaf, bool computeNormals, bool normalClusters, QORPolyFace* face) {
  QORPolyInterferenceDecoratedSurface* surface = GetCorrespondingSurfaceIfRegistered(leaf);
  // A surface may have been registered by a call that wanted less, so normals and clusters are
  // completed below for known surfaces too.
  if (!surface) {
    auto made = QORPolyInterferenceDecoratedSurface::CreateSurface(*this, leaf, computeNormals, false, face);
    // Nothing is registered on failure, so a later call tries again.
    if (!made) return nullptr;
    surface = made.get();
    _surfaces.Insert(&leaf, std::move(made));
  }
  QORPolyInterferenceDecoratedMesh* const mesh = surface->CastAsDecoMesh();
  if (computeNormals && mesh && !mesh->AreNormalsComputed()) mesh->ComputeNormals();
  if (normalClusters && surface->GetFace()) InitializeNormalClusters(*surface->GetFace());
  return surface;
}

QORPolyInterferenceDecoratedSurface* QORPolyInterfDecoratedPolyBody::GetCorrespondingSurfaceIfRegistered(
    const QORBVHNodeConst& leaf) const {
  const auto* const known = _surfaces.Find(&leaf);
  return known ? known->get() : nullptr;
}

QORIPolySurface* QORPolyInterfDecoratedPolyBody::GetCorrespondingFace(const QORBVHNodeConst& leaf) const {
  return QORPolyInterferenceDecoratedSurface::ConstructFace(leaf);
}

void QORPolyInterfDecoratedPolyBody::FlushSurfaces() {
  // Callers get plain pointers to surfaces that this map holds, so pointers handed out before must
  // not be used afterwards. The clusters stay, since they hang on the vertices of the body and not
  // on these surfaces.
  _surfaces.RemoveAll();
  _hasPermanentNormals = false;
}

std::unique_ptr<QORIDecoPBDecoratedSurfaceIterator>
QORPolyInterfDecoratedPolyBody::GetDecoratedSurfaceIterator() const {
  std::vector<QORPolyInterferenceDecoratedSurface*> surfaces;
  for (unsigned i = 0; i < _surfaces.Size(); ++i) surfaces.push_back(_surfaces.GetValue(i).get());
  return std::make_unique<ListIterator<QORPolyInterferenceDecoratedSurface*>>(std::move(surfaces));
}

std::vector<zul::SharedPtr<QORIPolySurface>> QORPolyInterfDecoratedPolyBody::GetUnregisteredFaces() const {
  std::vector<SurfacePtr> faces;
  ForEachLeaf(_node, [&](const QORBVHNodeConst& leaf) {
    // Leaves for which no face can be had are passed over.
    if (!_surfaces.Contains(&leaf) && GetCorrespondingFace(leaf))
      faces.emplace_back(GetCorrespondingFace(leaf));
    return true;
  });
  return faces;
}

std::unique_ptr<QORIDecoPBSurfaceIterator> QORPolyInterfDecoratedPolyBody::GetUnregisteredFaceIterator()
    const {
  return std::make_unique<ListIterator<SurfacePtr>>(GetUnregisteredFaces());
}

std::unique_ptr<QORIDecoPBSurfaceIterator> QORPolyInterfDecoratedPolyBody::GetFaceIterator() const {
  std::vector<SurfacePtr> faces;
  // Registered faces come first; a leaf is in one group or the other, so none is listed twice.
  for (unsigned i = 0; i < _surfaces.Size(); ++i) faces.emplace_back(_surfaces.GetValue(i)->GetSurface());
  for (SurfacePtr& face : GetUnregisteredFaces()) faces.push_back(std::move(face));
  return std::make_unique<ListIterator<SurfacePtr>>(std::move(faces));
}

void QORPolyInterfDecoratedPolyBody::InitializeNormalClusters(const QORPolyFace& face) {
  // The set holds faces and vertices alike, and S_OK marks the first time, so a vertex shared by
  // several faces is clustered once.
  if (_clusteredCells.Insert(&face) != S_OK) return;
  for (QORPolyCellEdgeIterator edge(&face); !edge.End(); ++edge)
    for (const QORPolyVertex* const vertex :
         {edge.GetEdge()->GetStartVertex(), edge.GetEdge()->GetEndVertex()})
      if (vertex && _clusteredCells.Insert(vertex) == S_OK) AddNormalCluster(*vertex);
}

void QORPolyInterfDecoratedPolyBody::AddNormalCluster(const QORPolyVertex& vertex) {
  // All faces around the vertex share this one cluster, so an entry stored for the first face also
  // shows the normals added by later ones.
  const auto cluster = std::make_shared<NormalCluster>();
  for (QORPolyVertexFaceIterator face(&vertex); !face.End(); ++face) {
    const QORIPolyMesh* const mesh = face.GetFace()->GetMesh();
    const int number = face.GetPoint() ? face.GetPoint()->GetSurfaceVertex() : 0;
    // Number 0 means that the face has no mesh vertex here.
    if (!mesh || number == 0) continue;
    QORMathVector normal;
    if (const auto layer = mesh->GetVertexNormalLayer(); layer && SUCCEEDED(layer->Get(number, normal)))
      AddToCluster(normal.Normalized(), *cluster);
    // A face without normals of its own still gets the entry and so sees those of its neighbours.
    _clusters.Update({mesh, number}, cluster);
  }
}

HRESULT QORPolyInterfDecoratedPolyBody::GetNormalCluster(QORIPolySurface* surface, int vertex,
                                                         const NormalCluster*& cluster,
                                                         std::vector<QORMathVector>& normals,
                                                         const QORBVHNodeConst* node) const {
  // Clusters are stored under the whole mesh of a face, so a leaf with only a part of it has to
  // ask for the parent. The vertex number is passed on as it is and must be that of the parent.
  if (node && node->IsLeaf() && surface == GetCorrespondingFace(*node) && QORPolySubMesh::Cast(surface))
    surface = QORPolySubMesh::Cast(surface)->GetParent();
  const auto* const found = _clusters.Find({surface, vertex});
  if (!found) return S_FALSE;
  // A single normal is no corner: the call succeeds but leaves both outputs alone. At the corner
  // of a cube, three normals are appended.
  if ((*found)->size() < 2) return S_OK;
  cluster = found->get();
  // The cluster itself stays in the frame of the body; only the appended normals are placed.
  for (const QORMathVector& normal : *cluster) normals.push_back(PlaceNormal(normal));
  return S_OK;
}

void QORPolyInterfDecoratedPolyBody::Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) {
  visitor.Visit(*this);
  // Only surfaces already registered are visited; none is made for the visitor.
  for (unsigned i = 0; i < _surfaces.Size(); ++i) _surfaces.GetValue(i)->Accept(visitor);
}
