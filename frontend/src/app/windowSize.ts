import { session } from "../session/session";
import { ownWindow } from "../shell";

const sizes = { compact: { width: 760, height: 720 }, dashboard: { width: 1160, height: 780 } };

/** Small for signing in, wide for the work. Begins before the page is drawn: until then the window stays hidden. */
export function keepWindowFitted() {
  let fitted: keyof typeof sizes | null = null;
  const follow = () => {
    const { phase } = session.get();
    const wanted = phase === "signedIn" ? "dashboard" : "compact";
    if (phase === "restoring" || wanted === fitted) return;
    fitted = wanted;
    // A window that keeps its size is still a window.
    fit(sizes[wanted]).catch(() => {});
  };
  follow();
  session.watch(follow);
}

async function fit(size: (typeof sizes)["compact"]) {
  await ownWindow.setSize(size);
  await ownWindow.center();
}
