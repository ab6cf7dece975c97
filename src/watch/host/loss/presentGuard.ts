// What a phone plays now: the core's alarm, the chime of a dead core, or nothing.
import { asText, type JsonRecord } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { LossSummary } from "../../power/powerHolds.ts";
import type { AlarmKind } from "../../present/alarmKinds.ts";
import { DeadChime } from "../guards.ts";
import { GUARDS } from "../guardTimings.ts";

export interface PresentedNow {
  /** Null: nothing. */
  readonly play: "presented" | "deadman" | null;
  /** The core has been silent for too long to be believed. */
  readonly stale: boolean;
  /** The siren was cut because it had sounded for too long. */
  readonly backstop: boolean;
  /** 1: the dead core's chime began. -1: it ended, for the core answers again. */
  readonly chime: 1 | 0 | -1;
  /** How long a siren sounded that was cut. */
  readonly soundedMs: number | null;
}

/** Why the anchor watch that the phone holds has ended, if it has. */
export interface OutputJudged {
  /** The siren turned on or off. */
  readonly edge: boolean;
  readonly end: "core-raised" | "core-lost" | null;
}

const STOPPED: ReadonlySet<string> = new Set<AlarmKind>(["anchor-stall", "grounding-stall"]);

const numberOf = (value: unknown): number => (isFiniteNumber(value) ? value : 0);

export class PresentGuard {
  private sirenSince: number | null = null;
  private sirenCut: "pressed" | "backstop" | null = null;
  /** Since when the core counts it. */
  private countedSince: unknown;
  /** An alarm that was cut here, until the core sounds it no more. An output names the kind that sounds. */
  private cutKind: string | null = null;
  /** The core watches an anchor, held by the phone or not. */
  private hasAnchor = false;
  private readonly chime = new DeadChime();
  private chimes = false;

  ask(request: JsonRecord, summary: LossSummary): PresentedNow | OutputJudged | boolean | null {
    const { op } = request;
    switch (op) {
      case "output":
        return this.output(request);
      case "cut":
        return this.cut(asText(request.kind));
      case "forget":
        this.sirenSince = null;
        this.sirenCut = null;
        this.cutKind = null;
        this.hasAnchor = false;
        return null;
      case "reset":
        this.chime.reset();
        this.chimes = false;
        return null;
      case "render":
        return this.render(request, summary);
      default:
        throw new Error(`present: no op ${op}`);
    }
  }

  private output(output: JsonRecord): OutputJudged {
    const { m, dragging, soundingSinceM, kind, anchorActive, anchor, raised } = output;
    this.hasAnchor = Boolean(anchor);
    const isDragging = dragging === true;
    // A siren that nobody heard for a while has its whole time again, here as in the core.
    const isAnew = isDragging && soundingSinceM !== this.countedSince;
    this.countedSince = soundingSinceM;
    const edge = isDragging !== (this.sirenSince !== null);
    if (edge || isAnew) this.sirenSince = isDragging ? numberOf(m) : null;
    if (edge || (isAnew && this.sirenCut === "backstop")) this.sirenCut = null;
    if (this.cutKind !== null && this.cutKind !== kind) this.cutKind = null;
    const hasEnded = anchorActive === true && !anchor;
    return { edge, end: hasEnded ? (raised === true ? "core-raised" : "core-lost") : null };
  }

  /** Answers whether there was something to cut. */
  private cut(kind: string | null): boolean {
    if (kind === null || kind === "") return false;
    if (kind !== "drag") {
      this.cutKind = kind;
      return true;
    }
    const isFirst = this.sirenCut === null;
    this.sirenCut = "pressed";
    return isFirst;
  }

  private render(request: JsonRecord, { watching, armed }: LossSummary): PresentedNow {
    const m = numberOf(request.m);
    const silentMs = numberOf(request.silentMs);
    const kind = asText(request.kind) || null;
    const stale = watching && silentMs > GUARDS.staleMs;
    // Nobody hears the siren of a silent core: it has its whole time again when the core speaks.
    if (stale && this.sirenSince !== null) this.sirenSince = m;
    const soundedMs = this.sirenSince === null ? 0 : m - this.sirenSince;
    const backstop = this.sirenCut === null && soundedMs >= GUARDS.sirenBackstopMs;
    if (backstop) this.sirenCut = "backstop";
    const isCut = this.sirenCut !== null;
    const maySiren = request.test === true || ((request.anchorActive === true || this.hasAnchor) && !isCut);
    // The phone itself has rung for the watches that stopped with its restart.
    const isTold = request.toldStopped === true && !watching && kind !== null && STOPPED.has(kind);
    const isHeard = kind !== this.cutKind && !isTold;
    const isPresented = !stale && kind !== null && isHeard && (kind !== "drag" || maySiren);
    const rings = this.chime.ring(m, silentMs, armed);
    const answersAgain = this.chimes && silentMs < GUARDS.deadMs;
    this.chimes = rings || (this.chimes && !answersAgain);
    return {
      play: isPresented ? "presented" : rings ? "deadman" : null,
      stale,
      backstop,
      chime: rings ? 1 : answersAgain ? -1 : 0,
      soundedMs: backstop ? soundedMs : null,
    };
  }
}
