import { ownWindow } from "../shell";

const sizes = { compact: { width: 760, height: 720 }, dashboard: { width: 1160, height: 780 } };
const margin = 32;

/** Small for signing in, wide for the work; never larger than the screen. */
export async function fitWindow(to: keyof typeof sizes) {
  const { availWidth, availHeight } = window.screen;
  await ownWindow.setSize({
    width: Math.min(sizes[to].width, availWidth - margin),
    height: Math.min(sizes[to].height, availHeight - margin),
  });
  await ownWindow.center();
}
