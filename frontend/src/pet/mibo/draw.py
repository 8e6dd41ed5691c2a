"""Draws Mibo: python3 draw.py [atlas.webp]

Writes every frame of every motion into one picture, 12 columns by 11 rows of 192 by 208 pixels, in the
order of motions.ts. Needs rsvg-convert and cwebp. To change Mibo, change its pose or its parts here, and
look at the rows one by one: python3 draw.py --row 4 row.png
"""

import math
import pathlib
import subprocess
import sys
import tempfile
from dataclasses import dataclass

WIDTH, HEIGHT = 192, 208

INK = "#22403b"
FUR = "#fff6e9"
FUR_SHADE = "#f3dfc6"
PATCH = "#f0a55b"
PATCH_SHADE = "#dd8b41"
TEAL = "#12806d"
TEAL_LIGHT = "#39b79d"
PINK = "#f79a8d"


@dataclass
class Pose:
    """Everything about Mibo that can move. Angles are in degrees, lengths in pixels, other numbers from 0 to 1."""

    lift: float = 0  # Height above the ground.
    squash: float = 0  # Flattens the body; negative values stretch it.
    lean: float = 0  # Leans to the right; negative values lean to the left.
    head_tilt: float = 0
    head_drop: float = 0
    eyes: str = "open"  # open, half, closed, happy, wide, sad, focused
    gaze: tuple = (0, 0)
    mouth: str = "smile"  # smile, open, flat, sad, small
    ears: float = 0  # Hang down to the sides; negative values stand up.
    tail: float = 0  # Swings to the right; negative values swing to the left.
    left_arm: tuple = (0, 0)  # How far each paw is from its resting place.
    right_arm: tuple = (0, 0)
    legs: float = 0  # How far the legs hang down.
    blush: float = 0.5
    extra: str = ""  # SVG that is drawn in front of Mibo.
    behind: str = ""


def ellipse(x, y, rx, ry, fill, stroke=INK, width=4, more=""):
    line = f'stroke="{stroke}" stroke-width="{width}"' if stroke else ""
    return f'<ellipse cx="{x:.2f}" cy="{y:.2f}" rx="{rx:.2f}" ry="{ry:.2f}" fill="{fill}" {line} {more}/>'


def path(d, fill="none", stroke=INK, width=4, more=""):
    line = f'stroke="{stroke}" stroke-width="{width}" stroke-linecap="round" stroke-linejoin="round"' if stroke else ""
    return f'<path d="{d}" fill="{fill}" {line} {more}/>'


def turned(content, angle, x, y):
    return f'<g transform="rotate({angle:.2f} {x:.2f} {y:.2f})">{content}</g>'


def eye(x, y, kind, gaze):
    gx, gy = gaze
    if kind == "closed":
        return path(f"M{x - 9} {y + 2} q9 7 18 0", width=4.5)
    if kind == "happy":
        return path(f"M{x - 10} {y + 4} q10 -13 20 0", width=5)
    size = {"wide": 1.15, "sad": 0.95}.get(kind, 1)
    ball = ellipse(x + gx * 5, y + gy * 5, 9.5 * size, 12 * size, INK, None)
    shine = ellipse(x + gx * 6.5 - 3, y + gy * 6.5 - 4.5, 3.6, 4.2, "#ffffff", None)
    shine += ellipse(x + gx * 6 + 3.2, y + gy * 6 + 4.5, 1.9, 1.9, "#ffffff", None, more='opacity="0.8"')
    if kind in ("half", "focused"):
        lid = y - 12 + 24 * (0.5 if kind == "half" else 0.32)
        # Draw only the part of the eye that the lid doesn't cover.
        open_part = f'<svg x="{x - 16}" y="{lid}" width="32" height="34" viewBox="{x - 16} {lid} 32 34">{ball + shine}</svg>'
        return open_part + path(f"M{x - 11} {lid} h22", width=4)
    lid = ""
    if kind == "sad":
        side = -1 if x < 96 else 1
        lid = path(f"M{x - side * 11} {y - 19} l{side * 19} 7", width=4)
    return ball + shine + lid


def mouth(x, y, kind):
    if kind == "open":
        return path(f"M{x - 9} {y - 1} q9 4 18 0 q-1 15 -9 15 q-8 0 -9 -15z", PINK, width=3.5)
    if kind == "flat":
        return path(f"M{x - 6} {y + 3} h12", width=3.5)
    if kind == "sad":
        return path(f"M{x - 8} {y + 7} q8 -9 16 0", width=3.5)
    if kind == "small":
        return ellipse(x, y + 4, 4, 5, PINK, width=3)
    return path(f"M{x - 11} {y} q2 8 8 6 q3 -1 3 -5 q0 4 3 5 q6 2 8 -6", width=3.5)


def ear(x, side, down):
    """Returns an ear: a triangle with soft corners, which turns at its foot."""
    tip, foot = (x + side * 9, 30), (x, 62)
    outer = path(f"M{x - side * 22} 60 Q{tip[0] - side * 8} {tip[1]} {tip[0]} {tip[1]} "
                 f"Q{tip[0] + side * 14} {tip[1] + 12} {x + side * 23} 78 z", PATCH if side > 0 else FUR)
    inner = path(f"M{x - side * 8} 58 Q{tip[0] - side * 3} {tip[1] + 13} {tip[0]} {tip[1] + 12} "
                 f"Q{tip[0] + side * 7} {tip[1] + 22} {x + side * 14} 68 z", PINK, None, more='opacity="0.75"')
    return turned(outer + inner, side * down * 38, *foot)


def head(pose):
    parts = ear(58, -1, pose.ears) + ear(134, 1, pose.ears)
    parts += ellipse(96, 92, 57, 47, FUR)
    # One patch over the right eye, cut off at the head's edge.
    parts += '<g clip-path="url(#head)">' + ellipse(139, 66, 33, 36, PATCH, None) + ellipse(96, 143, 62, 14, FUR_SHADE, None, more='opacity="0.7"') + "</g>"
    parts += ellipse(96, 92, 57, 47, "none")
    for x in (55, 137):
        parts += ellipse(x, 110, 9, 5.5, PINK, None, more=f'opacity="{0.25 + 0.5 * pose.blush:.2f}"')
    parts += eye(75, 95, pose.eyes, pose.gaze) + eye(117, 95, pose.eyes, pose.gaze)
    nx, ny = 96 + pose.gaze[0] * 3, 106 + pose.gaze[1] * 2
    parts += path(f"M{nx - 4} {ny} h8 q-1 5 -4 5 q-3 0 -4 -5z", PINK, width=2.5)
    parts += mouth(nx, ny + 6, pose.mouth)
    for side in (-1, 1):
        for rise in (-3, 5):
            parts += path(f"M{96 + side * 50} {106 + rise} l{side * 15} {rise * 0.8:.1f}", width=2.2, more='opacity="0.55"')
    return f'<g transform="translate(0 {pose.head_drop:.2f})">{turned(parts, pose.head_tilt, 96, 128)}</g>'


def arm(x, side, move):
    dx, dy = move
    paw_x, paw_y = x + dx, 166 + dy
    shoulder = (96 + side * 30, 146)
    limb = path(f"M{shoulder[0]} {shoulder[1]} Q{(shoulder[0] + paw_x) / 2 + side * 6:.1f} {(shoulder[1] + paw_y) / 2:.1f} {paw_x:.1f} {paw_y:.1f}", width=23)
    limb += path(f"M{shoulder[0]} {shoulder[1]} Q{(shoulder[0] + paw_x) / 2 + side * 6:.1f} {(shoulder[1] + paw_y) / 2:.1f} {paw_x:.1f} {paw_y:.1f}", stroke=FUR, width=15)
    return limb


def body(pose):
    tail = turned(
        path("M132 176 C172 178 178 148 164 132 C158 124 148 130 153 139", width=24)
        + path("M132 176 C172 178 178 148 164 132 C158 124 148 130 153 139", stroke=PATCH, width=16)
        + path("M160 129 C155 127 149 132 153 139", stroke=PATCH_SHADE, width=16),
        pose.tail * 14, 134, 176)
    legs = "".join(
        path(f"M{x} 180 v{8 + pose.legs}", width=29) + path(f"M{x} 180 v{8 + pose.legs}", stroke=FUR, width=21)
        for x in (76, 116))
    trunk = path("M96 118 C134 118 142 150 138 172 C135 190 118 194 96 194 C74 194 57 190 54 172 C50 150 58 118 96 118z", FUR)
    belly = ellipse(96, 168, 25, 21, FUR_SHADE, None, more='opacity="0.6"')
    scarf = path("M62 133 Q96 152 130 133 L128 146 Q96 163 64 146z", TEAL, width=3.5)
    scarf += path("M112 147 l13 22 l-15 2 l-7 -20z", TEAL_LIGHT, width=3.5)
    return tail, legs, trunk + belly, scarf


def frame(pose):
    tail, legs, trunk, scarf = body(pose)
    sx, sy = 1 + pose.squash * 0.5, 1 - pose.squash
    figure = tail + legs + trunk
    front = arm(68, -1, pose.left_arm) + arm(124, 1, pose.right_arm)
    shadow = ellipse(96, 199, 48 - min(pose.lift, 40) * 0.5, 5.5, "#000000", None, more=f'opacity="{0.2 - min(pose.lift, 40) * 0.003:.3f}"')
    whole = figure + scarf + head(pose) + front + pose.extra
    moved = (f'<g transform="translate(0 {-pose.lift:.2f}) rotate({pose.lean:.2f} 96 190) '
             f'translate(96 196) scale({sx:.4f} {sy:.4f}) translate(-96 -196)">{whole}</g>')
    return shadow + pose.behind + moved


# ---- Objects that are drawn around the pet


def sparkle(x, y, size, colour=TEAL_LIGHT):
    s = size
    return path(f"M{x} {y - s} Q{x + s * 0.15} {y - s * 0.15} {x + s} {y} Q{x + s * 0.15} {y + s * 0.15} {x} {y + s} "
                f"Q{x - s * 0.15} {y + s * 0.15} {x - s} {y} Q{x - s * 0.15} {y - s * 0.15} {x} {y - s}z", colour, "#ffffff", 2)


def yarn(x, y, angle):
    ball = ellipse(x, y, 21, 21, TEAL_LIGHT)
    threads = "".join(path(f"M{x - 15} {y + k} Q{x} {y + k - 10} {x + 15} {y + k}", stroke=TEAL, width=3) for k in (-5, 3, 11))
    return path(f"M{x - 6} {y + 19} q-20 8 -40 1", stroke=TEAL, width=3.5) + turned(ball + threads, angle, x, y)


def laptop(glow):
    back = path("M52 194 L60 150 Q61 146 65 146 H127 Q131 146 132 150 L140 194z", "#2c4d48")
    light = ellipse(96, 170, 9, 9, TEAL_LIGHT, "#ffffff", 2.5, more=f'opacity="{0.55 + 0.45 * glow:.2f}"')
    return back + light


def bubble(text, size, x=160, y=34):
    if size <= 0:
        return ""
    mark = f'<text x="0" y="10" text-anchor="middle" font-family="Quicksand, Noto Sans, sans-serif" font-weight="700" font-size="30" fill="{INK}">{text}</text>'
    shape = path("M-21 -2 a21 20 0 1 1 12 18 l-13 9 l4 -13 a20 20 0 0 1 -3 -14z", "#ffffff", width=3.5)
    return f'<g transform="translate({x} {y}) scale({size:.3f})">{shape}{mark}</g>'


def cloud(fade, rain):
    puffs = '<g opacity="%.2f">' % fade
    puffs += path("M58 30 a13 13 0 0 1 5 -25 a19 17 0 0 1 34 -1 a15 14 0 0 1 24 6 a11 11 0 0 1 0 20z", "#8fa3a8", width=3.5)
    for k, x in enumerate((70, 90, 110)):
        puffs += path(f"M{x} {36 + (rain + k * 5) % 14} l-2 8", stroke="#5f9fd0", width=3.5)
    return puffs + "</g>"


# ---- The motions: a pose for each frame


def wave(step, steps, turns=1.0):
    return math.sin(2 * math.pi * turns * step / steps)


def rest():
    eyes = ["open", "half", "closed", "half", "open", "open"]
    return [Pose(squash=0.012 * wave(i, 6), eyes=eyes[i], tail=0.5 * wave(i, 6), ears=0.04 * wave(i, 6)) for i in range(6)]


def carried(side):
    """Mibo is held at the neck, and the body swings behind the hand."""
    poses = []
    for i in range(8):
        swing = wave(i, 8)
        poses.append(Pose(lift=11, lean=-side * (6 + 3 * swing), squash=-0.03, eyes="wide", mouth="small", gaze=(side * 0.8, 0.1),
                          ears=0.25, tail=-0.9 + 0.4 * swing, legs=7 + 2 * swing, head_tilt=side * 5,
                          left_arm=(-9 - 3 * swing, -4), right_arm=(9 - 3 * swing, -4)))
    return poses


def greet():
    arms = [(16, -38), (30, -66), (18, -70), (28, -68)]
    return [Pose(eyes=e, mouth="open" if i else "smile", right_arm=arms[i], head_tilt=-4 * min(i, 2), tail=0.6 * wave(i, 4), blush=0.9)
            for i, e in enumerate(["open", "happy", "happy", "happy"])]


def play():
    balls = [(150, 178, 0), (156, 178, 50), (148, 178, 20), (157, 178, 90), (150, 178, 60)]
    paws = [(10, -12), (24, 2), (8, -14), (26, 3), (16, 2)]
    return [Pose(lean=4, eyes="happy" if i == 4 else "wide", gaze=(0.9, 0.6), mouth="open" if i in (1, 3) else "smile",
                 right_arm=paws[i], head_tilt=6, tail=wave(i, 4, 1), extra=yarn(*balls[i])) for i in range(5)]


def failure():
    poses = []
    for i in range(8):
        sink = min(i / 3, 1)
        poses.append(Pose(squash=0.05 * sink, eyes="wide" if i == 0 else "sad", gaze=(0, 0.5 * sink), mouth="small" if i == 0 else "sad",
                          ears=0.9 * sink, head_drop=7 * sink, tail=-0.8 * sink, blush=0.1, head_tilt=(-3 if i % 2 else 3) * (0.4 if i < 7 else 0),
                          behind=cloud(min(i / 2, 1), i * 5)))
    return poses


def waiting():
    sizes = [0.86, 0.95, 1, 1, 0.95, 0.9]
    return [Pose(eyes="open" if i != 3 else "half", gaze=(0.5, -0.7), mouth="flat", head_tilt=5 + 2 * wave(i, 6), ears=-0.1,
                 right_arm=(-2, -22 + 2 * wave(i, 6, 2)), tail=0.8 * wave(i, 6), extra=bubble("?", sizes[i])) for i in range(6)]


def working():
    poses = []
    for i in range(12):
        typing = -5 if i % 2 else 0
        screen = laptop(0.5 + 0.5 * wave(i, 12, 3)) + paw(71, 162 + typing) + paw(121, 157 - typing)
        poses.append(Pose(eyes="closed" if i == 5 else "focused", gaze=(0.2 * wave(i, 6), 0.8), mouth="flat" if i < 8 else "smile", ears=-0.06,
                          head_tilt=1.5 * wave(i, 12), head_drop=3, tail=0.4 * wave(i, 12, 2),
                          left_arm=(1, 12 + typing), right_arm=(-1, 7 - typing), extra=screen))
    return poses


def paw(x, y):
    return ellipse(x, y, 10.5, 8.5, FUR)


def success():
    lifts, squashes = [0, 13, 19, 10, 0, 0], [0.1, -0.08, -0.05, -0.02, 0.08, 0]
    poses = []
    for i in range(6):
        up = min(i / 1.5, 1)
        stars = "".join(sparkle(x, y, size * min(i / 2, 1)) for x, y, size in ((24, 54, 12), (168, 40, 14), (176, 96, 9), (16, 106, 8))) if i else ""
        poses.append(Pose(lift=lifts[i], squash=squashes[i], eyes="open" if i == 0 else "happy", mouth="open", ears=-0.12, blush=1,
                          left_arm=(-22 * up, -64 * up), right_arm=(22 * up, -64 * up), tail=0.9 * wave(i, 3), legs=2 if lifts[i] else 0, behind=stars))
    return poses


def looking(start):
    """Looks in eight of the sixteen directions, which go clockwise from straight up."""
    poses = []
    for i in range(8):
        angle = math.radians((start + i) * 22.5)
        x, y = math.sin(angle), -math.cos(angle)
        poses.append(Pose(gaze=(x, y * 0.9), head_tilt=4 * x, head_drop=2.5 * y, ears=-0.08 if y < 0 else 0.05, mouth="smile", tail=0.3 * x))
    return poses


ROWS = [rest(), carried(1), carried(-1), greet(), play(), failure(), waiting(), working(), success(), looking(0), looking(8)]


def picture(rows):
    columns = max(map(len, rows))
    cells = [f'<svg x="{column * WIDTH}" y="{row * HEIGHT}" width="{WIDTH}" height="{HEIGHT}" viewBox="0 0 {WIDTH} {HEIGHT}">{frame(pose)}</svg>'
             for row, poses in enumerate(rows) for column, pose in enumerate(poses)]
    clip = '<defs><clipPath id="head"><ellipse cx="96" cy="92" rx="57" ry="47"/></clipPath></defs>'
    return (f'<svg xmlns="http://www.w3.org/2000/svg" width="{columns * WIDTH}" height="{len(rows) * HEIGHT}">{clip}{"".join(cells)}</svg>')


def draw(rows, output):
    with tempfile.TemporaryDirectory() as folder:
        drawing, pixels = pathlib.Path(folder, "mibo.svg"), pathlib.Path(folder, "mibo.png")
        drawing.write_text(picture(rows))
        subprocess.run(["rsvg-convert", drawing, "-o", pixels], check=True)
        if output.suffix == ".png":
            output.write_bytes(pixels.read_bytes())
        else:
            subprocess.run(["cwebp", "-quiet", "-q", "90", "-alpha_q", "100", "-m", "6", pixels, "-o", output], check=True)


if __name__ == "__main__":
    if sys.argv[1:2] == ["--row"]:
        draw([ROWS[int(sys.argv[2])]], pathlib.Path(sys.argv[3]))
    else:
        draw(ROWS, pathlib.Path(sys.argv[1]) if len(sys.argv) > 1 else pathlib.Path(__file__).with_name("atlas.webp"))
