#include "pages/pages.hpp"

#include <gtest/gtest.h>

using ravo::pages::embedded_file;

TEST(Pages, AreFoundUnderTheirPathsAndNothingElseIs) {
    const auto first = embedded_file("/");
    ASSERT_TRUE(first);
    EXPECT_TRUE(first->content.starts_with("<!doctype html>"));
    EXPECT_TRUE(first->content.ends_with("</html>\n")) << "cut off";
    EXPECT_EQ(first->content_type, "text/html; charset=utf-8");
    EXPECT_EQ(embedded_file("//index.html")->content, first->content);
    EXPECT_EQ(embedded_file("/app.js")->content_type, "text/javascript; charset=utf-8");
    for (const char* path : {"/App.js", "/../app.js", "/app.js/", "/etc/passwd"})
        EXPECT_FALSE(embedded_file(path)) << path;
}
