// What is known of the anchoring, for those who show it: its step, the watch, and what the chart says of the boat's place.
import type { Worded } from "../../../src/i18n/index.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { SourceOption } from "../position/anchoringFix.ts";
import type { Arming } from "./pageAnchorWatch.ts";

/**
 * No anchor; on the way to the spot (the next press is Drop); the anchor is down and the boat backs down on it (the next
 * press is Set); the watch is armed (the next press is Raise).
 */
export type AnchoringMode = "chart" | "anchoring" | "setting" | "anchored";

/** What anchoring where the boat is now would be like. */
export interface AnchorPreview {
  readonly sternRadius: number;
  readonly feasible: boolean;
  /** The depth may be less than it seems. */
  readonly uncertain: boolean;
  /** Now, metres; null where none is known. */
  readonly depth: number | null;
  /** A verdict can't be given for sure: the depth is not, or charted dangers are missing. */
  readonly unconfirmed: boolean;
  /** Why the boat can't lie here, or why nobody can tell. */
  readonly reason: string;
  /** `limit`: all that is carried is out, and the scope is less than wished for. */
  readonly chain: { readonly m: number; readonly scope: number; readonly limit?: "rode" } | null;
}

/** What the chart says of the boat's place while she looks for one. */
export interface DropFacts {
  readonly preview: AnchorPreview | null;
  /** Why there is no preview yet, in words. */
  readonly chartAnswer: string | null;
  /** What the boat would swing on where she is. */
  readonly stayRadiusM: number | null;
}

export type SwingHeatScale = "linear" | "log";

export interface SourceItem {
  readonly key: string;
  readonly title: string;
  readonly detail: string;
  /** Empty for none. Items of one group follow each other. */
  readonly group: string;
}

/** Whose positions the heat of a set anchor may be made of. */
export interface SwingHeatSources {
  readonly items: readonly SourceItem[];
  readonly chosen: string | null;
  readonly best: string | null;
  /** How long the positions shown reach back. */
  readonly spanMs: number;
}

export interface AnchoringFacts extends DropFacts {
  readonly mode: AnchoringMode;
  readonly arming: Arming;
  /** Null before the watch has told anything. */
  readonly watch: DragView | null;
  /** Which GPS the watch may judge by. */
  readonly sources: readonly SourceOption[];

  /** How far the boat has backed down, in the Set step. */
  readonly backedM: number | null;
  /** Why Set was refused. */
  readonly refused: string | null;
  /** The present step is measured: its position source can be chosen. */
  readonly isMeasuring: boolean;
  /** It is measured with this device, whose distance from the bow counts. */
  readonly isStepOwn: boolean;

  /** A fresh anchor is shown with all that can be corrected about it. */
  readonly isReview: boolean;
  /** It is known how the anchor that is down was dropped: another moment of the drop can be looked for. */
  readonly isDropKnown: boolean;
  /** That anchor was measured with this device. */
  readonly isAnchorOwn: boolean;

  /** What the task panel shows of the anchoring. */
  readonly task: "console" | "flow" | null;
  /** The anchor or its circle is being placed by hand. */
  readonly isPlacing: boolean;
  /** The step that was folded away and may go on. */
  readonly folded: Worded | null;
  /** There is an anchoring to cancel. */
  readonly canCancel: boolean;

  /** A raised anchor can be set again, at a place with that name. */
  readonly previous: { readonly place: string | null } | null;
  /** The drop of an anchor that is down can be looked for on the boat's track. */
  readonly isDropOnTrack: boolean;
  /** The anchor was raised a moment ago. `by`: somebody else of the crew did it. */
  readonly raised: { readonly by: string | null } | null;

  readonly isHeatShown: boolean;
  readonly heat: SwingHeatSources;
}

export const NO_ANCHORING: AnchoringFacts = {
  mode: "chart",
  arming: null,
  watch: null,
  sources: [],
  ...{ preview: null, chartAnswer: null, stayRadiusM: null },
  ...{ backedM: null, refused: null, isMeasuring: false, isStepOwn: false },
  ...{ isReview: false, isDropKnown: false, isAnchorOwn: false },
  ...{ task: null, isPlacing: false, folded: null, canCancel: false },
  ...{ previous: null, isDropOnTrack: false, raised: null },
  isHeatShown: false,
  heat: { items: [], chosen: null, best: null, spanMs: 0 },
};
