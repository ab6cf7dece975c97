// The depth at this device's own position: each fix is answered on the page, from the boat's window that the worker sends.
import type { AnchoringParams } from "../../../src/compute/anchoring/anchoringGeometry.ts";
import { type BoatWindow, type BoatWindowState, OWN_BOAT } from "../../../src/compute/anchoring/boatWindow.ts";
import {
  failedProbeResult,
  type ProbeAnswer,
  type ProbeContext,
  type ProbeRequest,
  probeCell,
} from "../../../src/compute/anchoring/depthProbe.ts";
import type { FixWindowMessage } from "../../../src/compute/computeMessages.ts";
import { officialAreasOf } from "../../../src/data/bathymetry/officialRows.ts";
import type { BathyRegistry } from "../../../src/data/bathymetry/registry.ts";
import { errorMessage } from "../../../src/errorMessage.ts";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { DepthSection } from "../../../src/watch/depth/depthSection.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { diaryRow } from "../../diagnostics/diary.ts";
import type { TideLookup } from "../../model/tide/tideLookup.ts";
import type { TideTime } from "../../model/tide/tideTime.ts";
import type { BoatFixSender } from "./boatFixSender.ts";
import { type BoatTide, tideStateOf } from "./boatTide.ts";

/** A result for a place that the boat has left says nothing about her. */
const REACH_M = 30;
const CHAIN_LOG_MS = 60_000;

/** The boat's window as the worker last sent it. */
export class BoatWindowMirror {
  private window: BoatWindow | null = null;
  private state: Omit<BoatWindowState, "win"> = { building: false, failed: null };
  version: string | null = null;

  take({ version, building, failed, win }: FixWindowMessage): void {
    this.version = version;
    this.state = { building, failed };
    if (win === undefined) return;
    this.window = win && { ...win, dist: () => win.built };
  }

  get now(): BoatWindowState {
    return { ...this.state, win: this.window };
  }
}

interface ProbedFix extends LatLon {
  /** When it was observed, wall ms. */
  readonly time: number;
  readonly accuracy: number | null;
  /** When the page got it. */
  readonly receivedAt: number;
}

interface OwnFixProbeParts {
  readonly nextId: () => number;
  readonly sender: BoatFixSender;
  readonly mirror: BoatWindowMirror;
  readonly tide: TideLookup;
  readonly tideMs: TideTime;
  readonly boatTide: BoatTide;
  readonly params: () => AnchoringParams;
  readonly registry: () => BathyRegistry | null;
  /** Where the page draws the boat. */
  readonly boat: () => LatLon | null;
  readonly depth: () => DepthSection | null;
}

export class OwnFixProbe {
  /** Of the place where the boat is, or was a moment ago. */
  last: ProbeAnswer | null = null;
  private readonly parts: OwnFixProbeParts;
  private readonly results = new Listeners<ProbeAnswer>();
  private chain = { key: "", at: Number.NEGATIVE_INFINITY, fixes: 0 };
  private lastFix: ProbedFix | null = null;

  constructor(parts: OwnFixProbeParts) {
    this.parts = parts;
  }

  onResult(hear: (answer: ProbeAnswer) => void): Release {
    return this.results.add(hear);
  }

  /** The window, the tide or a setting changed. */
  probeAgain(): void {
    if (this.lastFix) this.answer(this.lastFix);
  }

  probeOwnFix(fix: ProbedFix): void {
    this.lastFix = fix;
    const isJudged = this.answer(fix);
    if (isJudged) this.logGroundingChain(fix);
  }

  /** Answers whether it came to a result for where the boat is now. */
  private answer(fix: ProbedFix): boolean {
    let result: ProbeAnswer;
    let isFailed = false;
    const request = this.requestOf(fix);
    try {
      result = probeCell(request, this.context());
    } catch (error) {
      console.error("the boat fix could not be answered", error);
      result = failedProbeResult(request);
      isFailed = true;
    }
    try {
      return this.takeOwnFixProbe(result) && !isFailed;
    } catch (error) {
      console.error("the boat fix could not be handled", error);
      diaryRow("boat-fix", "web", { stage: "threw", reason: errorMessage(error) }, "error");
      return false;
    }
  }

  private requestOf({ lon, lat, accuracy, time }: ProbedFix): ProbeRequest {
    const { nextId, tide, tideMs, boatTide, params } = this.parts;
    const state = tideStateOf(tide.at(lon, lat), tideMs(time));
    boatTide.pushBoatTide(tide);
    return { type: "probe", id: nextId(), lon, lat, accuracy, boat: OWN_BOAT, params: params(), tide: state };
  }

  private context(): ProbeContext {
    const { mirror, sender, registry } = this.parts;
    const charts = registry();
    return {
      version: mirror.version,
      official: charts ? officialAreasOf(charts) : [],
      fix: () => mirror.now,
      keep: (_, lon, lat, fp) => sender.sendBoatFix({ lon, lat, fp }),
      view: null,
    };
  }

  private takeOwnFixProbe(result: ProbeAnswer): boolean {
    const boat = this.parts.boat();
    if (!boat || distanceM(boat, result) > REACH_M) return false;
    this.last = result;
    this.results.tell(result);
    return true;
  }

  /** How the fix went through to the depth alarm's judgement: a row for each change, and one a minute. */
  private logGroundingChain({ time: fixTime, receivedAt }: ProbedFix): void {
    const { depth, mirror } = this.parts;
    this.chain.fixes += 1;
    const { ground, groundGap } = depth()?.ground ?? {};
    const answer = ground ? (ground.clear ? "clear" : "touch") : `gap:${groundGap ?? "none"}`;
    const { visibilityState: visibility } = document;
    const key = `${answer} ${visibility}`;
    const judgedAt = Date.now();
    if (key === this.chain.key && judgedAt - this.chain.at < CHAIN_LOG_MS) return;
    const { win, building } = mirror.now;
    const window = win && { builtAt: win.builtAt, cellM: win.grid.cellSize, release: win.version };
    const state = { window, building, release: mirror.version, visibility, fixes: this.chain.fixes };
    diaryRow("grounding-chain", "web", { stage: "judged", answer, fixTime, receivedAt, judgedAt, ...state });
    this.chain = { key, at: judgedAt, fixes: 0 };
  }
}
