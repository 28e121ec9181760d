/*
 * Checks how words are sorted into switches and arguments, how values are read, and how later
 * changes move the words. `Parse` builds an object from a list of words, and `Arguments` copies
 * the argument part so that it can be compared with a list. Only the last test touches the object
 * of the process.
 */
#include "base/diagnostics/command_line.h"

#include <gtest/gtest.h>

namespace base {
namespace {

using Strings = std::vector<std::string>;

CommandLine Parse(const Strings& argv) {
  CommandLine command_line;
  command_line.InitFromArgv(argv);
  return command_line;
}

Strings Arguments(const CommandLine& command_line) {
  return {command_line.arguments().begin(), command_line.arguments().end()};
}

TEST(CommandLineTest, TellsSwitchesFromArguments) {
  // Only "--" stops the parsing of switches, whereas a plain argument doesn't: "--later" after "x"
  // is still a switch.
  const struct {
    Strings argv;
    CommandLine::SwitchMap switches;
    Strings arguments;
  } kCases[] = {
      {{}, {}, {}},
      {{"prog"}, {}, {}},
      {{"prog", "--a=1", "-b", "x", "--", "--c"}, {{"a", "1"}, {"b", ""}}, {"x", "--", "--c"}},
      {{"prog", "--a=1", "--a=2"}, {{"a", "2"}}, {}},
      {{"prog", "--k=v=w", "x", "--later"}, {{"k", "v=w"}, {"later", ""}}, {"x"}},
      {{"prog", "-", " --s=1 \n", " x "}, {{"s", "1"}}, {"-", "x"}},
      {{"prog", "--Foo"}, {{"Foo", ""}}, {}},
  };
  for (const auto& [argv, switches, arguments] : kCases) {
    const CommandLine command_line = Parse(argv);
    EXPECT_EQ(command_line.switches(), switches) << command_line.GetCommandLineString();
    EXPECT_EQ(Arguments(command_line), arguments) << command_line.GetCommandLineString();
  }
}

TEST(CommandLineTest, AnswersByLowerCaseName) {
  // The value of "b" is valid UTF-8 but not ASCII. The byte 0xFF occurs in no valid UTF-8 text, so
  // only the native form returns the value of "c".
  const CommandLine command_line = Parse({"prog", "--Foo", "--b=\xC3\xA4", "--c=\xFF", "--d=1"});
  EXPECT_TRUE(command_line.HasSwitch("b"));
  EXPECT_FALSE(command_line.HasSwitch("foo"));
  EXPECT_EQ(command_line.GetSwitchValueASCII("b"), "");
  EXPECT_EQ(command_line.GetSwitchValueUTF8("b"), "\xC3\xA4");
  EXPECT_EQ(command_line.GetSwitchValueUTF8("c"), "");
  EXPECT_EQ(command_line.GetSwitchValueNative("c"), "\xFF");
  EXPECT_EQ(command_line.GetSwitchValueASCII("d"), "1");
  EXPECT_EQ(command_line.GetSwitchValueASCII("e"), "");
  EXPECT_DEATH(command_line.HasSwitch("Foo"), "");
}

TEST(CommandLineTest, KeepsSwitchesBeforeArguments) {
  CommandLine command_line = Parse({" prog ", "--a=1", "x"});
  command_line.AppendSwitch("b");
  command_line.AppendSwitchASCII("-a", "2");
  command_line.AppendArg("--y");
  EXPECT_EQ(command_line.argv(), (Strings{"prog", "--a=1", "--b", "-a=2", "x", "--y"}));
  EXPECT_EQ(command_line.GetSwitchValueASCII("a"), "2");

  // Drops both "--a=1" and "-a=2", so the arguments begin at index 2 instead of 4.
  command_line.RemoveSwitch("a");
  command_line.RemoveSwitch("missing");
  EXPECT_FALSE(command_line.HasSwitch("a"));
  EXPECT_EQ(command_line.argv(), (Strings{"prog", "--b", "x", "--y"}));
  EXPECT_EQ(Arguments(command_line), (Strings{"x", "--y"}));

  // The escaped quote doesn't end the quoted part, and the double and trailing spaces add no empty
  // words. This puts 3 words before the 4 that were left, which makes 7.
  command_line.PrependWrapper("sudo  -u 'some \\' body' ");
  EXPECT_EQ(command_line.GetCommandLineString(), "sudo -u 'some \\' body' prog --b x --y");
  EXPECT_EQ(command_line.argv().size(), 7u);
  EXPECT_EQ(Arguments(command_line), (Strings{"x", "--y"}));
}

TEST(CommandLineTest, IsMadeOnceForTheProcess) {
  const char* const first[] = {"prog", "--one"};
  const char* const second[] = {"prog", "--two"};
  // Holds only if nothing in this process has called `Init` before, because no function resets the
  // object.
  EXPECT_FALSE(CommandLine::InitializedForCurrentProcess());
  EXPECT_TRUE(CommandLine::Init(2, first));
  EXPECT_FALSE(CommandLine::Init(2, second));
  EXPECT_TRUE(CommandLine::ForCurrentProcess()->HasSwitch("one"));
}

}  // namespace
}  // namespace base
