// The fewest straight legs that are as good as a way from cell to cell.
import type { Pause } from "../../../src/compute/workSteps.ts";
import type { CellPoint } from "../search/cellWalk.ts";
import type { LineCost, RouteGrid } from "../search/routeGrid.ts";
import { NoWay } from "./snapToWater.ts";

/** Sums of the same steps differ by so little. */
const SLACK = 1e-7;

export async function shortenPath(
  path: readonly CellPoint[],
  grid: RouteGrid,
  pause: Pause,
): Promise<readonly CellPoint[]> {
  const lineOf = (a: number, b: number): Promise<LineCost | null> =>
    grid.depths.whole(() => grid.line(path[a] as CellPoint, path[b] as CellPoint));
  const last = path.length - 1;
  // Running sums: the cost from `a` to `b` along the way is `costTo[b] - costTo[a]`, and a
  // difference in `shallowTo` tells that some step between them is shallower than the keel.
  const costTo = new Float64Array(path.length);
  const shallowTo = new Int32Array(path.length);
  let min = Number.POSITIVE_INFINITY;
  for (let i = 1; i <= last; i++) {
    if (i % 64 === 0) await pause();
    const step = await lineOf(i - 1, i);
    if (!step) throw new NoWay("no water path at the stop");
    costTo[i] = (costTo[i - 1] as number) + step.cost;
    shallowTo[i] = (shallowTo[i - 1] as number) + (step.min < grid.keel ? 1 : 0);
    min = Math.min(min, step.min);
  }
  /** Over shallows any line will do that is no shallower than the way itself. */
  const isGood = async (a: number, b: number): Promise<boolean> => {
    await pause();
    const line = await lineOf(a, b);
    if (!line) return false;
    // `min` is the least depth of the whole way, not just of the part from `a` to `b`.
    if (shallowTo[b] !== shallowTo[a]) return line.min >= min;
    return line.cost <= (costTo[b] as number) - (costTo[a] as number) + SLACK;
  };
  const short = path.slice(0, 1);
  // From each corner the reach doubles until a leg fails, then halving closes in on the farthest
  // good one found. With 8 good and 16 bad, 12 is tried next. The single step to `at + 1` needs no
  // test, so each round moves on.
  for (let at = 0; at < last; ) {
    let good = at + 1;
    let bad = last + 1;
    for (let reach = 2; good < last; reach *= 2) {
      const next = Math.min(last, at + reach);
      if (await isGood(at, next)) {
        good = next;
      } else {
        bad = next;
        break;
      }
    }
    // If no leg failed, `bad` is still `last + 1` and there is nothing to halve.
    while (bad - good > 1 && bad <= last) {
      const middle = (good + bad) >> 1;
      if (await isGood(at, middle)) good = middle;
      else bad = middle;
    }
    short.push(path[good] as CellPoint);
    at = good;
  }
  return short;
}
