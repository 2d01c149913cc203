#include "native/calls/call_script.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>

#include "base/text.h"

namespace game_runtime {
namespace {

using namespace std::string_literals;

const Uuid kUuid{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
const std::string kUuidText = "00010203-0405-0607-0809-0A0B0C0D0E0F";

TEST(Uuid, AsTextAndBack) {
  EXPECT_EQ(base::uuidtext(kUuid), kUuidText);
  EXPECT_EQ(ParseUuid("00010203-0405-0607-0809-0a0b0c0d0e0f"), kUuid);
  for (const char* text :
       {"", "00010203-0405-0607-0809-0A0B0C0D0E0", "0001020304-05-0607-0809-0A0B0C0D0E0F",
        "00010203-0405-0607-0809-0A0B0C0D0E0G", "00010203-0405-0607-0809-0A0B0C0D0E0F0",
        "-0010203-0405-0607-0809-0A0B0C0D0E0F"})
    EXPECT_FALSE(ParseUuid(text)) << text;
  const Uuid uuid = RandomUuid();
  EXPECT_EQ(uuid[6] >> 4, 4);
  EXPECT_EQ(uuid[8] >> 6, 2);
  EXPECT_NE(uuid, RandomUuid());
}

TEST(Json, WhatWeWriteOthersRead) {
  std::string text;
  for (int c = 0; c < 128; ++c) text += char(c);
  text += "é€😀";
  EXPECT_EQ(nlohmann::json::parse(JsonString(text)), text);
  EXPECT_EQ(JsonObjectStrings("{" + JsonString(text) + ":" + JsonString(text) + "}"),
            (JsonStrings{{text, text}}));
  EXPECT_EQ(JsonString("\t\""), "\"\\u0009\\\"\"");
}

TEST(Json, StringsOfAnObject) {
  EXPECT_EQ(JsonObjectStrings(" {} "), JsonStrings());
  EXPECT_EQ(JsonObjectStrings(R"({"a": [1, {"b": null}]})"), JsonStrings());
  EXPECT_EQ(JsonObjectStrings(R"({"a":"1","a":"\u0000\ud83d\ude00\/", "n": -0.5e+7 , "t":true})"),
            (JsonStrings{{"a", "\0😀/"s}}));

  auto nested = [](int levels) {  // the member's value is the first
    return "{\"a\":" + std::string(levels - 1, '[') + "1" + std::string(levels - 1, ']') + "}";
  };
  EXPECT_TRUE(JsonObjectStrings(nested(64)));
  for (const std::string& bad : {nested(65),
                                 "{} x"s,
                                 "{}\0"s,
                                 ""s,
                                 "{"s,
                                 "[]"s,
                                 R"({"a":01})"s,
                                 R"({"a":.5})"s,
                                 R"({"a":1.})"s,
                                 R"({"a":-})"s,
                                 R"({"a":1e})"s,
                                 R"({"a":1,})"s,
                                 R"({"a" 1})"s,
                                 R"({a:1})"s,
                                 "{\"a\":\"\t\"}"s,
                                 R"({"a":"\udc00"})"s,
                                 R"({"a":"\ud800x"})"s,
                                 R"({"a":"\ud800\u0041"})"s,
                                 R"({"a":"\x41"})"s,
                                 R"({"a":"\u00g0"})"s,
                                 R"({"a":"\u-001"})"s,
                                 R"({"a":"\)"s,
                                 R"({"a":tru})"s,
                                 "\xef\xbb\xbf{}"s})
    EXPECT_FALSE(JsonObjectStrings(bad)) << bad;
}

std::string payload(const std::string& script) {
  auto steps = ParseCallScript(script);
  return steps ? CallScriptPushPayload(steps->at(0), kUuid) : steps.err().text();
}

TEST(CallScript, PushesCarryWhatTheirStepSays) {
  const std::string uuid = "\"uuid\":\"" + kUuidText + "\"";
  EXPECT_EQ(payload("push alice Alice Smith x=1"),
            "{" + uuid + R"(,"handle":"alice","name":"Alice Smith","x":"1"})");
  EXPECT_EQ(payload("push - k=a b"), "{" + uuid + R"(,"k":"a b"})");
  EXPECT_EQ(payload("push uuid=abc"), R"({"uuid":"abc"})");
  EXPECT_EQ(payload("push =a -b=c k=d=e"),
            "{" + uuid + R"(,"handle":"=a","name":"-b=c","k":"d=e"})");
  EXPECT_EQ(payload("push-invalid"), "{}");
  EXPECT_EQ(payload("push-invalid bob"), R"({"handle":"bob"})");
}

TEST(CallScript, StepsWithFaults) {
  auto steps = ParseCallScript(" ; push bob;;\n wait 250 ;dtmf 12# ;refuse dnd");
  ASSERT_TRUE(steps);
  ASSERT_EQ(steps->size(), 4);
  EXPECT_EQ((*steps)[1].Number(), 250);
  EXPECT_EQ((*steps)[2].arguments[0], "12#");

  const std::string refuse =
      "calls script step 'refuse' takes one of dnd, blocked, restricted, protected, sensitive, "
      "unentitled, unknown, off";
  const std::pair<const char*, std::string> cases[] = {
      {"push; Answer", "unknown calls script step 'Answer'"},
      {"hold", "calls script step 'hold' needs an argument"},
      {"refuse maybe", refuse},
      {"refuse dnd blocked", refuse},
      {"push bob Bob name=Robert", "calls script step 'push' gives 'name' twice"},
      {"push-invalid uuid=1", "calls script step 'push-invalid' has no uuid"},
      {"push-file /none x", "calls script push-file: cannot read /none x"},
      {"push-file /", "calls script push-file: /: read error"},
  };
  for (const auto& [script, error] : cases)
    EXPECT_EQ(ParseCallScript(script).err().text(), error) << script;
}

TEST(CallScript, PushesFromFiles) {
  const std::string path =
      std::filesystem::temp_directory_path() / ("call script test " + std::to_string(getpid()));
  auto push = [&](const std::string& content) {
    std::ofstream(path, std::ios::binary) << content;
    return payload("push-file  " + path + " \n");
  };
  const std::string uuid = "\"uuid\":\"" + kUuidText + "\"";
  EXPECT_EQ(push(R"( { "a":1})"), " {" + uuid + R"(, "a":1})");
  EXPECT_EQ(push("{ }"), "{" + uuid + " }");
  EXPECT_EQ(push(R"({"uuid":"own"})"), R"({"uuid":"own"})");
  EXPECT_EQ(push(R"({"uuid":1})"), "{" + uuid + R"(,"uuid":1})");
  const std::string padding(65536 - 2, ' ');
  EXPECT_EQ(push("{" + padding + "}").size(), 65536 + uuid.size());
  EXPECT_EQ(push("{" + padding + " }"),
            "calls script push-file: " + path + ": longer than the push payload's limit");
  EXPECT_EQ(push("[]"), "calls script push-file: " + path + " is not one JSON object");
  std::filesystem::remove(path);
}

}  // namespace
}  // namespace game_runtime
