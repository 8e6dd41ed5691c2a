/** A motion of Mibo, the pet. Its frames are one row of the picture atlas.webp, which draw.py draws. */
interface Motion {
  row: number;
  /** How long each frame stays, in ms. */
  frames: number[];
  /** The only frame that is shown to users who want less motion. */
  still: number;
  /** Starts again after the last frame. Otherwise, the last frame stays. */
  loops?: boolean;
  /** Another motion can interrupt this one at any frame. Otherwise, it has to wait for the last frames. */
  interruptible?: boolean;
  /** The number of frames at the end that another motion can interrupt. One by default. */
  exitFrames?: number;
}

const times = (ms: number, count: number) => Array<number>(count).fill(ms);

const motions = {
  rest: { row: 0, frames: [280, 110, 110, 140, 140, 320], still: 0, loops: true },
  "drag-right": { row: 1, frames: [...times(120, 7), 220], still: 3, loops: true },
  "drag-left": { row: 2, frames: [...times(120, 7), 220], still: 3, loops: true },
  greet: { row: 3, frames: [160, 160, 160, 360], still: 2 },
  "play-yarn": { row: 4, frames: [...times(140, 4), 280], still: 2 },
  failure: { row: 5, frames: [...times(140, 7), 240], still: 4, interruptible: true },
  waiting: { row: 6, frames: [...times(150, 5), 260], still: 2, loops: true },
  working: {
    row: 7,
    frames: [180, 180, 180, 190, 190, 200, 210, 220, 230, 260, 320, 360],
    still: 11,
    exitFrames: 2,
  },
  success: { row: 8, frames: [...times(150, 5), 280], still: 2 },
} satisfies Record<string, Motion>;

export type MotionName = keyof typeof motions;

interface Frame {
  row: number;
  column: number;
}

const deadZone = 0.08;

/**
 * Returns the frame in which the pet looks in this direction, or null for straight ahead. There are frames
 * for sixteen directions, clockwise from the top.
 */
export function lookingAt({ x, y }: { x: number; y: number }): Frame | null {
  if (Math.hypot(x, y) < deadZone) return null;
  const turn = Math.atan2(x, -y) / (2 * Math.PI);
  const direction = (Math.round(turn * 16) + 16) % 16;
  return { row: 9 + Math.floor(direction / 8), column: direction % 8 };
}

/** Plays one motion after the other. The caller asks for the current frame and how long it lasts. */
export class Player {
  private name: MotionName = "rest";
  private next: MotionName | null = null;
  private column = 0;
  private since = 0;

  constructor(private readonly still = false) {}

  get motion(): MotionName {
    return this.next ?? this.name;
  }

  /**
   * Plays a motion as soon as the current one can end. With `atOnce`, the new motion begins immediately. Only
   * use `atOnce` while the player's frames aren't shown, because it cuts off the current motion.
   */
  play(name: MotionName, now: number, atOnce = false) {
    if (name === this.motion) return;
    if (atOnce || this.still || this.canLeave()) this.begin(name, now);
    else this.next = name;
  }

  /** Returns the current frame. If `lastsMs` is null, the frame stays until another motion begins. */
  frame(now: number): Frame & { lastsMs: number | null } {
    const { row, frames, still }: Motion = motions[this.name];
    if (this.still) return { row, column: still, lastsMs: null };
    while (now - this.since >= frames[this.column]! && this.advance(now));
    const { row: shown } = motions[this.name];
    const left = motions[this.name].frames[this.column]! - (now - this.since);
    return { row: shown, column: this.column, lastsMs: this.isHeld() ? null : Math.max(left, 0) };
  }

  private begin(name: MotionName, now: number) {
    Object.assign(this, { name, next: null, column: 0, since: now });
  }

  private isHeld() {
    const { loops, frames }: Motion = motions[this.name];
    return !this.next && !loops && this.column === frames.length - 1;
  }

  private canLeave() {
    const { interruptible, exitFrames = 1, frames }: Motion = motions[this.name];
    return interruptible === true || this.column >= frames.length - exitFrames;
  }

  /**
   * Called when the time of the current frame is over. Goes on to the next frame or motion. Returns true if
   * the time of the new frame may be over too.
   */
  private advance(now: number): boolean {
    if (this.next && this.canLeave()) {
      this.begin(this.next, now);
      return false;
    }
    if (this.isHeld()) return false;
    const { frames }: Motion = motions[this.name];
    this.since += frames[this.column]!;
    // After a pause, don't play the frames that were missed.
    if (now - this.since > 1000) this.since = now;
    this.column = (this.column + 1) % frames.length;
    return true;
  }
}
