// The part of a polygon that lies inside a convex one. Polygons are flat lists: x, y, x, y and so on.

/** Whichever way round either of them runs. Empty where they have no ground in common. */
export function clipToConvex(subject: ArrayLike<number>, clip: ArrayLike<number>): number[] {
  if (subject.length < 6 || clip.length < 6) return [];
  const inside = signedArea(clip) >= 0 ? 1 : -1;
  let part = Array.from(subject);
  for (let edge = 0; edge < clip.length && part.length >= 6; edge += 2) part = cutAlong(part, clip, edge, inside);
  return part.length < 6 ? [] : part;
}

function signedArea(polygon: ArrayLike<number>): number {
  let sum = 0;
  for (let i = 0; i < polygon.length; i += 2) {
    const next = (i + 2) % polygon.length;
    sum +=
      (polygon[i] as number) * (polygon[next + 1] as number) - (polygon[next] as number) * (polygon[i + 1] as number);
  }
  return sum / 2;
}

/** What lies on the inner side of the clip's edge that begins at `edge`. */
function cutAlong(polygon: readonly number[], clip: ArrayLike<number>, edge: number, inside: 1 | -1): number[] {
  const [ax, ay] = [clip[edge] as number, clip[edge + 1] as number];
  const next = (edge + 2) % clip.length;
  const [dx, dy] = [(clip[next] as number) - ax, (clip[next + 1] as number) - ay];
  const depthOf = (x: number, y: number) => inside * (dx * (y - ay) - dy * (x - ax));
  const part: number[] = [];
  let [fromX, fromY] = [polygon.at(-2) as number, polygon.at(-1) as number];
  let fromDepth = depthOf(fromX, fromY);
  for (let i = 0; i < polygon.length; i += 2) {
    const [x, y] = [polygon[i] as number, polygon[i + 1] as number];
    const depth = depthOf(x, y);
    if (depth >= 0 !== fromDepth >= 0) {
      const at = fromDepth / (fromDepth - depth);
      part.push(fromX + at * (x - fromX), fromY + at * (y - fromY));
    }
    if (depth >= 0) part.push(x, y);
    [fromX, fromY, fromDepth] = [x, y, depth];
  }
  return part;
}
