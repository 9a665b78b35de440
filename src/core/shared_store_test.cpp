#include "core/shared_store.hpp"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include "core/testing.hpp"

namespace ravo::core {
namespace {

struct Notes {
    StoreVersion version;
    std::vector<std::string> notes = std::vector<std::string>(1, "built-in");

    static constexpr std::string_view file_name = "notes.json";
    static constexpr StoreTexts texts{"notes unreadable", "notes invalid"};
    static constexpr std::string_view record_name = "Notes";
    static constexpr auto fields = Fields{
        defaulted("version", &Notes::version),
        defaulted("notes", &Notes::notes, std::initializer_list<std::string>{}),
    };
};

using Texts = std::vector<std::string>;

Result<void> add(SharedStore<Notes>& store, std::string note) {
    return store.edit([&](Notes& file) -> Result<void> {
        if (note.empty()) return Error{"an empty note"};
        file.notes.push_back(note);
        return {};
    });
}

struct SharedStoreTest : testing::Test {
    TempDir dir;
    std::filesystem::path file = dir / "notes.json";
    LogCapture log;

    Texts on_disk() { return load_store<Notes>(file, Notes::texts).notes; }
};

TEST_F(SharedStoreTest, EditsOfTwoProgramsAddUp) {
    SharedStore<Notes> window(dir.path()), gateway(dir.path());
    ASSERT_TRUE(add(window, "a"));
    ASSERT_TRUE(add(gateway, "b"));
    EXPECT_EQ(add(gateway, "").error().message, "an empty note");
    EXPECT_EQ(read_text(file),
              "{\n  \"version\": 1,\n  \"notes\": [\n    \"built-in\",\n"
              "    \"a\",\n    \"b\"\n  ]\n}");
    EXPECT_EQ(window.copy().notes, (Texts{"built-in", "a", "b"}));
    EXPECT_TRUE(log.lines().empty());
}

TEST_F(SharedStoreTest, WhileAnotherProgramHoldsTheFileOnlyWritingWaits) {
    SharedStore<Notes> store(dir.path());
    ASSERT_TRUE(add(store, "a"));
    const auto held = FileLock::acquire(dir / ".notes.json.lock").value();

    write_text(file, R"({"notes":["theirs"]})");
    EXPECT_TRUE(store.amend([](Notes& notes) {
        notes.notes.push_back("ours");
        return true;
    }));
    EXPECT_EQ(store.copy().notes, (Texts{"theirs", "ours"}));
    EXPECT_TRUE(store.sync(std::chrono::milliseconds(1)).error().is(std::errc::timed_out));
    EXPECT_EQ(on_disk(), Texts{"theirs"});
}

TEST_F(SharedStoreTest, AFailedSaveChangesNothingButAnAmendmentHoldsAndIsWrittenLater) {
    std::filesystem::create_directory(file);
    SharedStore<Notes> store(dir.path());
    const std::string refused = "目标路径是目录，拒绝替换 " + file.string();
    EXPECT_EQ(add(store, "lost").error().message, refused);
    EXPECT_EQ(store.copy().notes, Texts{"built-in"});

    const auto take_key = [](Notes& notes) {
        if (notes.notes.front() == "key") return false;
        notes.notes.front() = "key";
        return true;
    };
    EXPECT_TRUE(store.amend(take_key));
    EXPECT_FALSE(store.amend(take_key));
    EXPECT_EQ(store.copy().notes, Texts{"key"});
    EXPECT_EQ(store.sync().error().message, refused);

    // Another program edits the file first. Its edit must stay, and so must the amendment.
    std::filesystem::remove(file);
    SharedStore<Notes> other(dir.path());
    ASSERT_TRUE(add(other, "theirs"));
    ASSERT_TRUE(store.sync());
    EXPECT_EQ(on_disk(), (Texts{"key", "theirs"}));
    EXPECT_EQ(store.copy().notes, on_disk());
}

TEST_F(SharedStoreTest, KeepsWhatItHasWhenTheFileBreaksAndSetsThatAside) {
    SharedStore<Notes> store(dir.path());
    ASSERT_TRUE(add(store, "a"));
    write_text(file, R"({"notes":["typo",]})");
    ASSERT_TRUE(store.sync());
    ASSERT_TRUE(store.sync());
    EXPECT_EQ(log.lines().size(), 1u) << "reported once";
    EXPECT_TRUE(log.has("notes invalid error="));
    EXPECT_EQ(store.copy().notes, (Texts{"built-in", "a"}));

    ASSERT_TRUE(add(store, "b"));
    EXPECT_EQ(on_disk(), (Texts{"built-in", "a", "b"}));
    EXPECT_TRUE(log.has("notes.json.invalid-"));
}

// Uses up all file descriptors that the program may still open.
struct NoDescriptors {
    NoDescriptors() {
        getrlimit(RLIMIT_NOFILE, &before);
        const rlimit none{0, before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
    }
    ~NoDescriptors() { setrlimit(RLIMIT_NOFILE, &before); }
    rlimit before{};
};

TEST_F(SharedStoreTest, AFileThatCannotBeReadNowIsLeftAlone) {
    SharedStore<Notes> store(dir.path()), other(dir.path());
    ASSERT_TRUE(add(store, "a"));
    ASSERT_TRUE(add(other, "theirs"));
    const std::string before = read_text(file);
    {
        const NoDescriptors none;
        EXPECT_TRUE(add(store, "b").error().is(std::errc::too_many_files_open));
    }
    EXPECT_EQ(read_text(file), before);
    ASSERT_TRUE(add(store, "c"));
    EXPECT_EQ(on_disk(), (Texts{"built-in", "a", "theirs", "c"}));
}

TEST_F(SharedStoreTest, AFileThatIsNotTextIsUnreadable) {
    write_text(file, "{\"notes\":[\"\xff\"]}");
    EXPECT_EQ(on_disk(), Texts{"built-in"});
    EXPECT_TRUE(log.has("notes unreadable error="));
    SharedStore<Notes> store(dir.path());
    ASSERT_TRUE(add(store, "cut in a character: \xe4\xb8"));
    EXPECT_EQ(on_disk().back(), "cut in a character: \uFFFD");
}

TEST_F(SharedStoreTest, WithoutADirectoryItLivesInMemory) {
    SharedStore<Notes> store(std::nullopt);
    ASSERT_TRUE(add(store, "a"));
    ASSERT_TRUE(store.sync());
    EXPECT_EQ(store.copy().notes, (Texts{"built-in", "a"}));
}

}  // namespace
}  // namespace ravo::core
