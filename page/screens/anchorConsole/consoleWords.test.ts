// What the console says in each state.
import { expect, test, vi } from "vitest";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import type { DepthEpisodeView } from "../../../src/watch/depth/depthEpisode.ts";
import type { AnchorPreview } from "../../model/anchor/anchoringFacts.ts";
import { PageAnchorWatch } from "../../model/anchor/pageAnchorWatch.ts";
import { DepthAlarmView } from "../../model/depthAlarmView.ts";
import { type StatusFacts, stepStatus } from "./statusChip.ts";
import { type LineFacts, syncLine } from "./watchSummary.ts";

const HERE = { lat: 50, lon: -5 };
/**
 * An anchor at rest, 14 m off in a circle of 32 m; the rows below change one or two things in it.
 * The cast lets it leave out fields of DragView, such as the `alarmOff` that some rows add.
 */
const DOWN = {
  anchor: { ...HERE, time: 1 },
  circle: { ...HERE, followsAnchor: true },
  ...{ radius: 32, distance: 14, dragging: false, silenced: null, tied: null },
} as DragView;
/**
 * A silenced alarm. Its 40 m differ from the 14 m of the watch, so a line that took the wrong
 * distance would show.
 */
const held = { distance: 40, at: 1 };

// Each row gives its name, what differs from an anchor at rest, and the line as
// tone|distance|words. An empty place between bars is a part that is not there: "danger||Drag
// alarm" has a tone and words but no distance. Null means no line at all.
test.each<readonly [string, Partial<LineFacts>, string | null]>([
  ["no anchor", { state: { ...DOWN, anchor: null } }, null],
  ["at rest", {}, "|14 m| from anchor · circle 32 m"],
  ["before any position", { state: { ...DOWN, judgedFix: null, distance: 0 } }, "|—| from anchor · circle 32 m"],
  ["task open", { taskOpen: true }, "|14 m| from anchor"],
  ["stale", { state: { ...DOWN, distanceStale: true } }, "stale|14 m stale| from anchor · circle 32 m"],
  ["of a silent GPS", { state: { ...DOWN, judgedFixQuiet: true } }, "stale|14 m stale| from anchor · circle 32 m"],
  [
    "of a GPS that holds its position",
    { state: { ...DOWN, judgedFixQuiet: true, judgedFixHeld: true } },
    "|14 m| from anchor · circle 32 m",
  ],
  ["alarm off", { state: { ...DOWN, alarmOff: true } }, "off|14 m| from anchor · circle 32 m · alarm off"],
  ["a small circle", { state: { ...DOWN, radius: 7.5 } }, "|14 m| from anchor · circle 7.5 m"],
  ["dragging", { state: { ...DOWN, dragging: true } }, "danger||Drag alarm"],
  ["silenced", { state: { ...DOWN, silenced: held } }, "||Drag alarm"],
  [
    "silenced and dragging",
    { state: { ...DOWN, silenced: held, dragging: true } },
    "danger|14 m| from anchor · circle 32 m",
  ],
  ["arming", { arming: "pending" }, "||Setting the anchor…"],
  ["arming late", { arming: "late" }, "danger||Anchor alarm not set"],
  ["arming in the open task", { arming: "late", taskOpen: true }, null],
])("the watch line: %s", (_, facts, said) => {
  // The row is spread last and replaces `state` as a whole, which is why rows that change it start
  // from DOWN again.
  const line = syncLine({ state: DOWN, arming: null, taskOpen: false, ...facts });
  // join() writes a missing tone as nothing, while `line &&` keeps a missing line as null, so the
  // two can't be mixed up.
  expect(line && [line.tone, line.distance, line.words].join("|")).toBe(said);
});

// The fake clock has to be in place before the drop, or its timer would run on real time.
test("a Drop that the core does not show is told as late after ten seconds", () => {
  vi.useFakeTimers();
  // A core that swallows each command and reports no state, so the drop stays unanswered.
  const core = { command: () => {}, onWatchState: () => () => {}, standing: { state: "running" } as const };
  const watch = new PageAnchorWatch(core);
  // A function, because `arming` must be read anew after each move of the clock.
  const said = () => syncLine({ state: { ...DOWN, anchor: null }, arming: watch.arming, taskOpen: false })?.words;
  watch.drop(HERE, 30, { kind: "self" });
  // One millisecond short of the limit; the next single step makes it 10000, which pins the edge
  // from both sides.
  vi.advanceTimersByTime(9999);
  expect(said()).toBe("Setting the anchor…");
  vi.advanceTimersByTime(1);
  expect(said()).toBe("Anchor alarm not set");
  // The clock is shared by the whole file, so the tests after this one need it back.
  vi.useRealTimers();
});

/**
 * A place with room. Depth and scope are told to one decimal at most: 6.24 becomes "6.2 m", and a
 * scope of 5 stays "5:1".
 */
const ROOM: AnchorPreview = {
  ...{ sternRadius: 40, feasible: true, uncertain: false, unconfirmed: false, depth: 6.24, reason: "" },
  chain: { m: 37, scope: 5 },
};
/**
 * Replaces whole fields only, so a row that changes the chain has to give its length and scope
 * again.
 */
const drop = (changes: Partial<AnchorPreview>): Partial<StatusFacts> => ({ preview: { ...ROOM, ...changes } });

// The expected text is tone|title|detail. A place without a known depth is told without a tone,
// unlike one that is too shallow, though both are not feasible; a refused Set takes the place of
// the hint and turns the tone to "warn".
test.each<readonly [string, Partial<StatusFacts>, string | null]>([
  ["room", drop({}), "good|Room to anchor here|depth 6.2 m · let out 37 m of chain, 5:1"],
  [
    "all the rode is out",
    drop({ chain: { m: 75, scope: 3.24, limit: "rode" } }),
    "good|Room to anchor here|depth 6.2 m · let out all 75 m you carry, 3.2:1",
  ],
  [
    "an unsure depth",
    drop({ uncertain: true, chain: null }),
    "warn|Room to anchor here, if the depth is as charted|depth 6.2 m",
  ],
  ["no room", drop({ feasible: false, reason: "Too shallow" }), "bad|Don’t anchor here|Too shallow · depth 6.2 m"],
  [
    "no depth",
    drop({ feasible: false, depth: null, reason: "No chart" }),
    "|The chart can’t judge this place|No chart",
  ],
  ["backing down", { mode: "setting", backedM: 12 }, "|12 m back from the drop|Press Set when the anchor holds."],
  ["Set refused", { mode: "setting", backedM: 2, refused: "Not yet" }, "warn|2 m back from the drop|Not yet"],
  ["at anchor", { mode: "anchored" }, null],
])("the step's status: %s", (_, facts, said) => {
  // Everything unknown, so that a row names only what it is about; the row comes last and wins.
  const none = { preview: null, chartAnswer: null, backedM: null, refused: null };
  const status = stepStatus({ mode: "anchoring", arming: null, ...none, ...facts });
  expect(status && [status.tone, status.title, status.detail].join("|")).toBe(said);
});

// Only the fields named in a row are compared. A mute with nothing left to touch is not told as
// muted.
test.each<readonly [string, Partial<DepthEpisodeView> | null, object]>([
  ["nothing known", null, { alarming: false, muted: false, sec: Number.NaN, aground: false }],
  ["touches in a minute", { alarm: true, shownSec: 60, touchSec: 60 }, { alarming: true, sec: 60, aground: false }],
  ["the bare keel too", { alarm: true, shownSec: 60, bareShownSec: 60 }, { aground: true }],
  ["muted, nothing to touch", { muted: true, touchSec: null }, { muted: false }],
  ["muted", { muted: true, touchSec: 20 }, { muted: true }],
])("a depth alarm: %s", (_, changes, warning) => {
  const view = new DepthAlarmView();
  // The first row skips the update, to see the view as it is before any news; NaN then stands for
  // the unknown time, and the matcher counts NaN as equal to itself.
  if (changes) view.update({ shownSec: null, bareShownSec: null, touchSec: null, ...changes } as DepthEpisodeView);
  expect(view.warning()).toMatchObject(warning);
});
