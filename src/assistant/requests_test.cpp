#include "assistant/requests.hpp"

#include <gtest/gtest.h>

using namespace ravo::assistant;

namespace {

TEST(Requests, QuestionsAreToldFromOrders) {
    for (const char* question : {"How do I publish a package to npm?",
                                 "What publishes a package?",
                                 "npm 包怎么发布？",
                                 "Tell me how to publish it",
                                 "Explain git rebase",
                                 "请问如何发布 npm 包",
                                 "我写好了一个包，怎么发布",
                                 "安装 docker 的命令是什么",
                                 "node_modules 能删吗",
                                 "Can you explain how to publish?",
                                 "Is it safe to run npm audit fix?",
                                 "能删掉 .git 吗",
                                 "能不能直接删 node_modules？",
                                 "要不要升级 node",
                                 "新建分支用什么命令",
                                 "删除分支怎么操作",
                                 "发布 npm 包的命令",
                                 "给我删除分支的命令",
                                 "npm publish 的用法",
                                 "Could you give me the command to publish?",
                                 "Should I run npm audit fix",
                                 "do i need to install docker",
                                 "Give me an example of git rebase",
                                 "Can you teach me to publish to npm",
                                 "请解释一下 npm publish",
                                 "给个 git rebase 的例子",
                                 "git reset 和 git revert 的区别",
                                 "有没有办法撤销提交",
                                 "npm ERR! 404\nnpm ERR! no such package\n\nWhat does this mean?"})
        EXPECT_TRUE(only_asks(question)) << question;
    for (const char* order : {"Publish my package",
                              "帮我发布 npm 包",
                              "Can you publish it?",
                              "你能发布一下吗？",
                              "Write a page that explains how to publish",
                              "写一个脚本，告诉用户如何安装",
                              "What's wrong here? Fix it.",
                              "看看有哪些依赖过期了，更新一下",
                              "端口改成 3000",
                              "把 a.txt 里的「什么」换成「啥」",
                              "能写个页面吗？",
                              "能不能帮我删掉 a.txt",
                              "执行上面的命令",
                              "更新 README 里的步骤",
                              "Give me a landing page",
                              "给 README 加个例子",
                              "把 reset 和 revert 的区别写进 README",
                              "跑测试，看看哪里错了",
                              "继续",
                              ""})
        EXPECT_FALSE(only_asks(order)) << order;
}

TEST(Requests, FilesAreToldFromWords) {
    for (const char* file : {"写个页面", "给我做一个番茄钟", "Make me a landing page",
                             "I need a script to resize images", "写一封信存到 letter.txt"})
        EXPECT_TRUE(asks_for_file(file)) << file;
    for (const char* other : {"What does this commit do?", "这个项目是谁写的", "写一封信给房东",
                              "Write an email: the page is late", "看看这个项目的构建日志",
                              "把这句翻译成英文：文件已保存到 a.txt"})
        EXPECT_FALSE(asks_for_file(other)) << other;
    EXPECT_TRUE(asks_for_words("Translate: 我现在去查一下"));
    EXPECT_FALSE(asks_for_words("有什么文件？"));
}

}  // namespace
