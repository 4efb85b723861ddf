/*
 * Keeps JSON values behind small handles, over the ordered JSON of nlohmann, so that members stay
 * in the order of insertion. A handle owns a node, or none for null, and the node holds either a
 * JSON value of its own or a pointer into a loaded document. `Load` makes the shared kind; the
 * getters hand out further nodes into the same document, and a `Push` first turns a shared node
 * into a private copy. Getters report a wrong kind by false and write to the target only on
 * success.
 */
#include "JUVSysJSON.h"

#include <climits>
#include <memory>
#include <nlohmann/json.hpp>
#include <utility>

using Json = nlohmann::ordered_json;

/// A value of its own, or a part of a document that was loaded. Such a document never changes: all its parts
/// share it, and readers may go down into it without a copy at each level.
struct JUVSysJSONBase::Node {
  explicit Node(Json value) : _own(std::move(value)) {}
  explicit Node(std::shared_ptr<const Json> part) : _part(std::move(part)) {}

  const Json& Get() const { return _part ? *_part : _own; }
  // The way to write: a shared part is first copied into `_own` and let go, so other handles on
  // the document see no change.
  Json& Edit() {
    if (_part) _own = *std::exchange(_part, nullptr);
    return _own;
  }
  /// `inner` lies inside this value.
  std::unique_ptr<Node> MakeNode(const Json& inner) const {
    // The new pointer aims at `inner` but shares ownership of the whole document, so a small part
    // keeps all of it in memory. A value in `_own` has no such owner and is copied.
    return _part ? std::make_unique<Node>(std::shared_ptr<const Json>(_part, &inner))
                 : std::make_unique<Node>(inner);
  }

 private:
  // Counts only while `_part` is null.
  Json _own;
  std::shared_ptr<const Json> _part;
};

namespace {

/// Writing and comparing recurse, so depth is bounded where documents come in.
constexpr int DeepestNesting = 1024;
// Thrown through the parser to end it at once; `Load` catches it.
struct TooDeep {};

}  // namespace

JUVSysJSONBase::JUVSysJSONBase(std::unique_ptr<Node> node) : _node(std::move(node)) {}
// A shared part costs one more reference here, a value of its own a deep copy.
JUVSysJSONBase::JUVSysJSONBase(const JUVSysJSONBase& other)
    : _node(other._node ? std::make_unique<Node>(*other._node) : nullptr) {}
JUVSysJSONBase::JUVSysJSONBase(JUVSysJSONBase&&) noexcept = default;
// Taking `other` by value serves copy and move alike; the old node dies with the parameter.
JUVSysJSONBase& JUVSysJSONBase::operator=(JUVSysJSONBase other) noexcept {
  _node.swap(other._node);
  return *this;
}
// Defined here because the header only declares `Node`, and deleting it needs the complete type.
JUVSysJSONBase::~JUVSysJSONBase() = default;

void JUVSysJSONBase::Stringify(QORUnicodeString& text, bool onOneLine, const char* indentation) const {
  const std::string unit = indentation ? indentation : "";
  const char blank = unit.empty() ? ' ' : unit[0];
  // A width of -1 means one line, while 0 still breaks lines. Only the first character of the
  // indentation is used, repeated: two spaces give width 2, a tab gives width 1 with a tab as
  // blank.
  const int width = onOneLine ? -1 : static_cast<int>(unit.size());
  // Bytes that are no UTF-8 are replaced: a layer's name must not stop a dump.
  text = _node ? _node->Get().dump(width, blank, false, Json::error_handler_t::replace) : "null";
}

JUVSysJSONValue::JUVSysJSONValue() : JUVSysJSONBase(nullptr) {}
JUVSysJSONValue::JUVSysJSONValue(bool value) : JUVSysJSONBase(std::make_unique<Node>(value)) {}
JUVSysJSONValue::JUVSysJSONValue(int value) : JUVSysJSONBase(std::make_unique<Node>(value)) {}
JUVSysJSONValue::JUVSysJSONValue(double value) : JUVSysJSONBase(std::make_unique<Node>(value)) {}
// Goes through the text class, so a null pointer becomes an empty string and not the value null.
JUVSysJSONValue::JUVSysJSONValue(const char* text) : JUVSysJSONValue(QORUnicodeString(text)) {}
JUVSysJSONValue::JUVSysJSONValue(const QORUnicodeString& text)
    : JUVSysJSONBase(std::make_unique<Node>(text.ToString())) {}

bool JUVSysJSONValue::IsNull() const { return !_node || _node->Get().is_null(); }
bool JUVSysJSONValue::IsObject() const { return _node && _node->Get().is_object(); }
bool JUVSysJSONValue::IsArray() const { return _node && _node->Get().is_array(); }

bool JUVSysJSONValue::Get(bool& target) const {
  if (!_node || !_node->Get().is_boolean()) return false;
  target = _node->Get().get<bool>();
  return true;
}

bool JUVSysJSONValue::Get(int& target) const {
  if (!_node || !_node->Get().is_number_integer()) return false;
  // A double holds the whole int range exactly, and a huge unsigned number stays huge instead of
  // wrapping: 2147483648 is refused, not turned negative. 3.0 has already failed above, being no
  // integer to the parser.
  const double number = _node->Get().get<double>();
  if (number < INT_MIN || number > INT_MAX) return false;
  target = static_cast<int>(number);
  return true;
}

bool JUVSysJSONValue::Get(double& target) const {
  if (!_node || !_node->Get().is_number()) return false;
  target = _node->Get().get<double>();
  return true;
}

bool JUVSysJSONValue::Get(QORUnicodeString& target) const {
  if (!_node || !_node->Get().is_string()) return false;
  target = _node->Get().get<std::string>();
  return true;
}

bool JUVSysJSONValue::Get(JUVSysJSONValue& target) const {
  target = *this;
  return true;
}

bool JUVSysJSONValue::Get(std::vector<double>& target) const {
  if (!IsArray()) return false;
  // Collected aside, so an element that is no number leaves the target as it was.
  std::vector<double> numbers;
  for (const Json& element : _node->Get()) {
    if (!element.is_number()) return false;
    numbers.push_back(element.get<double>());
  }
  target = std::move(numbers);
  return true;
}

bool JUVSysJSONValue::Get(std::vector<JUVSysJSONValue>& target) const {
  if (!IsArray()) return false;
  std::vector<JUVSysJSONValue> elements;
  for (const Json& element : _node->Get()) elements.push_back(JUVSysJSONBase(_node->MakeNode(element)));
  target = std::move(elements);
  return true;
}

bool JUVSysJSONValue::GetMember(const QORUnicodeString& key, JUVSysJSONValue& target) const {
  if (!IsObject()) return false;
  const Json& object = _node->Get();
  const auto member = object.find(key.ToString());
  if (member == object.end()) return false;
  target = JUVSysJSONBase(_node->MakeNode(*member));
  return true;
}

JUVSysJSONObject::JUVSysJSONObject() : JUVSysJSONBase(std::make_unique<Node>(Json::object())) {}
JUVSysJSONObject::JUVSysJSONObject(const JUVSysJSONValue& value)
    : JUVSysJSONBase(std::make_unique<Node>(value.IsObject() ? value._node->Get() : Json::object())) {}
void JUVSysJSONObject::Push(JUVSysJSONPair pair) {
  // Finds the member, or appends a null one at the end.
  Json& member = _node->Edit()[pair.key.ToString()];
  // The pair is this call's own, so its value can be moved out; only a shared part is copied
  // first.
  member = pair.value._node ? std::move(pair.value._node->Edit()) : Json();
}

JUVSysJSONArray::JUVSysJSONArray() : JUVSysJSONBase(std::make_unique<Node>(Json::array())) {}
void JUVSysJSONArray::Push(JUVSysJSONValue value) {
  _node->Edit().push_back(value._node ? std::move(value._node->Edit()) : Json());
}

HRESULT JUVSysJSON::Load(JUVSysJSONValue& value, const QORUnicodeString& text) const {
  value = JUVSysJSONValue();
  // Returning false would merely drop the element and parse on, hence the throw. Depth 1024 still
  // passes, 1025 does not.
  const auto boundDepth = [](int depth, Json::parse_event_t, Json&) {
    return depth <= DeepestNesting ? true : throw TooDeep();
  };
  try {
    // With false as last argument a syntax error gives a discarded value instead of an exception.
    Json json = Json::parse(text.ToString(), boundDepth, false);
    if (json.is_discarded()) return E_FAIL;
    value =
        JUVSysJSONBase(std::make_unique<JUVSysJSONBase::Node>(std::make_shared<const Json>(std::move(json))));
  } catch (const TooDeep&) {
    return E_FAIL;
  }
  return S_OK;
}
