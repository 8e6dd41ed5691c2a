/*
 * Builds the catalogue of marketplace skills from fixed tables. The path runs from shelves()
 * through all_skills, which pairs subjects with tasks and passes each pair to make_skill together
 * with its position in the list. That position feeds scattered, from which downloads, publisher,
 * version and the other invented values follow, so repeated calls give equal lists. Skill::files
 * works in the other direction: it finds the shelf again by the skill's category key and writes
 * the file texts on demand. The tables are function-local statics, built on first use and then
 * only read.
 */
#include "service/marketplace_skills.h"

#include <fmt/format.h>

#include <array>

namespace korvel::service {

namespace {

// The skills are generated: in each category, each of ten subjects is combined with each of ten
// tasks.
struct Subject {
    // The key becomes the first half of the slug and also the skill's topic. The name is shown to
    // people, and its first byte decides the spacing in summary_of.
    const char *key, *name;
};
struct Task {
    // The key ends the slug, and the name is appended directly to the subject's name. Each summary
    // needs exactly one "{}", because summary_of fills the first one and does not check that it is
    // there.
    const char *key, *name, *summary;  // "{}" stands for the subject
};
// One category with everything needed to generate its hundred skills. Subjects and tasks are
// combined only within their own shelf.
struct Shelf {
    // Its key is copied into Skill::category and is the only link from a skill back to its shelf,
    // so keys must differ between shelves.
    Category category;
    // All ten entries must be given. A shorter list still compiles but leaves null pointers at the
    // end, and summary_of reads the first byte of the name.
    std::array<Subject, 10> subjects;
    std::array<Task, 10> tasks;
    // Written without a number or a final full stop, since Skill::files adds both. All skills of
    // the shelf share these steps.
    std::array<const char*, 4> steps;
};

const std::vector<Shelf>& shelves() {
    // The order of the rows matters in two ways. A skill's number comes from its place here, so
    // inserting or moving a row changes the invented values of the skills after it. The first
    // shelf is also what shelf_of falls back to.
    static const std::vector<Shelf> all = {
        {{"development", "编程开发", "Development"},
         {{{"react", "React 组件"},
           {"vue", "Vue 页面"},
           {"go", "Go 服务"},
           {"spring", "Spring 接口"},
           {"python", "Python 脚本"},
           {"rust", "Rust 模块"},
           {"typescript", "TypeScript 类型"},
           {"sql", "SQL 查询"},
           {"miniapp", "微信小程序"},
           {"android", "Android 页面"}}},
         {{{"review", "代码审查", "逐处阅读{}的改动，按轻重列出问题，并给出可以直接采用的写法。"},
           {"tests", "测试补全", "找出{}里没有测到的分支，补上能抓住真实错误的测试。"},
           {"refactor", "重构助手", "把难懂的{}拆成小步修改，每一步都能单独运行和回退。"},
           {"profiler", "性能诊断", "先测量再动手：找出{}最慢的地方，说明原因和改法。"},
           {"docs", "文档撰写", "读懂{}，写出同事第一次接手就能看懂的说明。"},
           {"debug", "排错向导", "根据报错和日志缩小{}的问题范围，给出最小复现。"},
           {"security", "安全检查", "检查{}里的注入、越权和密钥泄露，逐条给出修复建议。"},
           {"upgrade", "升级迁移", "列出升级{}所用依赖的破坏性变化，并分批完成修改。"},
           {"naming", "命名与注释", "让{}的命名前后一致，只留下解释原因的注释。"},
           {"explain", "逐行讲解", "用白话讲清{}在做什么，适合接手旧项目的人。"}}},
         {"先读项目说明和相邻的代码，弄清现有约定", "只改与任务有关的文件，保持原有风格",
          "运行项目自己的检查和测试，失败就修到通过", "用三句话说明改了什么、为什么、还剩什么"}},
        {{"operations", "运维部署", "Operations"},
         {{{"docker", "Docker 镜像"},
           {"kubernetes", "Kubernetes 集群"},
           {"nginx", "Nginx 配置"},
           {"pipeline", "持续集成流水线"},
           {"mysql", "MySQL 数据库"},
           {"redis", "Redis 缓存"},
           {"linux", "Linux 服务器"},
           {"terraform", "Terraform 配置"},
           {"prometheus", "Prometheus 告警"},
           {"kafka", "Kafka 队列"}}},
         {{{"setup", "快速搭建", "按你的环境生成{}的最小可用配置，并说明每一项的作用。"},
           {"checkup", "健康检查", "只读地检查{}，把需要处理的问题按紧急程度排好。"},
           {"backup", "备份演练", "为{}设计备份，并真正演练一次恢复。"},
           {"cost", "成本优化", "找出{}里闲置和过大的资源，估算每月能省多少。"},
           {"hardening", "安全加固", "对照常见基线收紧{}的权限，每一步都可以回退。"},
           {"incident", "故障排查", "从现象出发排查{}的故障，并记录时间线。"},
           {"migration", "迁移计划", "把{}迁到新环境：步骤、检查点和回退办法。"},
           {"capacity", "容量评估", "根据历史数据估算{}还能撑多久，何时扩容。"},
           {"runbook", "值班手册", "把{}的常见告警写成凌晨三点也能照做的手册。"},
           {"change", "变更评审", "上线前检查{}的改动，指出会影响谁、怎样回退。"}}},
         {"先用只读命令了解现状，不猜测", "每次只做一处改动，并写下回退命令",
          "改动后核对指标和日志", "把结论和命令记进值班记录"}},
        {{"writing", "写作翻译", "Writing"},
         {{{"weekly-report", "工作周报"},
           {"announcement", "产品公告"},
           {"tech-blog", "技术博客"},
           {"article", "公众号文章"},
           {"english-email", "英文邮件"},
           {"minutes", "会议纪要"},
           {"speech", "演讲稿"},
           {"proposal", "项目方案"},
           {"manual", "用户手册"},
           {"press-release", "新闻稿"}}},
         {{{"outline", "提纲", "先问清读者和目的，再给出{}的三种提纲供你挑选。"},
           {"polish", "润色", "在不改变原意的前提下，让{}更顺、更准、更像你自己写的。"},
           {"shorten", "精简", "把{}压缩到一半篇幅，重要信息一条不丢。"},
           {"translate", "中英互译", "翻译{}，保持术语一致，并标出拿不准的地方。"},
           {"proofread", "校对", "找出{}里的错别字、病句和前后不一致的数字。"},
           {"title", "标题优化", "为{}拟十个不夸张的标题，并说明各自适合谁。"},
           {"tone", "语气调整", "把{}改成正式、亲切或简短的口吻，一键对比。"},
           {"structure", "结构梳理", "重新安排{}的段落，让结论先出现。"},
           {"facts", "事实核对", "列出{}里每一处可核实的说法，注明依据或存疑。"},
           {"draft", "初稿", "根据零散的要点写出{}的初稿，缺的信息用括号标出。"}}},
         {"弄清谁会读、读完要做什么", "先给结构，确认后再写全文", "保留作者的用词习惯",
          "最后通读一遍，删掉没有信息的句子"}},
        {{"data", "数据分析", "Data"},
         {{{"excel", "Excel 表格"},
           {"sales", "销售数据"},
           {"behavior", "用户行为"},
           {"survey", "问卷结果"},
           {"finance", "财务报表"},
           {"inventory", "库存数据"},
           {"ads", "投放数据"},
           {"experiment", "对照实验"},
           {"logs", "日志数据"},
           {"traffic", "门店客流"}}},
         {{{"cleaning", "清洗", "统一{}的格式，处理重复和缺失，并留下每一步的记录。"},
           {"charts", "可视化", "为{}选对图表：一张图只回答一个问题。"},
           {"anomalies", "异常检测", "找出{}里不寻常的点，并区分真实变化和录入错误。"},
           {"forecast", "趋势预测", "根据{}预测下个季度，并给出误差范围。"},
           {"comparison", "分组对比", "把{}按人群或时间分组，说明差别是否可靠。"},
           {"digest", "每周小结", "每周把{}的变化写成五句话，附上依据。"},
           {"metrics", "指标拆解", "把{}的总数拆成能行动的几个指标。"},
           {"definitions", "口径核对", "找出不同部门对{}的统计口径差在哪里。"},
           {"dashboard", "看板设计", "为{}设计一屏看板，先放每天要看的三个数字。"},
           {"insights", "结论提炼", "从{}里提炼三条结论，每条都能指到具体数据。"}}},
         {"先看数据从哪里来、每一列是什么意思", "保留原始数据，另存处理后的结果",
          "所有计算都写成可以重跑的脚本", "结论旁边注明样本量和局限"}},
        {{"design", "设计创意", "Design"},
         {{{"mobile-ui", "手机界面"},
           {"homepage", "官网首页"},
           {"logo", "品牌标志"},
           {"poster", "活动海报"},
           {"icons", "图标"},
           {"palette", "配色方案"},
           {"screen", "数据大屏"},
           {"cover", "短视频封面"},
           {"slides", "演示文稿"},
           {"packaging", "产品包装"}}},
         {{{"ideas", "灵感收集", "按风格为{}整理参考方向，说明每个方向适合什么场合。"},
           {"walkthrough", "走查", "像第一次见到它的人一样查看{}，列出卡住的地方。"},
           {"layout", "排版优化", "调整{}的层级、对齐和留白，给出前后对比。"},
           {"copy", "文案搭配", "为{}写短而准的文案，并检查能不能放得下。"},
           {"accessibility", "无障碍检查", "检查{}的对比度、字号和读屏顺序。"},
           {"handoff", "交付标注", "为{}写出开发能直接使用的尺寸、颜色和状态说明。"},
           {"consistency", "风格统一", "找出{}里不一致的圆角、间距和颜色，统一成一套。"},
           {"sketch", "草图生成", "用几行文字描述，生成{}的 SVG 草图。"},
           {"usability", "可用性评估", "为{}设计五个小任务，估计普通用户会在哪里出错。"},
           {"redesign", "改版对比", "把{}的新旧版本放在一起，说明得到和失去了什么。"}}},
         {"先问清使用场合和已有的品牌规范", "给出两三个方向，不急着画完",
          "选定后补齐空、加载和出错的状态", "交付前在浅色和深色下各看一遍"}},
        {{"office", "办公效率", "Office"},
         {{{"calendar", "日程"},
           {"mailbox", "邮件"},
           {"contracts", "合同"},
           {"expenses", "报销单"},
           {"meetings", "会议"},
           {"folders", "文件夹"},
           {"todos", "待办清单"},
           {"approvals", "审批流程"},
           {"contacts", "通讯录"},
           {"resumes", "招聘简历"}}},
         {{{"tidy", "整理", "把杂乱的{}整理成一眼能看懂的样子，先给方案再动手。"},
           {"reminders", "提醒", "从{}里找出会过期的事项，按日期列成提醒。"},
           {"archive", "归档", "按统一的命名归档{}，以后搜得到。"},
           {"summary", "汇总", "把多份{}汇总成一张表，并标出互相矛盾的地方。"},
           {"templates", "模板", "从你过去的{}里提炼出一份好用的模板。"},
           {"checklist", "检查", "提交前检查{}，缺什么、错什么一次说清。"},
           {"sorting", "分类", "按紧急程度和负责人给{}分类，拿不准的单独列出。"},
           {"batch", "批量处理", "一次处理几十份{}，先试一份，确认后再继续。"},
           {"handover", "交接", "把与{}有关的事情写成交接说明，让接手的人不用再问。"},
           {"retrospective", "复盘", "回顾最近一个月的{}，找出最费时间的环节。"}}},
         {"先列出将要改动的内容，等你确认", "不删除文件，只移动并留下记录", "遇到含糊的地方先问",
          "结束时给出一份改动清单"}},
        {{"marketing", "营销运营", "Marketing"},
         {{{"xiaohongshu", "小红书"},
           {"short-video", "短视频账号"},
           {"official-account", "公众号"},
           {"livestream", "直播间"},
           {"community", "社群"},
           {"online-shop", "电商店铺"},
           {"launch", "新品发布"},
           {"membership", "会员体系"},
           {"search-ads", "搜索广告"},
           {"offline-event", "线下活动"}}},
         {{{"topics", "选题策划", "结合时令和过往数据，为{}列出一个月的选题。"},
           {"copywriting", "文案生成", "为{}写出三种风格的文案，不用夸张的说法。"},
           {"analytics", "数据复盘", "看懂{}最近的数据，说清涨跌的原因。"},
           {"competitors", "竞品观察", "整理同行怎样做{}，挑出值得试的三点。"},
           {"audience", "用户画像", "根据评论和订单描述{}的三类典型用户。"},
           {"schedule", "排期计划", "为{}排出谁在哪天做什么的日历。"},
           {"conversion", "转化优化", "找出{}里流失最多的一步，设计一个小实验。"},
           {"replies", "评论回复", "为{}的常见提问准备得体的回复。"},
           {"budget", "预算分配", "把{}的预算分到渠道，并写明停止条件。"},
           {"campaign", "活动方案", "为{}写出从预热到收尾的活动方案。"}}},
         {"先确认目标、预算和不能说的话", "每个建议都写明依据", "遵守平台规则和广告法用语",
          "给出一周后怎样判断有没有用"}},
        {{"education", "学习教育", "Education"},
         {{{"math", "高中数学"},
           {"spoken-english", "英语口语"},
           {"ielts", "雅思写作"},
           {"coding-basics", "编程入门"},
           {"poetry", "古诗词"},
           {"history", "中国历史"},
           {"physics", "物理实验"},
           {"postgraduate", "考研政治"},
           {"driving", "驾照理论"},
           {"music-theory", "钢琴乐理"}}},
         {{{"plan", "学习计划", "根据考试日期和每天的时间，排出{}的学习计划。"},
           {"mistakes", "错题分析", "把{}的错题按原因分类，给出针对性的练习。"},
           {"map", "知识图谱", "画出{}的知识脉络，标出最该先补的一环。"},
           {"quiz", "随堂测验", "出十道{}的小题，逐题讲解为什么对、为什么错。"},
           {"tutor", "启发式讲解", "用提问带你想明白{}，不直接给答案。"},
           {"flashcards", "记忆卡片", "把{}的要点做成可以每天复习的卡片。"},
           {"lesson", "备课助手", "为{}准备一节四十分钟的课，含提问和板书。"},
           {"grading", "作业批改", "批改{}的作业，先肯定，再指出最重要的两处。"},
           {"sprint", "考前冲刺", "考前两周的{}复习安排，只留最值的内容。"},
           {"notes", "笔记整理", "把{}的课堂笔记整理成一页纸。"}}},
         {"先用三个问题摸清基础", "每次只讲一个新概念", "马上用一道小题检验",
          "记录学过的内容，下次接着讲"}},
        {{"life", "生活服务", "Life"},
         {{{"recipes", "家庭菜谱"},
           {"weekend-trip", "周末出行"},
           {"fitness", "居家健身"},
           {"baby-food", "宝宝辅食"},
           {"pets", "宠物照顾"},
           {"renovation", "房屋装修"},
           {"savings", "家庭理财"},
           {"sleep", "改善睡眠"},
           {"second-hand", "二手交易"},
           {"plants", "阳台种植"}}},
         {{{"planner", "计划", "问清人数、时间和预算，为{}排出可行的计划。"},
           {"shopping-list", "清单", "为{}列出要准备的东西，已有的不再重复买。"},
           {"costs", "预算", "估算{}要花多少钱，并指出能省的地方。"},
           {"calendar", "日历", "把{}要做的事放进日历，不挤占休息。"},
           {"pitfalls", "避坑指南", "整理{}最常见的十个坑和应对办法。"},
           {"journal", "记录", "每天一句话记录{}，月底看出变化。"},
           {"answers", "问答", "回答{}的日常问题，说明哪些情况该找专业人士。"},
           {"options", "方案对比", "把{}的几种做法列成表，说清各自的代价。"},
           {"starter", "新手入门", "给第一次接触{}的人：先做哪三件事。"},
           {"weekly", "每周小结", "每周回顾{}，只提一个下周的小改进。"}}},
         {"先了解家里的实际情况", "优先用手边已有的东西", "涉及健康和安全时提醒咨询专业人士",
          "把结果写成可以贴在冰箱上的一页"}},
        {{"research", "法律研究", "Research"},
         {{{"papers", "学术论文"},
           {"patents", "专利文件"},
           {"employment", "劳动合同"},
           {"privacy-policy", "隐私政策"},
           {"industry", "行业报告"},
           {"tender", "招标文件"},
           {"licenses", "开源许可证"},
           {"trademark", "商标资料"},
           {"policy", "政策文件"},
           {"lease", "租房合同"}}},
         {{{"skim", "速读", "十分钟读懂{}：讲什么、结论是什么、可信不可信。"},
           {"keypoints", "要点提取", "提取{}的要点，每一条都标出原文位置。"},
           {"risks", "风险提示", "标出{}里对你不利或含糊的地方，不代替律师意见。"},
           {"compare", "条款对比", "逐条对比两份{}，只列出真正的差别。"},
           {"search", "检索助手", "为{}设计检索词，并记录查过哪里。"},
           {"citations", "引用核对", "核对{}里的引用是否存在、是否支持原文说法。"},
           {"answers", "问答", "只根据{}的原文回答问题，找不到就直说。"},
           {"timeline", "时间线", "把{}里的日期和期限排成时间线。"},
           {"rewrite", "改写建议", "为{}里难懂的段落给出更清楚的写法。"},
           {"glossary", "术语表", "整理{}里的术语，用一句白话解释。"}}},
         {"先通读全文，记下结构", "引用原文时注明页码或条款号", "分清原文所说和自己的推断",
          "提醒重要决定应咨询专业人士"}},
    };
    return all;
}

const std::vector<Publisher>& publishers() {
    // make_skill picks a row by a remainder of the table's size, so adding or removing a row moves
    // existing skills to other publishers. The table must not be empty, or that remainder would
    // divide by zero.
    static const std::vector<Publisher> all = {
        {"SkillHub 官方", "skillhub", true, "official"},
        {"云帆科技", "yunfan-tech", true, "enterprise"},
        {"青橙数据", "qingcheng", true, "enterprise"},
        {"林小北", "linxiaobei", false, "community"},
        {"周末工程师", "weekend-dev", false, "community"},
        {"阿岚", "alan-writes", true, "community"},
        {"老陈的工具箱", "chen-toolbox", false, "community"},
        {"北岸设计", "north-shore", true, "community"},
        {"Mika Tanaka", "mikatan", false, "clawhub"},
        {"open-skills", "open-skills", false, "clawhub"},
        {"Jonas Weber", "jweber", false, "clawhub"},
    };
    return all;
}

// Returns the task's summary with the subject in it. Puts a space between Chinese and Latin
// letters, as in "检查 React 组件里…".
std::string summary_of(const Task& task, const Subject& subject) {
    // A view is enough here, because the task texts are string literals that last as long as the
    // program.
    const std::string_view text = task.summary;
    // This is a byte offset, not a count of characters: four Chinese characters before the mark
    // give 12. If the mark were missing, find would return npos, and blank + 2 below would wrap
    // around to 1 and repeat most of the text.
    const auto blank = text.find("{}");
    // In UTF-8 a first byte below 0x80 means an ASCII character. The cast is needed because char
    // may be signed; the bytes of Chinese characters would then be negative and pass the test too.
    const bool is_latin = static_cast<unsigned char>(subject.name[0]) < 0x80;
    // "逐处阅读{}的改动" with "React 组件" becomes "逐处阅读 React 组件的改动", while "会议纪要" would go in without a
    // space. No space is added after the subject, which suits the table because its names that
    // start with Latin letters end in Chinese. A summary that starts with the mark gets no leading
    // space.
    return fmt::format("{}{}{}{}", text.substr(0, blank), is_latin && blank > 0 ? " " : "",
                       subject.name, text.substr(blank + 2));
}

// Returns a random-looking number, which is the same in every run.
std::uint64_t scattered(std::uint64_t number, std::uint64_t salt) {
    // The salt gives each property of a skill its own sequence. Two properties that used the same
    // salt would rise and fall together, so a new property needs an unused one; 1 to 9 are taken.
    // The products may overflow, which is well defined for unsigned numbers and part of the
    // mixing.
    auto x = (number + 1) * 0x9E3779B97F4A7C15 + salt * 0xBF58476D1CE4E5B9;
    // Shifting and xoring brings the high bits down into the low ones. Callers take small
    // remainders, which depend heavily on the low bits.
    x = (x ^ (x >> 30)) * 0x94D049BB133111EB;
    return x ^ (x >> 31);
}

// Returns the number of downloads for a skill. Only a few skills are popular.
std::uint64_t popularity(std::uint64_t number) {
    // A rank from 1 to 1000. Ranks are drawn separately for each skill, so several skills can
    // share one and some ranks may not occur.
    const auto rank = scattered(number, 1) % 1000 + 1;
    // Dividing by the rank gives a few large values and a long tail: rank 1 gives 2,400,000 / 9 =
    // 266,666, rank 100 gives 22,222 and rank 1000 gives 2,380. Without the 8, rank 1 would get
    // 2,400,000, twice as many as rank 2. The remainder adds 0 to 89, so that skills of equal rank
    // usually differ.
    return 2'400'000 / (rank + 8) + scattered(number, 2) % 90;
}

// The number must be the skill's position in the whole list, not within its shelf; otherwise the
// shelves would repeat each other's downloads, publishers and versions.
Skill make_skill(const Shelf& shelf, const Subject& subject, const Task& task, std::size_t number) {
    // Computed once, because installs, stars and score are derived from it and have to agree with
    // it.
    const auto downloads = popularity(number);
    // True for about one skill in nine.
    const bool needs_key = scattered(number, 3) % 9 == 0;
    // The slug leaves out the category, so it stays unique only while no subject key appears on
    // two shelves that share a task key, as "answers" is shared by two of them. A paid skill
    // always needs an API key too. With 2,380 downloads there are 1,428 installs and 103 stars,
    // and installs multiplies before dividing to lose less to rounding. The score adds up to
    // 39,999, so a skill with few downloads can rank above a more popular one. The updated value
    // keeps all 64 bits and serves for ordering, not as a date.
    return {
        .slug = fmt::format("{}-{}", subject.key, task.key),
        .name = fmt::format("{}{}", subject.name, task.name),
        .summary = summary_of(task, subject),
        .category = shelf.category.key,
        .topic = subject.key,
        .topic_name = subject.name,
        .publisher = publishers()[scattered(number, 4) % publishers().size()],
        .needs_api_key = needs_key,
        .paid = needs_key && number % 2 == 0,
        .version = fmt::format("{}.{}.{}", 1 + scattered(number, 5) % 3, scattered(number, 6) % 12,
                               scattered(number, 7) % 5),
        .downloads = downloads,
        .installs = downloads * 3 / 5,
        .stars = downloads / 23,
        .score = downloads + scattered(number, 8) % 40'000,
        .updated = scattered(number, 9),
    };
}

// Compares the keys one by one, which is cheap for ten shelves. The reference points into the
// static table and stays valid after the skill is gone.
const Shelf& shelf_of(const Skill& skill) {
    for (const auto& shelf : shelves()) {
        if (shelf.category.key == skill.category) return shelf;
    }
    // Reached when a category has no shelf, as with "pay-skill". Skill::files then still works and
    // uses the steps of the first shelf.
    return shelves().front();
}

}  // namespace

const std::vector<Category>& categories() {
    // The lambda runs once, on the first call. The vector inside it has the same name as the
    // static but is a separate object, which becomes the static's value.
    static const auto all = [] {
        std::vector<Category> all;
        for (const auto& shelf : shelves()) all.push_back(shelf.category);
        // This category has no shelf, and make_skill never assigns its key. Paid skills keep their
        // ordinary category and are recognized by Skill::paid, so comparing Skill::category with
        // this key finds nothing.
        all.push_back({"pay-skill", "付费技能", "Paid"});
        return all;
    }();
    return all;
}

// Builds a new list on each call, in table order and not sorted by popularity. The caller owns the
// result and may sort or change it.
std::vector<Skill> all_skills() {
    std::vector<Skill> skills;
    for (const auto& shelf : shelves()) {
        for (const auto& subject : shelf.subjects) {
            for (const auto& task : shelf.tasks) {
                // The size before the insertion serves as the skill's number: 100 per shelf, 10
                // per subject and 1 per task, counted from zero. "nginx-backup" is on the second
                // shelf, third subject, third task, so it gets 100 + 20 + 2 = 122. Skipping a
                // combination here would shift the numbers of all later ones.
                skills.push_back(make_skill(shelf, subject, task, skills.size()));
            }
        }
    }
    return skills;
}

// Uses only the skill's own fields and its shelf, and builds the texts anew on each call. The
// version is not checked against Skill::version; it appears only in the examples file, so the
// other files are the same for every version.
std::map<std::string, std::string> Skill::files(const std::string& version) const {
    std::string steps;
    int number = 0;
    // Numbers the steps from 1 and ends each with a line break, which the text after the list
    // relies on for its blank line.
    for (const auto* step : shelf_of(*this).steps)
        steps += fmt::format("{}. {}。\n", ++number, step);
    // The summary appears twice in SKILL.md, as the description and as the first paragraph. The
    // description is unquoted YAML, so a summary must not contain an ASCII colon followed by a
    // space; the tables use the full-width colon.
    std::map<std::string, std::string> files = {
        {"SKILL.md",
         fmt::format("---\nname: {0}\ndescription: {2}\n---\n\n# {1}\n\n{2}\n\n## 步骤\n\n{3}\n"
                     "更多例子见 `references/examples.md`。\n",
                     slug, name, summary, steps)},
        {"references/examples.md",
         fmt::format(
             "# {} 的例子\n\n- 「帮我处理{}，先说说你打算怎么做。」\n- 「只看最重要的三处。」\n\n"
             "版本 {}\n",
             name, topic_name, version)},
    };
    // These keys must match the ones in shelves(). If a shelf's key were renamed only there, its
    // skills would lose the script without any error.
    if (shelf_of(*this).category.key == "data" || shelf_of(*this).category.key == "operations") {
        // The script lists the folder given as its first argument, or the current one if the
        // argument is absent or empty. That default also keeps "set -u" from stopping the script
        // when it is called without arguments.
        files["scripts/collect.sh"] =
            "#!/bin/sh\n# 只读地收集现状，交给技能分析。\nset -eu\nls -la \"${1:-.}\"\n";
    }
    // Declares the key as an environment variable that the skill depends on. Since make_skill
    // marks only skills with a key as paid, every paid skill it creates has this file.
    if (needs_api_key) {
        files["agents/openai.yaml"] =
            "dependencies:\n  tools:\n    - type: env_var\n      value: SERVICE_API_KEY\n";
    }
    return files;
}

}  // namespace korvel::service
