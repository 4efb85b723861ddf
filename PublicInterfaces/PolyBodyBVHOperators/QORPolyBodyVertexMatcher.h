#pragma once

#include <memory>
#include <unordered_map>

#include "PolySet.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

class QORPolyVertexMatchCache;

/// Pairs the vertices of two bodies that lie within a distance of each other. Each body may be placed by a
/// transformation. Vertices without a point have no partner.
class QOR_EXPORT QORPolyBodyVertexMatcher {
 public:
  class Observer {
   public:
    virtual void Match(const QORPolyBody& body1, const QORPolyVertex& vertex1, const QORPolyBody& body2,
                       const QORPolyVertex& vertex2) = 0;

   protected:
    ~Observer() = default;  // never deleted through this class
  };
  class ListObserver;

  QORPolyBodyVertexMatcher();
  ~QORPolyBodyVertexMatcher();
  QORPolyBodyVertexMatcher(const QORPolyBodyVertexMatcher&) = delete;
  QORPolyBodyVertexMatcher& operator=(const QORPolyBodyVertexMatcher&) = delete;

  /// Tells the observer of every pair, in the order of the first body's vertices, then of the second's. No
  /// vertex is paired with itself. S_OK when every vertex has a partner, S_FALSE when not; E_INVALIDARG when
  /// a body has no vertices.
  HRESULT Run(const QORPolyBody& body1, const QORMathTransformation* position1, const QORPolyBody& body2,
              const QORMathTransformation* position2, double tolerance, Observer* observer = nullptr);
  /// The same, quicker when the second body and its position have been there since the last `Run`. The body
  /// must not have been edited in between.
  HRESULT MultiRun(const QORPolyBody& body1, const QORMathTransformation* position1, const QORPolyBody& body2,
                   const QORMathTransformation* position2, double tolerance, Observer* observer = nullptr);

 private:
  const QORPolyVertexMatchCache& GetCache(const QORPolyBody& body, const QORMathTransformation& position);

  /// Of second bodies, which the caches hold.
  std::unordered_map<const QORPolyBody*, std::unique_ptr<QORPolyVertexMatchCache>> _caches;
};

/// Gathers the vertices that have a partner.
class QOR_EXPORT QORPolyBodyVertexMatcher::ListObserver final : public Observer {
 public:
  /// The sets, emptied now, stay the caller's.
  ListObserver(const QORPolyBody& body1, const QORPolyBody& body2, QORSetOfPtr& vertices1,
               QORSetOfPtr& vertices2);
  void Match(const QORPolyBody& body1, const QORPolyVertex& vertex1, const QORPolyBody& body2,
             const QORPolyVertex& vertex2) override;
  /// At least this share, 0 to 1, of the vertices of each body has a partner.
  bool AreSimilar(double ratio) const;

 private:
  QORSetOfPtr &_vertices1, &_vertices2;
  int _nbVertices1, _nbVertices2;
};
