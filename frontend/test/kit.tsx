import { Inbox, KeyRound, LogOut, Plus, Settings } from "lucide-react";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { startTheme } from "../src/desktop/theme";
import "./kit.css";
import { Banner } from "../src/ui/Banner";
import { Button } from "../src/ui/Button";
import { Card } from "../src/ui/Card";
import { Dialog } from "../src/ui/Dialog";
import { Select, Switch, TextField } from "../src/ui/fields";
import { Menu, MenuItem, MenuLabel, MenuLine } from "../src/ui/Menu";
import { Badge, Notice } from "../src/ui/Notice";
import { Page } from "../src/ui/Page";
import { Progress, Remaining } from "../src/ui/Progress";
import { ask, Questions } from "../src/ui/questions";
import { SegmentedControl } from "../src/ui/SegmentedControl";
import { Empty, Failed, Loading } from "../src/ui/states";
import { Table } from "../src/ui/Table";
import { toast, Toasts } from "../src/ui/toasts";

const keys = [
  { name: "公司电脑", used: 128_400, active: true },
  { name: "持续集成", used: 9_120, active: false },
];

/** Shows all parts of `src/ui` on one page: /test/preview.html?kit */
function Kit() {
  const [name, setName] = useState("138-0013");
  const [on, setOn] = useState(true);
  const [range, setRange] = useState("7d");
  const [dialog, setDialog] = useState(location.search.includes("dialog"));
  return (
    <main className="mx-auto max-w-4xl p-8">
      <Banner text="暂时连不上服务。">
        <Button className="h-7">重试</Button>
      </Banner>
      <Page
        title="组件"
        intro="每个视图都由这些部件组成。"
        actions={<Button look="primary">主要操作</Button>}
      >
        <Card title="按钮与状态" action={<Badge tone="accent">运行中</Badge>}>
          <Row>
            <Button look="primary" icon={<Plus size={16} />}>
              新建密钥
            </Button>
            <Button onClick={() => toast("已复制到剪贴板", "accent")}>提示</Button>
            <Button look="quiet" onClick={() => setDialog(true)}>
              对话框
            </Button>
            <Button
              look="danger"
              onClick={() =>
                ask({
                  title: "删除这个密钥？",
                  text: "使用它的程序会立即断开。",
                  yes: "删除",
                  danger: true,
                })
              }
            >
              删除
            </Button>
            <Button look="primary" busy>
              正在保存
            </Button>
            <Button disabled>不可用</Button>
            <Badge>离线</Badge>
            <Badge tone="warn">即将到期</Badge>
            <Badge tone="danger">已停用</Badge>
          </Row>
          <div className="mt-4 flex flex-col gap-2">
            <Notice>系统使用自动代理脚本，Korvel 会跟随它。</Notice>
            <Notice tone="accent">更新已下载，重新启动后生效。</Notice>
            <Notice tone="warn" action={<Button look="quiet">处理</Button>}>
              当前线路不稳定，已切换到备用接入点。
            </Notice>
            <Notice tone="danger">配置失败：无法读取线路</Notice>
          </div>
        </Card>
        <Card title="表单">
          <div className="grid gap-5 sm:grid-cols-2">
            <TextField label="手机号" value={name} onChange={setName} problem="请输入 11 位手机号" />
            <TextField
              label="验证码"
              value=""
              onChange={() => {}}
              placeholder="6 位数字"
              trailing={<Button className="h-9">获取验证码</Button>}
            />
            <Select
              label="模型"
              value="a"
              onChange={() => {}}
              options={[{ value: "a", label: "gpt-6-astra" }]}
            />
            <div>
              <Switch label="开机时启动" hint="在后台运行，不打开窗口" on={on} onChange={setOn} />
              <SegmentedControl
                label="范围"
                value={range}
                onChange={setRange}
                options={[
                  { value: "7d", label: "7 天" },
                  { value: "14d", label: "14 天" },
                  { value: "30d", label: "30 天" },
                ]}
              />
            </div>
          </div>
          <div className="mt-4">
            <Progress label="下载" percent={42} />
            <div className="mt-4 grid grid-cols-3 gap-4">
              {[80, 18, 3].map((percent) => (
                <Remaining key={percent} label="额度" percent={percent} />
              ))}
            </div>
          </div>
        </Card>
        <Card title="表格">
          <Table
            label="密钥"
            rows={keys}
            rowKey={(key) => key.name}
            columns={[
              { title: "名称", cell: (key) => key.name },
              {
                title: "状态",
                cell: (key) => (
                  <Badge tone={key.active ? "accent" : "neutral"}>{key.active ? "启用" : "停用"}</Badge>
                ),
              },
              { title: "已用算力", number: true, cell: (key) => key.used.toLocaleString() },
            ]}
          />
        </Card>
        <div className="grid gap-4 sm:grid-cols-3">
          <Card>
            <Loading />
          </Card>
          <Card>
            <Empty icon={<Inbox size={20} />} title="还没有密钥">
              新建一个，就能在其他程序里使用 Korvel。
            </Empty>
          </Card>
          <Card>
            <Failed title="读取失败" reason="暂时无法读取线路清单" onRetry={() => {}} />
          </Card>
        </div>
        <Menu side="above" trigger={(props) => <Button {...props}>菜单</Button>}>
          <MenuLabel>工作区</MenuLabel>
          <MenuItem icon={<KeyRound size={16} />} checked onClick={() => {}}>
            个人
          </MenuItem>
          <MenuLine />
          <MenuItem icon={<Settings size={16} />} onClick={() => {}}>
            设置
          </MenuItem>
          <MenuItem icon={<LogOut size={16} />} onClick={() => {}}>
            退出登录
          </MenuItem>
        </Menu>
      </Page>
      {dialog && (
        <Dialog
          title="重命名工作区"
          onClose={() => setDialog(false)}
          onSubmit={() => setDialog(false)}
          actions={
            <>
              <Button onClick={() => setDialog(false)}>取消</Button>
              <Button look="primary" type="submit">
                保存
              </Button>
            </>
          }
        >
          <p className="mb-4">成员会在自己的列表里看到新名称。</p>
          <TextField label="名称" value={name} onChange={setName} hint="最多 40 个字" />
        </Dialog>
      )}
      <Questions />
      <Toasts />
    </main>
  );
}

const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2">{children}</div>
);

startTheme();
createRoot(document.getElementById("root")!).render(<Kit />);
if (location.search.includes("toast")) toast("已开启 Korvel 中转", "accent");
