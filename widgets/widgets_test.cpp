// The shared windows, and the routine with which all widget tests answer dialogs.
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include <QGuiApplication>
#include <QMessageBox>
#include <QScreen>
#include <QTimer>
#include <QVBoxLayout>
#include <future>

#include "widgets/icons.h"
#include "widgets/message_box.h"
#include "widgets/property_sheet.h"
#include "widgets/testing/user.h"
#include "widgets/waiting.h"

namespace widgets::testing {
namespace {

// Tests the sheet, message boxes, background work, icons and the dialog watch by playing the user.
// Where a call blocks in a modal dialog, the user's steps go to answering, which runs them while
// the dialog is open. This page serves the sheet tests: it notes activate, apply and cancel in a
// log that its pages share, so one string shows which pages were called and in what order, and its
// two flags make it refuse to be left or applied.
struct Page : PropertyPage {
  Page(std::string& log, char name) : log(log), name(name) {}
  void activate() override { note("activate"); }
  bool leave() override { return mayLeave; }
  bool apply() override { return note("apply"), mayApply; }
  void cancel() override { note("cancel"); }
  // The braces make a string of two characters; parentheses would repeat the semicolon as often as
  // the character code of the name. "apply" on page a adds "apply a;".
  void note(const char* what) { log += what + (" " + std::string{name, ';'}); }

  std::string& log;
  char name;
  bool mayLeave = true, mayApply = true;
};

TEST(PropertySheet, PagesCanHoldTheUserAndAnApplyOutlastsCancel) {
  std::string log;
  PropertySheet sheet(nullptr, "Sheet");
  auto *first = new Page(log, 'a'), *second = new Page(log, 'b');
  sheet.addPage("A", first);
  sheet.addPage("B", second);
  sheet.setHelp([&] { log += "help;"; });
  const auto user = [&](QWidget&) {
    EXPECT_FALSE(find(sheet, "apply").isEnabled());
    first->mayLeave = false;
    turnToPage(sheet, "B");
    click(sheet, "ok");
    EXPECT_TRUE(first->isVisible());
    // Only the opening has left a trace: neither the tab nor ok got past leave(), so nothing was
    // applied. The exchange also empties the log for the next step.
    EXPECT_EQ(std::exchange(log, ""), "activate a;");

    first->mayLeave = true;
    second->mayApply = false;
    second->setModified();
    click(sheet, "ok");
    EXPECT_TRUE(second->isVisible());
    // Ok applies a too, though only b was marked as modified. Since b refuses, the sheet stays
    // open and turns to b.
    EXPECT_EQ(std::exchange(log, ""), "apply a;apply b;activate b;");

    second->mayApply = true;
    click(sheet, "apply");
    EXPECT_FALSE(find(sheet, "apply").isEnabled());
    EXPECT_TRUE(find(sheet, "ok").hasFocus());
    press(sheet, Qt::Key_F1);
    EXPECT_EQ(log, "apply a;apply b;help;");
    find(sheet, "cancel").setFocus();
    // Page b is shown, so the first Ctrl+Tab wraps round to a and the second goes on to b. Backtab
    // then leads back to a.
    for (Page* shown : {first, second}) {
      press(sheet, Qt::Key_Tab, Qt::ControlModifier);
      EXPECT_TRUE(shown->isVisible());
    }
    press(sheet, Qt::Key_Backtab, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_TRUE(first->isVisible());
    log.clear();
    press(sheet, Qt::Key_Escape);
  };
  // Escape ends the sheet, yet run() returns true because the earlier apply succeeded.
  answering([&] { EXPECT_TRUE(sheet.run()); }, {{"Sheet", user}});
  EXPECT_EQ(log, "cancel a;cancel b;");
}

TEST(PropertySheet, IsAsHighAsItsPagesWantUpToTheScreen) {
  struct Box : QWidget {
    explicit Box(int height) : height(height) {}
    QSize sizeHint() const override { return {100, height}; }
    const int height;
  };
  const int screen = QGuiApplication::primaryScreen()->availableGeometry().height();
  // One height fits and one does not. On a screen of 1000 the sheet must be higher than 800 for
  // the first and than 900 for the second, and lower than 1000 for both.
  for (const int wanted : {screen * 4 / 5, screen * 2}) {
    std::string log;
    PropertySheet sheet(nullptr, "Sheet");
    auto* page = new Page(log, 'a');
    (new QVBoxLayout(page))->addWidget(new Box(wanted));
    sheet.addPage("A", page);
    const auto look = [&](QWidget&) {
      EXPECT_GT(sheet.height(), std::min(wanted, screen * 9 / 10));
      EXPECT_LT(sheet.height(), screen);
      click(sheet, "ok");
    };
    answering([&] { sheet.run(); }, {{"Sheet", look}});
  }
}

TEST(MessageBox, ShowsPlainTextAndEscapeIsTheLastButton) {
  const auto escape = [](QWidget& dialog) {
    EXPECT_EQ(static_cast<QMessageBox&>(dialog).textFormat(), Qt::PlainText);
    press(dialog, Qt::Key_Escape);
  };
  const auto ask = [](Buttons buttons) {
    return showMessage(nullptr, "Ask", "<b>so</b>", Sign::kQuestion, buttons);
  };
  answering(
      [&] {
        EXPECT_EQ(ask(Buttons::kYesNo), Answer::kNo);
        EXPECT_EQ(ask(Buttons::kYesNoCancel), Answer::kCancel);
        EXPECT_EQ(ask(Buttons::kYesNoCancel), Answer::kYes);
      },
      {{"Ask", escape}, {"Ask", escape}, box("Ask", "<b>", "yes")});
}

TEST(Waiting, TheWindowLivesButCannotBeClosed) {
  QWidget window;
  window.show();
  std::promise<void> looked;
  // Even with no delay this waits for an event loop, here the one in runInBackground, so it looks
  // while the window is frozen.
  QTimer::singleShot(0, [&] {
    EXPECT_FALSE(window.close());
    EXPECT_FALSE(window.isEnabled());
    looked.set_value();
  });
  const auto work = [&] {
    // Keeps the worker from finishing, and so the window from being enabled, before the timer has
    // looked.
    looked.get_future().wait();
    throw std::range_error("from the worker");
  };
  EXPECT_THROW(runInBackground(window, work), std::range_error);
  EXPECT_TRUE(window.isEnabled());
  EXPECT_EQ(QGuiApplication::overrideCursor(), nullptr);
}

TEST(Icons, ComeFromBreezeWithoutADesktopAndNeverLack) {
  EXPECT_EQ(icon("network-server-database").name(), "network-server-database");
  EXPECT_FALSE(icon("nothing_like_it").pixmap(16).isNull());
}

TEST(Answering, FailsInsteadOfHanging) {
  const auto show = [] { showMessage(nullptr, "Surprise", "text"); };
  // Each check passes only if its statement fails exactly once with that text: for a dialog
  // outside any answering, for an answer that closes nothing, and for a dialog that does not come.
  EXPECT_NONFATAL_FAILURE(show(), "unexpected dialog \"Surprise\"");
  EXPECT_NONFATAL_FAILURE(answering(show, {{"Surprise", [](QWidget&) {}}}), "left open");
  EXPECT_NONFATAL_FAILURE(answering([] {}, {box("Absent", "")}), "never opened");
}

}  // namespace
}  // namespace widgets::testing
