// What the pieces of the anchoring flow share: its state, what it uses of the page, and what its screens ask of it.

import type { DropDepth, SetAnchor } from "../../../src/anchoring/anchorPlacement.ts";
import type { ReachedAnchor } from "../../../src/anchoring/chainReach.ts";
import type { ArmedFrom } from "../../../src/anchoring/dropPlacement.ts";
import type { LatLon } from "../../../src/geo.ts";
import type { Worded } from "../../../src/i18n/index.ts";
import type { BoatParams } from "../../../src/settings/boatParams.ts";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { AnchorChain } from "../../../src/watch/anchor/sharedAnchor.ts";
import type { FromBow } from "../../../src/watch/crew/document/crewDoc.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import type { AnchoringCamera } from "../../model/anchor/anchoringCamera.ts";
import type { AnchoringFacts, AnchoringMode } from "../../model/anchor/anchoringFacts.ts";
import type { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import type { AnchoringOverlay, ChartCircle } from "../../model/anchor/placingPicture.ts";
import type { FollowMode } from "../../model/followMode.ts";
import type { AnchoringFix, FixAnswer, SourceOption } from "../../model/position/anchoringFix.ts";

export type MeasureStep = "drop" | "set" | "mark";

// Positions ----------------------------------------------------------------------------------------------------------

/** Where Drop was pressed. */
export interface DropPoint extends LatLon {
  readonly acc: number | null;
  /** Wall ms. */
  readonly t: number;
  readonly depth: DropDepth | null;
  readonly fromBowM: number;
}

/** An anchor as another chain would have it. Waits for the user's yes where the boat lies outside its circle. */
export interface ChainTarget {
  readonly anchor: LatLon;
  readonly radius: number;
  readonly chain: AnchorChain;
  /** How far the anchor dragged while it was set. */
  readonly draggedM: number;
  readonly boatM: number;
}

// What the flow uses of the chart and of its panels -------------------------------------------------------------------

/** The anchor console, as far as the flow tells it. */
export interface AnchoringConsole {
  /** What the task panel shows for the flow and for a set anchor. */
  readonly taskRoot: HTMLElement;
  /** Takes what has changed. */
  show(changes: Partial<AnchoringFacts>): void;
}

/** A chip that shows a position source and lets the user choose another one. */
export interface SourceChip {
  readonly root: HTMLElement;
  set(options: readonly SourceOption[], current: AnchorSource, note?: string | null): void;
  setReadOnly(words: string, show?: boolean): void;
}

/**
 * A screen on which the anchor or its circle is placed by hand: at most one is open. It joins the flow with `addScreen`
 * and calls `openScreen` when it opens.
 */
export interface PlacingScreen {
  readonly name: "set" | "marks" | "bearing" | "move" | "drop-time" | "already-set" | "stern-to";
  readonly isOpen: boolean;
  /** Of the task panel, while it is open. */
  readonly title: string;
  /** Ends it without setting anything. Does nothing when it is not open. */
  close(): void;
  /** Takes the chip of the anchor's position source into its bar; null takes it out. */
  setSource?(chip: HTMLElement | null): void;
  /** The circle that the chart shows for it. */
  circle?(): ChartCircle | null;
  /** A new view of the watch, after the flow has taken it. */
  watchChanged?(state: DragView): void;
  /** A new position, or other settings: what it measures may have changed. */
  refresh?(): void;
}

/** What was put aside and may go on. */
export interface FoldedStep {
  readonly title: Worded;
  /** Without it the task opens as it stands. */
  readonly resume?: () => void;
  /** It will not go on. */
  readonly discard?: () => void;
}

/** Keeps the sound, the fixes and the set of one anchoring. */
export interface AnchoringRecorder {
  start(): void;
  /** An anchor is set: nothing more is recorded. */
  end(): void;
  /** There is no anchor any more, or none was set. */
  release(): void;
  noteTap(t: number): void;
  /** What the anchor was placed from, now and after each correction. */
  noteSet(from: ArmedFrom): void;
}

/** What the page gives the flow. */
export interface AnchoringHost {
  /** With the vessel's own settings in use. */
  params(): BoatParams;
  fromBow(): FromBow;
  /** Keeps it and tells the crew. */
  setFromBow(kind: keyof FromBow, metres: number): void;
  inCrew(): boolean;
  /** This device's last GPS fix. */
  lastFix(): AnchoringFix | null;
  say(words: string): void;
  modeChanged(mode: AnchoringMode): void;
  taskChanged(): void;
  /** Ends what else the page has open on the chart: a tapped spot, a measure tool. */
  endHostTask(): void;
  /** The depth where the anchor went down. */
  dropDepth(at: LatLon): DropDepth | null;
  /** The boat's GPS and the crew's devices. */
  readonly remote: {
    position(source: AnchorSource, now: number): AnchoringFix | null;
    /** How old its position may be. */
    freshMs(source: AnchorSource): number;
    name(source: AnchorSource): string;
    /** How far aft of the bow its position is taken; null when nobody said. */
    fromBowM(source: AnchorSource, step: "drop" | "set"): number | null;
    /** What the picker offers, the best first. */
    options(preferred: AnchorSource, forMeasuring: boolean): readonly SourceOption[];
  };
  /** The boat's GPS position, carried to her bow where her heading is known. */
  boatGps(now: number): FixAnswer;
  /** Notes it along the track. */
  observe(kind: "anchor-start" | "anchor-drop", data?: { readonly t: number; readonly anchor: LatLon }): void;
}

/** What the flow is built with. */
export interface AnchoringParts {
  readonly watch: PageAnchorWatch;
  readonly console: AnchoringConsole;
  readonly overlay: AnchoringOverlay;
  readonly camera: AnchoringCamera;
  readonly layout: PageLayout;
  readonly follow: FollowMode;
  readonly tasks: TaskPanel;
  readonly audio: { confirm(): void; reject(): void };
  /** Draws the chain stepper anew from the flow's state. */
  readonly chainOut: { refresh(): void };
  readonly sourceChip: SourceChip;
  readonly measureChip: SourceChip;
  readonly recorder?: AnchoringRecorder;
  readonly host: AnchoringHost;
}

// The flow -----------------------------------------------------------------------------------------------------------

/** Lost with the page: the anchor itself is the core's. */
export interface FlowState {
  readonly mode: AnchoringMode;
  /** Which GPS the anchor is to be judged by. */
  source: AnchorSource;
  /** Which position the drop was measured with. */
  dropMeasure: AnchorSource;
  dropPoint: DropPoint | null;
  /** The chain let out as the user says, while setting; null to work it out. */
  chainSet: number | null;
  /** A chain that waits for the user's yes. */
  chainAsk: ChainTarget | null;
  armedFrom: ArmedFrom | null;
  /** A fresh anchor is shown with all that can be corrected about it. */
  readonly review: boolean;
}

/** The flow as its screens and its panels see it. */
export interface FlowContext extends FlowState, Omit<AnchoringParts, "recorder"> {
  setMode(mode: AnchoringMode): void;

  /** The present position of a source, by default the anchor's. */
  fix(source?: AnchorSource, now?: number): FixAnswer;
  /** Writes the position that a step used to the alarm log. */
  logFix(step: MeasureStep, source: AnchorSource, fix: AnchoringFix): void;
  /** How far aft of the bow a source's position is taken: half the hull's length while nobody said. */
  fromBowM(source: AnchorSource, step: "drop" | "set"): number;
  /** By which GPS a new anchor is judged unless the user says: the watch's own choice, or else one that is heard. */
  heardSource(): AnchorSource;
  /** Where the boat is by the anchor's source, else by this device's last fix. */
  boatPlace(): LatLon | null;

  /** Where Set would put the anchor now. Only while setting. */
  placeAnchor(): ReachedAnchor<SetAnchor> | null;
  /** An anchor was sent to the watch from here: enters the review, with the circle in view. */
  anchorWasSet(): void;
  enterReview(frame: boolean): void;
  /** The user is busy with the review. */
  touchReview(): void;

  addScreen(screen: PlacingScreen): void;
  /** Closes every other screen, and what else the page has open. The one that opens then shows itself and calls `syncScreens`. */
  openScreen(screen: PlacingScreen): void;
  /** To be called after a screen opened or closed: title, chips and console follow. */
  syncScreens(): void;
  /** Shows the flow's task in the panel. */
  openTask(): void;
  /** What a screen was about waits, and the menu offers to go on with it. */
  foldStep(step: FoldedStep): void;
  /** Puts a step that was folded away aside for good. */
  discardFolded(): void;

  /** The circle of the open placing screen. */
  readonly screenCircle: ChartCircle | null;
  /** Brings it into the open chart. */
  showScreenCircle(): void;
  /** Pans the least that brings a point, and a second one if both fit, into the open chart. */
  keepInOpenChart(point: LatLon, other?: LatLon | null): void;
}
