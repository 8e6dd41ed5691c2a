import type { FakeBridge } from "../../../test/fakeBridge";
import type {
  SkillHubBackup,
  SkillHubCatalogItem as Skill,
  SkillHubManagedInstall,
  SkillState,
} from "../../native/contract";

const subjects = ["React 组件", "Vue 页面", "Go 服务", "SQL 查询", "工作周报"];
const tasks = [
  "代码审查",
  "测试补全",
  "重构助手",
  "性能诊断",
  "文档撰写",
  "排错向导",
  "安全检查",
  "升级迁移",
  "逐行讲解",
];
const publishers = ["SkillHub 官方", "云帆科技", "林小北", "周末工程师", "Mika Tanaka"];
const sources = ["official", "enterprise", "community", "community", "clawhub"];

/** 45 skills, which fill three pages. */
const skills = subjects.flatMap((subject, s) =>
  tasks.map((task, i): Skill => {
    const number = s * tasks.length + i;
    return {
      id: `skill-${number}`,
      skillName: `skill-${number}`,
      displayName: subject + task,
      iconUrl: null,
      summary: `为${subject}做${task}：先读懂现有约定，再逐处给出可以直接采用的建议，最后说明还剩什么。`,
      category: s === 4 ? "writing" : "development",
      version: `1.${i}.0`,
      requiresApiKey: number % 7 === 3,
      downloads: Math.round(240_000 / (number + 1)),
      installs: Math.round(150_000 / (number + 1)),
      stars: Math.round(9_800 / (number + 1)),
      source: sources[number % 5]!,
      publisherName: publishers[number % 5]!,
      publisherHandle: "",
      publisherVerified: number % 5 < 2,
      subcategories: [{ key: "subject", name: subject }],
      homepage: `https://skills.test/skills/skill-${number}`,
      installable: number !== 8,
    };
  }),
);
export const sampleSkill = skills[0]!;

const installOf = (skill: Skill, state: SkillState): SkillHubManagedInstall => ({
  skill,
  status: {
    id: skill.id,
    state,
    installedVersion: "1.0.0",
    installPath: `/home/me/.agents/skills/${skill.id}`,
  },
  managed: state !== "local",
  enabled: true,
});

const localSkill: Skill = {
  ...sampleSkill,
  id: "release-notes",
  displayName: "release-notes",
  summary: "按团队的习惯写发布说明。",
  source: "",
  publisherName: "",
  publisherVerified: false,
  requiresApiKey: null,
  installable: false,
  version: "",
  homepage: "",
};

/** Makes `bridge` answer like a marketplace, from which the page can install skills and remove them again. */
export default function fill(bridge: FakeBridge) {
  const installs = new Map(
    (["update_available", "current", "modified"] as const).map((state, i) => [
      skills[i + 1]!.id,
      installOf(skills[i + 1]!, state),
    ]),
  );
  installs.set(localSkill.id, installOf(localSkill, "local"));
  let backups: SkillHubBackup[] = [];
  const byId = (id: string) => skills.find((skill) => skill.id === id)!;

  bridge
    .answer("skill_hub_categories", () => [
      { key: "development", name: "编程开发", nameEn: "Development" },
      { key: "writing", name: "写作翻译", nameEn: "Writing" },
      { key: "pay-skill", name: "付费技能", nameEn: "Paid" },
    ])
    .answer("skill_hub_catalog", ({ query: { keyword, category, page, pageSize } }) => {
      const found = skills.filter(
        (skill) => skill.displayName.includes(keyword ?? "") && (!category || skill.category === category),
      );
      const start = (page - 1) * pageSize;
      return { skills: found.slice(start, start + pageSize), total: found.length, page, pageSize };
    })
    .answer("skill_hub_status", ({ catalog }) =>
      catalog.map(
        ({ id }) =>
          installs.get(id)?.status ?? { id, state: "not_installed", installedVersion: null, installPath: "" },
      ),
    )
    .answer("skill_hub_installed", () => [...installs.values()])
    .answer("skill_hub_backups", () => backups)
    .answer("skill_hub_package_info", () => ({
      fileCount: 12,
      totalBytes: 48_300,
      hasScripts: true,
      hasAssets: false,
      hasDependencies: false,
      signed: true,
    }))
    .answer("install_skill_hub_skill", ({ request: { slug } }) => {
      installs.set(slug, installOf(byId(slug), "current"));
      return installs.get(slug)!.status;
    })
    .answer("set_skill_hub_skill_enabled", ({ id, enabled }) => {
      installs.set(id, { ...installs.get(id)!, enabled });
      return null;
    })
    .answer("remove_skill_hub_skill", ({ id }) => {
      installs.delete(id);
      const { displayName, version } = byId(id);
      backups.push({ id: `${id}-1`, skillId: id, displayName, version, reason: "removed", createdAtMs: 1 });
      return null;
    })
    .answer("restore_skill_hub_backup", ({ backupId }) => {
      const { skillId } = backups.find(({ id }) => id === backupId)!;
      installs.set(skillId, installOf(byId(skillId), "current"));
      backups = backups.filter(({ id }) => id !== backupId);
      return null;
    })
    .answer("delete_skill_hub_backup", ({ backupId }) => {
      backups = backups.filter(({ id }) => id !== backupId);
      return null;
    });
}
