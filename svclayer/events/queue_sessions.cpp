// A row of the table belongs to whoever holds a lock on its first byte. Such a lock goes with its
// process, which tells that a session has gone without trusting a stored process number.
#include <unistd.h>

#include "platform/trusted_file.h"
#include "svclayer/events/queue_files.h"

namespace svclayer {
namespace {

// What the service wants of the session in a row; else the row itself. `control` may be null.
SessionRow orderFor(const SharedFile* control, size_t index, const SessionRow& row) {
  SessionRow order{};
  const bool isRead = control && pread(control->file().descriptor(), &order, sizeof order,
                                       offsetOfOrder(index)) == sizeof order;
  return isRead && order.number == row.number && order.process == row.process ? order : row;
}

}  // namespace

SessionSeat::SessionSeat(platform::File queue, std::shared_ptr<const SharedFile> control,
                         size_t index, const SessionRow& row)
    : queue_(std::move(queue)),
      unshared_(queue_.descriptor()),
      control_(std::move(control)),
      index_(index),
      row_(row) {}

SessionSeat::~SessionSeat() {
  if (unshared_.isReused()) {
    queue_.release();
    return;
  }
  // A forked child has only inherited the seat.
  const SessionRow free{};
  if (getpid() == row_.process)
    std::ignore = pwrite(queue_.descriptor(), &free, sizeof free, offsetOfRow(index_));
}

SessionRow SessionSeat::read() const { return orderFor(control_.get(), index_, row_); }

}  // namespace svclayer

using namespace svclayer;

std::vector<SessionRow> EventQueue::rows() const {
  std::vector<SessionRow> rows(kSessionRows);
  file_->read(offsetOfRow(0), rows.data(), rows.size() * sizeof(SessionRow));
  return rows;
}

std::pair<int32_t, std::unique_ptr<SessionSeat>> EventQueue::addSession(uint32_t mask) {
  platform::File own = platform::tryOpenTrusted(files_.queue, O_RDWR, 0, files_.accounts);
  if (!isQueueSound()) return {};
  std::scoped_lock threads(seatMutex_, sendMutex_);
  const bool isAlone = file_->lock();
  int32_t number = file_->load<int32_t>(offsetof(QueueHeader, lastSession));
  do number = (number + 1u) & INT32_MAX;
  while (number == 0 || findRow(number));
  file_->store<int32_t>(offsetof(QueueHeader, lastSession), number);
  if (isAlone) file_->unlock();

  // The rows that killed processes have left come last: each costs a system call to find.
  const std::vector<SessionRow> known = rows();
  for (bool takesAny : {false, true}) {
    for (size_t index = 0; own && index < kSessionRows; ++index) {
      struct flock range = firstByteAt(offsetOfRow(index));
      if ((!takesAny && known[index].number != 0) ||
          fcntl(own.descriptor(), F_OFD_SETLK, &range) != 0)
        continue;
      const SessionRow row{number, getpid(), mask, 0};
      file_->store<SessionRow>(offsetOfRow(index), row);
      return {number, std::make_unique<SessionSeat>(std::move(own), control_, index, row)};
    }
  }
  return {number, nullptr};
}

void EventQueue::setNextSessionNumber(int32_t number) {
  if (isQueueSound())
    file_->store<int32_t>(offsetof(QueueHeader, lastSession), std::max(number, 1) - 1);
}

bool EventQueue::isHeld(size_t index) const {
  return isLocked(file_->file(), firstByteAt(offsetOfRow(index)));
}

std::optional<size_t> EventQueue::findRow(int32_t session) const {
  const std::vector<SessionRow> known = rows();
  for (size_t index = 0; session != 0 && index < known.size(); ++index)
    if (known[index].number == session && isHeld(index)) return index;
  return std::nullopt;
}

std::vector<SessionRow> EventQueue::sessions() const {
  std::vector<SessionRow> found;
  if (!isQueueSound()) return found;
  const std::vector<SessionRow> known = rows();
  for (size_t index = 0; index < known.size(); ++index)
    if (known[index].number != 0 && isHeld(index))
      found.push_back(orderFor(control_.get(), index, known[index]));
  return found;
}

bool EventQueue::change(int32_t session, const std::function<void(SessionRow&)>& edit) {
  const auto index = isSound() && control_ ? findRow(session) : std::nullopt;
  if (!index) return false;
  SessionRow order = orderFor(control_.get(), *index, file_->load<SessionRow>(offsetOfRow(*index)));
  edit(order);
  control_->store<SessionRow>(offsetOfOrder(*index), order);
  return true;
}

bool EventQueue::addFlags(int32_t session, uint32_t flags) {
  return change(session, [=](SessionRow& order) { order.flags |= flags; });
}

bool EventQueue::setMask(int32_t session, uint32_t mask) {
  return change(session, [=](SessionRow& order) { order.mask = mask; });
}

std::optional<uint32_t> EventQueue::serviceMask() const {
  if (!control_ || !control_->load<uint32_t>(offsetof(ControlHeader, hasServiceMask)))
    return std::nullopt;
  return control_->load<uint32_t>(offsetof(ControlHeader, serviceMask));
}

void EventQueue::setServiceMask(std::optional<uint32_t> mask) {
  if (!isSound() || !control_) return;
  control_->store<uint32_t>(offsetof(ControlHeader, serviceMask), mask.value_or(0));
  control_->store<uint32_t>(offsetof(ControlHeader, hasServiceMask), mask.has_value());
}
