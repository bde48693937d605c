// The 31 tree actions are a few effects on a few kinds of node, each with or without sharing.
#include "svclayer/events/monitor_tree.h"

#include <algorithm>
#include <cstring>

#include "platform/text.h"
#include "svclayer/config/section.h"

namespace svclayer {
namespace {

// What run does to a node. For the kinds that create, the work is already done by create and
// firstAttributes, except that kAddReference also counts.
enum Effect {
  kNone,
  kCreateObject,
  kAddReference,
  kCreateCounter,
  kCreateMinMaxCounter,
  kCreateAverage,
  kCreateStatistic,
  kSetValue,
  kIncrease,
  kDecrease,
  kSetCounter,
  kAddSample,
  kRelease,
  kDestroy,
};

struct Meaning {
  Effect effect;
  bool isShared = false;
};

// The switch has no default, so that a compiler can warn about a kind that is added and not
// handled here. Kinds that don't touch the tree end as kNone, which run leaves alone.
Meaning meaningOf(ActionKind kind) {
  using enum ActionKind;
  switch (kind) {
    case CreateObject: return {kCreateObject};
    case CreateShObject: return {kCreateObject, true};
    case AddRefObject: return {kAddReference};
    case AddShRefObject: return {kAddReference, true};
    case CreateCounter: return {kCreateCounter};
    case CreateShCounter: return {kCreateCounter, true};
    case CreateMinMaxCounter: return {kCreateMinMaxCounter};
    case CreateShMinMaxCounter: return {kCreateMinMaxCounter, true};
    case CreateAverage: return {kCreateAverage};
    case CreateStatistic: return {kCreateStatistic};
    case CreateShStatistic: return {kCreateStatistic, true};
    case SetAttribute: return {kSetValue};
    // Plain and min-max counters need no effects of their own: widenRange finds out from the node
    // whether it has a range.
    case IncreaseCounter:
    case IncreaseMinMaxCounter: return {kIncrease};
    case IncreaseShCounter:
    case IncreaseShMinMaxCounter: return {kIncrease, true};
    case DecreaseCounter:
    case DecreaseMinMaxCounter: return {kDecrease};
    case DecreaseShCounter:
    case DecreaseShMinMaxCounter: return {kDecrease, true};
    case SetCounter:
    case SetMinMaxCounter: return {kSetCounter};
    case SetShCounter:
    case SetShMinMaxCounter: return {kSetCounter, true};
    case Average:
    case Statistic: return {kAddSample};
    case ShStatistic: return {kAddSample, true};
    case ReleaseRefObject: return {kRelease};
    case ReleaseShRefObject: return {kRelease, true};
    // Not marked as shared, since destroy finds out from the nodes themselves what has to be taken
    // back.
    case DestroyObject:
    case DestroyShObject: return {kDestroy};
    case SendToAgent:
    case CorvantisLog:
    case SystemLog: break;
  }
  return {kNone};
}

// With all below it. An entry of the tree's index is counted, too.
size_t sizeOf(const TREE_Node& node) {
  constexpr size_t kIndexEntry = 64;
  // Takes what the list has allocated, the same figure that run corrects after a new value. So
  // destroy subtracts just what create and run have added to bytes_.
  size_t size =
      sizeof node + kIndexEntry + node.info.name.size() + node.info.attributes.get()->allocated;
  for (const TREE_Node* child = node.firstChild; child; child = child->nextSibling)
    size += sizeOf(*child);
  return size;
}

// Stops at the ends of the range instead of wrapping: 2147483647 + 1 stays 2147483647. The sum has
// to be made in 64 bits before it gets here.
int32_t limited(int64_t number) { return std::clamp<int64_t>(number, INT32_MIN, INT32_MAX); }

// Changes a number where it lies. Does nothing when the node has no such number.
template <typename Number>
void change(AttributeList& node, uint32_t id, Number value) {
  // The value lies right behind the attribute's header. The type is compared first, because
  // writing a double over an integer would run into what follows. As nothing grows or moves,
  // bytes_ stays right without a correction.
  const BREM_Attr* attribute = node.find(id);
  if (BREM_Attr_GetType(attribute) ==
      (std::is_same_v<Number, double> ? kBREM_TYPE_DOUBLE : kBREM_TYPE_INTEGER))
    std::memcpy(const_cast<BREM_Attr*>(attribute) + 1, &value, sizeof value);
}

// Replaces the attribute of that identifier, or appends it.
void put(AttributeList& node, const BREM_Attr* attribute) {
  const BREM_Attr* old = node.find(attribute->id);
  if (!old)
    node.add(attribute);
  else if (!BREM_AttrList_Replace(node.address(), old, attribute))
    throw std::bad_alloc();
}

// Nothing for an attribute that the event lacks.
std::optional<std::string> textOfVariable(uint32_t id, const EventView& event) {
  // These three are members of the event and not in its attribute list, so they are handled before
  // the search.
  switch (id) {
    case kBREV_FIELD_EVENTID: return std::to_string(event.id);
    case kBREV_FIELD_SERVICENAME: return std::string(event.source);
    case kBREV_FIELD_TIMESTAMP: return std::to_string(event.time);
  }
  if (const BREM_Attr* attribute = event.find(id)) return valueText(attribute);
  return std::nullopt;
}

std::optional<std::string> textOf(const ActionParameter& parameter, const EventView& event) {
  // A fixed integer is read from its text, too, so a parameter of that type must have its text
  // filled in for numberOf.
  return parameter.isVariable ? textOfVariable(parameter.integer, event) : parameter.text;
}

// Of the parameter at `index`; `absent` when the action has none there.
std::optional<int32_t> numberOf(const ProfileAction& action, size_t index, const EventView& event,
                                std::optional<int32_t> absent = {}) {
  // Two cases differ here. IncreaseCounter without a second parameter gets `absent` and adds 1.
  // With a variable that the event lacks, or a text that is no integer, it gets nothing and leaves
  // the counter alone.
  if (index >= action.parameters.size()) return absent;
  const auto text = textOf(action.parameters[index], event);
  return text ? parseInteger(*text) : std::nullopt;
}

void setValue(AttributeList& node, const ActionParameter& parameter, const EventView& event) {
  // 0 means "no variable" below, so no field may have that number.
  const uint32_t variable = parameter.isVariable ? parameter.integer : 0;
  // Here the attributes keep their own identifiers and are merged into the node, replacing those
  // it has already. In all other cases the node gets a single value.
  if (variable == kBREV_FIELD_ATTRIBUTES || variable == kBREV_FIELD_EVENT) {
    for (const BREM_Attr* attribute : AttributeList(event.attributes)) put(node, attribute);
    return;
  }
  // The value is built in a list of its own, because an attribute of the event arrives under a
  // foreign identifier and must be renamed before it goes into the node.
  AttributeList one;
  if (variable == kBREV_FIELD_SERVICENAME)
    one.add(kBREM_MONATTRIB_VALUE, std::string(event.source));
  else if (variable == kBREV_FIELD_EVENTID || variable == kBREV_FIELD_TIMESTAMP)
    one.add(kBREM_MONATTRIB_VALUE, variable == kBREV_FIELD_EVENTID ? event.id : event.time);
  else if (parameter.isVariable && event.find(variable))
    one.add(event.find(variable));
  else if (parameter.isVariable)
    return;
  else if (parameter.type == ActionParameter::kInteger)
    one.add(kBREM_MONATTRIB_VALUE, parameter.integer);
  else
    one.add(kBREM_MONATTRIB_VALUE, parameter.text);

  // There is a first attribute, as each branch above has either added one or returned. It keeps
  // the type it had in the event; a time was added as an integer and gets its type here.
  auto* value = const_cast<BREM_Attr*>(*one.begin());
  value->id = kBREM_MONATTRIB_VALUE;
  if (variable == kBREV_FIELD_TIMESTAMP) value->type = kBREM_TYPE_TIME;
  if (node.find(kBREM_MONATTRIB_VALUE)) return put(node, value);
  // The value comes first.
  for (const BREM_Attr* other : node) one.add(other);
  node = std::move(one);
}

// Minimum and maximum are created as 0. Without isFirst, a first sample of 7 would leave the
// minimum at 0, which was never measured. A counter does begin at 0, so count does not set it.
// Without a range in the node, change does nothing.
void widenRange(AttributeList& node, int32_t value, bool isFirst = false) {
  if (isFirst || value < node.integer(kBREM_MONATTRIB_MIN))
    change(node, kBREM_MONATTRIB_MIN, value);
  if (isFirst || value > node.integer(kBREM_MONATTRIB_MAX))
    change(node, kBREM_MONATTRIB_MAX, value);
}

void count(AttributeList& node, Effect effect, int32_t amount) {
  // The path in the profile may lead to a node of another kind, which is left as it is.
  if (!node.find(kBREM_MONATTRIB_COUNTER)) return;
  const int64_t old = node.integer(kBREM_MONATTRIB_COUNTER);
  // `old` has 64 bits, so neither sum nor difference can overflow before it is limited. A negative
  // amount turns the direction round: increasing 5 by -3 gives 2.
  const int32_t value = effect == kSetCounter ? amount
                        : effect == kIncrease ? limited(old + amount)
                                              : limited(old - amount);
  change(node, kBREM_MONATTRIB_COUNTER, value);
  widenRange(node, value);
}

void addSample(AttributeList& node, int32_t sample) {
  const BREM_Attr* average = node.find(kBREM_MONATTRIB_AVERAGE);
  if (!average) return;
  const double old = BREM_Attr_GetDouble(average);
  const int32_t oldSum = node.integer(kBREM_MONATTRIB_SUM);
  // The population grows by one before the division below, so the first sample of a new node
  // divides by 1 and not by 0.
  const int32_t sum = limited(int64_t{oldSum} + sample);
  const int32_t population = limited(node.integer(kBREM_MONATTRIB_POPULATION) + int64_t{1});
  // Once the sum has stopped at its limit, the average goes on without it.
  const bool isSumExact = std::max(oldSum, sum) < INT32_MAX && std::min(oldSum, sum) > INT32_MIN;
  // With a sum of 8 from two samples, a sample of 10 gives 18 / 3 = 6. The other form gives the
  // same, 4 + (10 - 4) / 3, but gathers rounding errors over many samples, so it is kept for when
  // the sum can't be used.
  change(node, kBREM_MONATTRIB_AVERAGE,
         isSumExact ? double(sum) / population : old + (sample - old) / population);
  change(node, kBREM_MONATTRIB_SUM, sum);
  change(node, kBREM_MONATTRIB_POPULATION, population);
  widenRange(node, sample, population == 1);
}

// Returns the new number even if change finds no attribute to write it to. run destroys the node
// when a release brings it to exactly 0.
int32_t changeReferences(AttributeList& node, int32_t step) {
  const int32_t references = limited(int64_t{node.integer(kBREM_MONATTRIB_REFERENCES)} + step);
  change(node, kBREM_MONATTRIB_REFERENCES, references);
  return references;
}

// The third parameter is an object's value, or where a shared node is copied to.
AttributeList firstAttributes(const ProfileAction& action, const EventView& event) {
  const auto [effect, isShared] = meaningOf(action.kind);
  const bool isObject = effect == kCreateObject || effect == kAddReference;
  AttributeList node;
  // Only for objects that are not shared; for shared ones this parameter is the place that is read
  // below.
  if (isObject && !isShared && action.parameters.size() > 2)
    setValue(node, action.parameters[2], event);
  if (effect == kCreateCounter || effect == kCreateMinMaxCounter)
    node.add(kBREM_MONATTRIB_COUNTER, 0);
  if (effect == kCreateAverage || effect == kCreateStatistic)
    node.addDouble(kBREM_MONATTRIB_AVERAGE, 0)
        .add(kBREM_MONATTRIB_SUM, 0)
        .add(kBREM_MONATTRIB_POPULATION, 0);
  if (effect == kCreateMinMaxCounter || effect == kCreateStatistic)
    node.add(kBREM_MONATTRIB_MIN, 0).add(kBREM_MONATTRIB_MAX, 0);
  // An object's place is its entry in the shared monitor, a counter's is its position within the
  // entry of its parent. If the parameter is missing or no number, the node is made all the same
  // but isn't copied anywhere.
  if (const auto place = isShared ? numberOf(action, 2, event) : std::nullopt)
    node.add(isObject ? kBREM_MONATTRIB_INDEX : kBREM_MONATTRIB_OFFSET, *place);
  // Starts at 0 because run adds one right after, for a new node and for one that was there before
  // alike.
  if (effect == kAddReference) node.add(kBREM_MONATTRIB_REFERENCES, 0);
  return node;
}

}  // namespace

MonitorTree::MonitorTree(ServiceFiles files, FaultReporter report)
    : files_(std::move(files)), report_(std::move(report)) {}

MonitorTree::~MonitorTree() { SharedMonitor_Detach(shared_, true); }

const TREE_Node* MonitorTree::find(std::string_view path) const {
  TREE_Node* node = nullptr;
  TREE_Node_FindByPath(tree_.get(), path, &node);
  return node;
}

TREE_Node* MonitorTree::find(const BREV_TreePathDescriptor& path, const EventView& event) const {
  TREE_Node* node = nullptr;
  // The first component must be the root in any case of letters, and is not searched for; the loop
  // starts with the second one.
  if (path.empty() || !platform::equalsIgnoreCase(path[0].text, "root")) return nullptr;
  TREE_GetRoot(tree_.get(), &node);
  for (const BREV_TreePathComponent& step : std::span(path).subspan(1)) {
    // A variable that the event lacks ends the search, and the action has no effect. Going on with
    // an empty name could hit a wrong node.
    const auto value = step.isVariable ? textOfVariable(step.attributeId, event) : std::nullopt;
    if ((step.isVariable && !value) ||
        TREE_Node_FindChild(tree_.get(), node, value ? *value : step.text, &node) != kTREE_OK)
      return nullptr;
  }
  return node;
}

// Whoever may write the queue can invent events without end. A thousand sessions need far less.
bool MonitorTree::hasRoom() {
  // This is 67108864 bytes. The check comes before something is added, so the total can end
  // somewhat above it.
  constexpr size_t kMostBytes = 64 << 20;
  if (bytes_ < kMostBytes) return true;
  // Reports once in the life of this object, even if the tree empties and fills again; otherwise
  // each refused event would make a message.
  if (!std::exchange(hasBeenFull_, true))
    report_("The monitor is full, and leaves out what is opened until something else is closed");
  return false;
}

TREE_Node* MonitorTree::create(TREE_Node& parent, const ProfileAction& action,
                               const EventView& event) {
  // Clients refuse a tree that is much deeper.
  constexpr int kDeepest = 60;
  auto name = action.parameters.size() > 1 ? textOf(action.parameters[1], event) : std::nullopt;
  // Without a usable name there is nothing to create, and a parent at depth 60 gets no children.
  if (!name || name->empty() || parent.depth == kDeepest) return nullptr;
  TREE_Node* node = nullptr;
  // A child of that name is used as it is. Creating a counter twice therefore does not reset it,
  // and needs no room.
  if (TREE_Node_FindChild(tree_.get(), &parent, *name, &node) != kTREE_OK) {
    if (!hasRoom() || TREE_Node_Add(tree_.get(), &parent, nullptr, *name, &node) != kTREE_OK)
      return nullptr;
    node->info.attributes = firstAttributes(action, event);
    // Has to follow the attributes, which are part of the size that destroy subtracts later.
    bytes_ += sizeOf(*node);
  }
  return node;
}

void MonitorTree::destroy(TREE_Node& node) {
  // The root stays, since every path of an action starts there.
  if (!node.parent) return;
  if (shared_) {
    // Must come before the deletion, as the places in the shared monitor are known from the nodes
    // alone. While shared_ is null, nothing has been copied there.
    withdraw(node);
    SharedMonitor_Update(shared_);
  }
  // Measured while the node and all below it still exist.
  bytes_ -= sizeOf(node);
  TREE_Node_Delete(tree_.get(), &node, true);
}

void MonitorTree::run(const ProfileAction& action, const EventView& event) {
  const auto [effect, isShared] = meaningOf(action.kind);
  if (effect == kNone || action.parameters.empty()) return;
  // For an action that creates, this is the parent, and the next step goes on to the child. For
  // the others it is the node itself.
  TREE_Node* node = find(action.parameters[0].path, event);
  if (node && keywordOf(action.kind).role == ActionRole::kCreates)
    node = create(*node, action, event);
  if (!node) return;

  AttributeList& attributes = node->info.attributes;
  switch (effect) {
    case kAddReference: changeReferences(attributes, 1); break;
    case kSetValue:
      // Setting a value also needs room, as it can make an existing node larger.
      if (action.parameters.size() < 2 || !hasRoom()) break;
      // Takes the old size out and puts the new one in: 200 bytes before and 260 after add 60. The
      // list may be another one after setValue, so its size is read anew.
      bytes_ -= attributes.get()->allocated;
      setValue(attributes, action.parameters[1], event);
      bytes_ += attributes.get()->allocated;
      break;
    case kIncrease:
    case kDecrease:
    case kSetCounter:
      // Without a second parameter a counter is set to 0, or changed by 1.
      if (const auto amount = numberOf(action, 1, event, effect == kSetCounter ? 0 : 1))
        count(attributes, effect, *amount);
      break;
    case kAddSample:
      if (const auto sample = numberOf(action, 1, event)) addSample(attributes, *sample);
      break;
    case kRelease:
      // Returns at once, because the node no longer exists and must not reach publish.
      if (changeReferences(attributes, -1) == 0) return destroy(*node);
      break;
    case kDestroy: return destroy(*node);
    default: break;
  }
  // The action decides this, not the node. A plain IncreaseCounter on a shared counter changes the
  // tree, and the copy follows with the next sharing action.
  if (isShared) publish(*node);
}

// Null unless the node is a shared object whose entry exists.
SharedMonitor_Entry* MonitorTree::entryOf(const TREE_Node* node) {
  const BREM_Attr* index = node ? node->info.attributes.find(kBREM_MONATTRIB_INDEX) : nullptr;
  // The shared monitor is attached when the first node with an index needs it. The flag is set
  // before the try, so a failure is reported once and not repeated with each event.
  if (index && !std::exchange(hasTriedSharing_, true)) {
    char* id = nullptr;
    if (BREV_CreateQueueId(files_.name.c_str(), files_.folder.c_str(), &id, nullptr) != 0 ||
        SharedMonitor_Attach(&shared_, id, true, nullptr, nullptr) != 0)
      report_("The shared monitor cannot be made in " + files_.folder);
    BREV_FreeQueueId(id, nullptr);
  }
  // A negative index becomes a huge number as size_t, so the one comparison below refuses it as
  // well.
  const size_t number = BREM_Attr_GetInteger(index);
  return index && shared_ && number < shared_->entries.size() ? &shared_->entries[number] : nullptr;
}

// A counter has its place in the entry of its direct parent. With index 3 in the parent and offset
// 1 here, it is counters[1] of entries[3].
int32_t* MonitorTree::sharedCounterOf(const TREE_Node& node) {
  const BREM_Attr* offset = node.info.attributes.find(kBREM_MONATTRIB_OFFSET);
  SharedMonitor_Entry* entry = offset ? entryOf(node.parent) : nullptr;
  const size_t number = BREM_Attr_GetInteger(offset);
  return entry && number < std::size(entry->counters) ? &entry->counters[number] : nullptr;
}

void MonitorTree::publish(const TREE_Node& node) {
  const AttributeList& attributes = node.info.attributes;
  // The node may be an object, a counter or neither; both questions are asked, and null means
  // there is nothing to copy.
  if (SharedMonitor_Entry* entry = entryOf(&node)) {
    platform::copyTerminated(node.info.name, entry->name, sizeof entry->name);
    // An object made without counting references still shows 1, as an entry in use.
    entry->count = std::max(attributes.integer(kBREM_MONATTRIB_REFERENCES), 1);
    entry->isInUse = true;
  }
  if (int32_t* counter = sharedCounterOf(node)) {
    // The shared counters are integers, so an average loses its fraction: 2.9 is copied as 2.
    const BREM_Attr* average = attributes.find(kBREM_MONATTRIB_AVERAGE);
    *counter = average ? limited(BREM_Attr_GetDouble(average))
                       : attributes.integer(kBREM_MONATTRIB_COUNTER);
  }
  if (shared_) SharedMonitor_Update(shared_);
}

// Clears the copies of the node and of all below it. The nodes keep their index and offset, which
// the search for the places depends on.
void MonitorTree::withdraw(const TREE_Node& node) {
  for (const TREE_Node* child = node.firstChild; child; child = child->nextSibling)
    withdraw(*child);
  // Needed when a counter is destroyed alone; if its object goes too, the whole entry is emptied
  // anyway.
  if (int32_t* counter = sharedCounterOf(node)) *counter = 0;
  if (SharedMonitor_Entry* entry = entryOf(&node)) *entry = {};
}

}  // namespace svclayer
