import { session } from "../session/session";
import { ownWindow } from "../shell";

const sizes = { compact: { width: 760, height: 720 }, dashboard: { width: 1160, height: 780 } };

/**
 * Keeps the window small for signing in and wide after that. The window stays hidden until its size is set,
 * so call this early.
 */
export function keepWindowFitted() {
  let fitted: keyof typeof sizes | null = null;
  const follow = () => {
    const { phase } = session.get();
    const wanted = phase === "signedIn" ? "dashboard" : "compact";
    if (phase === "restoring" || wanted === fitted) return;
    fitted = wanted;
    // Ignore failures: the page also works at another size.
    fit(sizes[wanted]).catch(() => {});
  };
  follow();
  session.watch(follow);
}

async function fit(size: (typeof sizes)["compact"]) {
  await ownWindow.setSize(size);
  await ownWindow.center();
}
