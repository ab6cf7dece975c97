// Routes a leg, and looks again where it has no way or a long one: at narrow water, farther round, and over the shallows.
import { distanceM } from "../../src/geo.ts";
import { TooWide } from "./depth/routeDepths.ts";
import { findLeg, type LegOptions, type LegSearch, type LegWay, NO_PATH } from "./legRouter.ts";
import { NoWay } from "./shape/snapToWater.ts";

const MILE_M = 1852;
/** A way is looked at again when it is so many times as long as the straight line, and a mile longer. */
const DETOUR = 1.5;
/** A way over the shallows is offered when the deep one is so many times as long, and a mile longer. */
const SAVES = 1.25;
/** From cell to cell a way is up to so many times as long as it will be. */
const CELL_STEPS = 1.08;

const isLonger = (lengthM: number, otherM: number, ratio: number): boolean =>
  lengthM > ratio * otherM && lengthM > otherM + MILE_M;

export interface LegAnswer {
  readonly way: LegWay | null;
  /** Why there is none. */
  readonly message?: string;
  /** A shorter one through shallow water. */
  readonly alternate?: LegWay;
  /** Hazards beside it may not be known. */
  readonly hazardsUnchecked?: true;
}

const NO_DEPTH = "depth data unavailable";

/** `isPreview`: only the way, at once. */
export async function routeWithAlternates(search: LegSearch, isPreview: boolean): Promise<LegAnswer> {
  const { params, depths } = search;
  const over: readonly LegOptions[] = params.z0 > 0 ? [{ shallow: "sparing" }] : [];
  const found = await firstWay(search, isPreview ? [{}] : [{}, { finer: true }, { wide: true }, ...over]);
  if (typeof found === "string") {
    // Where tiles are missing there may well be water.
    return { way: null, message: depths.failedTiles > 0 ? NO_DEPTH : found };
  }
  if (isPreview || found.shallow.length > 0) return answerOf(found);
  // A stop that has too little water at low tide is reached with the tide, not by a straight line over whatever lies there.
  const whole = found.hopM > 0 && params.z0 > 0 ? await wayOrReason(search, { shallow: "sparing" }) : null;
  if (whole && typeof whole !== "string" && whole.hopM < found.hopM) return answerOf(whole);
  const alternate = await shorterWay(search, found);
  return { ...answerOf(found), ...(alternate && { alternate }) };
}

const answerOf = (way: LegWay): LegAnswer => ({ way, ...(way.isCoarse && { hazardsUnchecked: true }) });

/** The first of these searches that finds one, else why the first did not. */
async function firstWay(search: LegSearch, attempts: readonly LegOptions[]): Promise<LegWay | string> {
  let why: string | null = null;
  for (const options of attempts) {
    // A stop without water has some at high tide at best: no other search finds it.
    if (why !== null && why !== NO_PATH && !options.shallow) continue;
    const found = await wayOrReason(search, options);
    if (typeof found !== "string") return found;
    why ??= found;
  }
  return why ?? NO_PATH;
}

async function wayOrReason(search: LegSearch, options: LegOptions): Promise<LegWay | string> {
  try {
    return await findLeg(search, options);
  } catch (error) {
    if (error instanceof NoWay) return error.message;
    if (error instanceof TooWide) return NO_PATH;
    throw error;
  } finally {
    search.depths.trim();
  }
}

/** Over water that is deep enough at high water only: it never takes the place of one that always is. */
async function shorterWay(search: LegSearch, { lengthM }: LegWay): Promise<LegWay | null> {
  const { from, to, params } = search;
  if (params.z0 <= 0 || !isLonger(lengthM, distanceM(from, to), DETOUR)) return null;
  const options: LegOptions = { shallow: "freely" };
  const scouted = await wayOrReason(search, { ...options, scout: true });
  if (typeof scouted === "string" || !isLonger(lengthM, scouted.lengthM / CELL_STEPS, SAVES)) return null;
  const found = await wayOrReason(search, options);
  if (typeof found === "string" || found.shallow.length === 0 || !isLonger(lengthM, found.lengthM, SAVES)) return null;
  return found;
}
