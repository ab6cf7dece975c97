// Anchoring as a skipper sees it, over the real watch core: time and the boat move as the test says.
import "../layoutPage/chart.css";
import { html, render } from "lit-html";
import { MainBar } from "../../../page/layout/mainBar.ts";
import { PageLayout } from "../../../page/layout/pageLayout.ts";
import { TaskPanel } from "../../../page/layout/tasks.ts";
import { PageAnchorWatch } from "../../../page/model/anchor/pageAnchorWatch.ts";
import { aboardButton } from "../../../page/screens/aboard/aboardButton.ts";
import { AnchorConsole } from "../../../page/screens/anchorConsole/anchorConsole.ts";
import { NoAlarmLine } from "../../../page/screens/anchorConsole/noAlarmLine.ts";
import { RadiusControl } from "../../../page/screens/anchorConsole/radiusControl.ts";
import { PositionSourceChip } from "../../../page/screens/anchorConsole/sourcePicker.ts";
import { openAnchorHelp } from "../../../page/screens/anchorHelp/anchorHelpPage.ts";
import { AnchoringFlow } from "../../../page/screens/anchoring/anchoringFlow.ts";
import type { AnchoringHost } from "../../../page/screens/anchoring/anchoringState.ts";
import { chainOutOf } from "../../../page/screens/anchoring/chainOutControl.ts";
import { PlacingByHand } from "../../../page/screens/anchoring/placingByHand.ts";
import { ChainOut } from "../../../page/screens/anchorPanels/chainOut.ts";
import { emptyProbeResult, type ProbeAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { type LatLon, localDestination } from "../../../src/geo.ts";
import { NAMESPACES } from "../../../src/i18n/en/index.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { DEFAULT_PARAMS } from "../../../src/settings/boatParams.ts";
import type { FromBow } from "../../../src/watch/crew/document/crewDoc.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { MadeClock } from "../../made/madeClock.ts";
import { MadeDevice } from "../../made/madeDevice.ts";
import { MadeAnchorChart } from "./madeAnchorChart.ts";

// Joins the page's anchoring parts to a made clock, device and chart, and puts them on the window
// for a test to drive. A command goes from the watch to the device, and tell then hands the
// device's state to the hearers; the watch's change listener passes anchor and radius on to the
// chart. stage.lie moves the boat, feeds the device one fix a second and lets the clock run.
// Several callbacks name flow or placing before these exist, which works as long as they are
// called only after the set-up.
useEnglish(Object.values(NAMESPACES));

const SPOT: LatLon = { lat: 50.15, lon: -5.05 };
const clock = new MadeClock(0, Date.now());
// From here on whoever asks for the wall time gets the made one. The clock took the real time as
// its start in the line before, so the two cannot change places.
Date.now = clock.now;
const device = new MadeDevice(clock);

const hearers: ((state: WatchState) => void)[] = [];
/** The watch has been told, and the page hears nothing of it yet. */
let isHeld = false;
const tell = () => {
  // While held, the device still takes commands and fixes; only the news of them stops here.
  if (isHeld) return;
  for (const hear of hearers) if (device.state) hear(device.state);
};
const watch = new PageAnchorWatch({
  command: ({ type, ...fields }) => {
    // The device gets the command before anybody is told, so the state handed on is the one after
    // it.
    device.command(type, fields);
    tell();
  },
  onWatchState: (hear) => {
    hearers.push(hear);
    // Taking a hearer away does nothing: it stays for the life of the page.
    return () => {};
  },
  standing: { state: "running" },
});

const layout = new PageLayout(document.body);
const tasks = new TaskPanel(layout);
const chart = new MadeAnchorChart(SPOT);
const params = { ...DEFAULT_PARAMS, loa: 12 };
const said: string[] = [];
const sounds: string[] = [];
let fromBow: FromBow = { drop: 4, set: 4 };
let accuracy: number | null = 3;
/** What the chart says of a place that is proposed; null while it is silent. */
let probed: Partial<ProbeAnswer> | null = null;

/**
 * Read afresh at each call, so a change by setAccuracy shows at the next one. It touches only this
 * answer: the fixes that lie gives the device keep an accuracy of 3.
 */
const lastFix = () => ({ ...chart.boat, time: Date.now(), accuracy });
const self = { source: { kind: "self" }, label: "This device", detail: "±3 m" } as const;
const host: AnchoringHost = {
  params: () => params,
  fromBow: () => fromBow,
  setFromBow: (kind, metres) => {
    // The new value is in place before flow is told, because flow gets it by asking fromBow again.
    fromBow = { ...fromBow, [kind]: metres };
    flow.paramsChanged();
  },
  inCrew: () => false,
  lastFix,
  say: (words) => said.push(words),
  modeChanged: () => {},
  taskChanged: () => {},
  endHostTask: () => {},
  dropDepth: () => ({ depthM: 5, from: "chart" }),
  remote: {
    position: () => null,
    freshMs: () => 5000,
    name: ({ kind }) => (kind === "self" ? "This device" : "Boat GPS"),
    fromBowM: () => null,
    options: () => [self, { source: { kind: "boat" }, label: "Boat GPS", detail: "±2 m", group: "Instruments" }],
  },
  boatGps: () => ({ ok: false, error: "No position from Boat GPS" }),
  observe: () => {},
};

const bar = new MainBar(layout);
bar.add(aboardButton(() => ({ ashore: false, onBoat: true, recording: false }), { onAboard: () => {} }));
for (const [place, icon, words] of [
  ["social", "people", "Social"],
  ["search", "search", "Search"],
  ["menu", "menu", "Menu"],
] as const) {
  bar.add({ place, look: () => ({ icon, words }), press: () => {} });
}
/**
 * flow is declared further down. The arrow function reads it only when a source is chosen; reading
 * it right here would throw.
 */
const measureChip = new PositionSourceChip((source) => flow.measure.choose(source), true);
/**
 * Here too flow is handed over as a function, since it has no value yet.
 */
const chainOut = new ChainOut(chainOutOf(() => flow));
const console_ = new AnchorConsole(
  {
    onMain: () => flow.cycle(),
    onAnchorTaskToggle: () => flow.toggleTask(),
    onAnchorCancel: () => flow.cancel(),
    onSource: (source) => watch.setSource(source),
    onRadius: (radius) => watch.setRadius(radius),
    onAlarm: (on) => watch.setAlarm(on),
    onSilence: () => watch.silence(),
    onMoveToBoat: () => placing.move.enter(chart.boat),
    onMoveCircle: () => placing.move.enter(),
    onTryAgain: () => watch.armAgain(),
    onSwingHeat: () => {},
    onActivity: () => flow.touchReview(),
    onAnchorContinue: () => flow.openTask(),
    onCancelAnchoring: () => flow.cancel(),
    onReanchor: () => {},
    onStartAnchoring: () => flow.cycle(),
    onAlreadyDown: () => placing.placeOnChart(),
    onHelp: () => openAnchorHelp(tasks),
  },
  {
    bar,
    measureChip: measureChip.root,
    chainOut: chainOut.root,
    fromBow: { values: host.fromBow, boatLengthM: () => params.loa, set: host.setFromBow },
  },
);
/**
 * The type is written out because the initialiser mentions flow itself, in which case TypeScript
 * may fail to infer it.
 */
const flow: AnchoringFlow = new AnchoringFlow({
  watch,
  console: console_,
  overlay: chart,
  camera: chart,
  layout,
  follow: {
    mode: "free",
    isTaken: false,
    // The chart follows nothing here: the mode stays "free", and these calls have no effect.
    setMode: () => {},
    cycle: () => {},
    resume: () => {},
    giveBack: () => {},
    frame: () => false,
    goTo: () => {},
    placed: () => {},
    userMoved: () => {},
    fitted: () => {},
    pad: (insets) => insets,
    plainPadding: () => layout.openChartPadding(),
  },
  tasks,
  audio: { confirm: () => sounds.push("confirm"), reject: () => sounds.push("reject") },
  chainOut,
  sourceChip: new PositionSourceChip((source) => flow.chooseSource(source)),
  measureChip,
  host,
});
/**
 * Needs the finished flow as its first argument, so it is built after it; the console's callbacks
 * above reach placing only when pressed.
 */
const placing: PlacingByHand = new PlacingByHand(flow, {
  tide: { at: () => ({ state: "none" }), release: () => {} },
  tideMs: (wallMs) => wallMs,
  // Without a prepared answer the caller hears nothing at all. Otherwise it is answered within the
  // call: an empty result for the place, then complete tiles and hazards, then the test's own
  // fields, which win over both. A test can thus say that tiles are missing.
  probe: ({ lat, lon }, _tide, answer) => {
    const whole = { tilesComplete: true, hazards: "complete" } as const;
    if (probed) answer({ ...emptyProbeResult({ id: 1, lat, lon }, "", "none", true), ...whole, ...probed });
  },
  cancelProbe: () => {},
});

const noAlarm = new NoAlarmLine(() => flow.toggleTask());
layout.mount("alert", console_.banner, "drag");
layout.mount("alert", noAlarm.root, "no-alarm");

watch.onChange((state) => {
  // A drag that has been silenced no longer takes the focus, though the state is still dragging.
  const sounding = state.dragging && state.silenced === null;
  layout.setAlarmFocus(sounding);
  const { alarmOn } = watch;
  noAlarm.sync({ anchor: state.anchor, alarmOn, anchorTaskOpen: tasks.current !== null, crewWatches: false });
  // The circle's own centre goes before the anchor, for the two can differ once the circle was
  // moved. With neither, the chart's anchor becomes null and its ring goes away.
  const centre = state.circle ?? state.anchor;
  chart.anchor = centre && { centre, radiusM: state.radius };
  chart.draw();
});

const stage = {
  RadiusControl,
  flow,
  watch,
  placing,
  console: console_,
  layout,
  chart,
  device,
  said,
  sounds,

  /** Seconds pass with the boat so far from the spot. */
  lie(seconds: number, metres: number, bearing = 180): void {
    // Measured from the fixed spot and not from where the boat was, so repeated calls do not add
    // up. The default bearing puts her to the south.
    chart.boat = localDestination(SPOT.lat, SPOT.lon, metres, bearing);
    // Each fix bears the present time, and only then does a second pass; state and flow are
    // brought up to date after that. lie(2, 10) gives two fixes 10 m south, one second apart. With
    // 0 seconds the boat is moved on the chart, but the device gets no fix.
    for (let i = 0; i < seconds; i += 1) {
      device.receive({ kind: "fix", source: "gps", ...chart.boat, fixTime: clock.now(), acc: 3 });
      clock.pass(1000);
      tell();
      flow.positionsChanged();
    }
    chart.draw();
  },

  backDown(metres: number): void {
    // One metre further south each second, beginning at 1 m from the spot: backDown(3) lies at 1,
    // 2 and 3 m for a second each.
    for (let south = 1; south <= metres; south += 1) stage.lie(1, south);
  },

  holdWatch(on: boolean): void {
    isHeld = on;
    // On release the hearers get the present state at once, with everything that happened
    // meanwhile. When the hold begins, this call does nothing.
    tell();
  },

  setAccuracy(metres: number | null): void {
    accuracy = metres;
  },

  /** What the chart says of proposed places from now on. */
  chartSays(answer: Partial<ProbeAnswer>): void {
    // Set before the depth is asked for, so that the place already proposed gets the new answer
    // too.
    probed = answer;
    placing.proposal.requestDepth();
  },
};

const hud = document.createElement("div");
hud.className = "qm-hud";
const figure = (label: string, value: string, unit: string) => html`<div class="qm-hud-cell">
  <span class="qm-hud-label">${label}</span><span class="qm-hud-value">${value}<small>${unit}</small></span>
</div>`;
// Fixed figures that fill the band; they do not follow the boat or the watch.
render([figure("Depth", "4.8", "m"), figure("Wind", "18", "kn"), figure("SOG", "0.3", "kn")], hud);
layout.mount("band", hud, "hud");
// Two seconds at the spot, so that the device has had fixes before a test begins. This needs all
// of the above to be built.
stage.lie(2, 0);

declare global {
  interface Window {
    anchoring: typeof stage;
  }
}

// Comes last: a test that finds this on the window finds everything set up.
window.anchoring = stage;
