// A page with everything that a boat at anchor shows, for the layout to fit into any window.
import "./chart.css";
import { html, render } from "lit-html";
import { groundingChip } from "../../../page/chart/hud/groundingChip.ts";
import { closeDialogs, confirmDialog, openDialog, type Question } from "../../../page/elements/dialogs.ts";
import { segments } from "../../../page/elements/segments.ts";
import { sliderRow } from "../../../page/elements/sliderRow.ts";
import type { SliderSpec } from "../../../page/elements/sliderSpec.ts";
import { View } from "../../../page/elements/view.ts";
import { MainBar } from "../../../page/layout/mainBar.ts";
import { PageLayout } from "../../../page/layout/pageLayout.ts";
import { StatusStack } from "../../../page/layout/statusStack.ts";
import { TaskPanelFrame } from "../../../page/layout/taskPanelFrame.ts";
import { TaskPanel } from "../../../page/layout/tasks.ts";
import { WEATHER_LINE } from "../../../page/model/weather/shownWarning.ts";
import { openPlaceClaim } from "../../../page/screens/places/placeClaim.ts";
import { PlainScreen, type PlainScreenParts } from "../../../page/screens/plainScreen/plainScreen.ts";
import { boatSizeCard } from "../../../page/screens/settings/boatSizeCard.ts";
import { PublicShareConfirm, type PublicShareHost } from "../../../page/screens/sharing/publicShareConfirm.ts";
import "../../../page/screens/settings/settings.css";
import "../../../page/screens/sharing/sharing.css";
import { chrome } from "../../../src/i18n/en/chrome.ts";
import { core as coreWords } from "../../../src/i18n/en/core.ts";
import { grounding } from "../../../src/i18n/en/grounding.ts";
import { native } from "../../../src/i18n/en/native.ts";
import { placeEdits } from "../../../src/i18n/en/placeEdits.ts";
import { places } from "../../../src/i18n/en/places.ts";
import { settings } from "../../../src/i18n/en/settings.ts";
import { sharing } from "../../../src/i18n/en/sharing.ts";
import { t, useEnglish } from "../../../src/i18n/index.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import type { PageCommand } from "../../../src/watch/pageCommand.ts";
import { type AlarmKind, made } from "../../../src/watch/present/alarmKinds.ts";
import type { CoreOutput } from "../../../src/watch/watchState.ts";
import { QUIET_OUTPUT } from "../../made/quietCore.ts";

// The words have to be registered before anything below draws, since fullDisk looks two of them up
// by key through t.
useEnglish([chrome, coreWords, grounding, native, placeEdits, places, settings, sharing]);

const layout = new PageLayout(document.body);
const taskEvents: string[] = [];
/**
 * Set by watchAlarms. Until then failed builds a stack of its own for its line, and squallNears
 * skips its line through the optional call.
 */
let watchLines: StatusStack | undefined;
/**
 * The three handlers do no more than write down what was pressed. Pressing fullscreen, for
 * example, leaves "fullscreen true" in taskEvents, and nothing here changes the layout in answer.
 */
const task = new TaskPanelFrame({
  back: () => taskEvents.push("back"),
  fullscreen: (on) => taskEvents.push(`fullscreen ${on}`),
  close: () => taskEvents.push("close"),
});

/**
 * Draws a template into a new div and hands it back unattached, so the caller decides where it is
 * mounted. The render of lit-html is synchronous, which is why fill and drawer can read the
 * children straight from the result.
 */
function piece(className: string, template: unknown): HTMLElement {
  const element = document.createElement("div");
  element.className = className;
  render(template, element);
  return element;
}

/**
 * Without `goes` the attribute is still written, as data-goes="", so a selector that merely asks
 * for its presence matches these cells too.
 */
const cell = (label: string, value: string, unit: string, source: string, goes = "") => html`
  <div class="qm-hud-cell" data-goes=${goes}>
    <span class="qm-hud-label">${label}</span>
    <span class="qm-hud-value">${value}<small>${unit}</small></span>
    <span class="qm-hud-src">${source}</span>
  </div>
`;

const line = (severity: string, words: string) =>
  html`<p class="qm-sline" data-whole data-sev=${severity}>${words}</p>`;

/**
 * `icon` is the path data of a drawing in a 24 by 24 box. The label is given twice, as the visible
 * words and as the accessible name, so the button keeps its name where the words are not
 * displayed.
 */
const tool = (icon: string, label: string, goes = "") => html`
  <button class="qm-tool" aria-label=${label} data-goes=${goes}>
    <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round"><path d=${icon} /></svg>
    <span>${label}</span>
  </button>
`;

/**
 * Filled by ask when a dialog is settled, so the order is that of the answers and not of the
 * openings.
 */
const answers: (boolean | null)[] = [];

/** What the watch was told, and how it presents an alarm. */
const commands: PageCommand[] = [];
/**
 * Does nothing until a listener arrives through core.onHost, which puts that listener here. sound,
 * fullDisk and squallNears call through this variable, so they reach nobody before that.
 */
let present = (_output: CoreOutput): void => {};
/**
 * A subscription that never tells anything: it ignores the listener and returns an unsubscribe
 * function that does nothing.
 */
const nobody = () => () => {};
/**
 * One object for the whole life of the page. fullDisk and squallNears change it in place with
 * Object.assign, so a holder of this reference reads the new state the next time it looks.
 * Commands are noted and not carried out.
 */
const core = {
  ...{ standing: { state: "running" }, isKept: true, onWatchState: nobody, onStanding: nobody },
  command: (command: PageCommand) => commands.push(command),
  // Keeps one listener: a later subscriber takes the place of the earlier one.
  onHost: (hear: typeof present) => {
    present = hear;
  },
};

/**
 * Saving the name answers ok at once and the write resolves without storing anything, so the
 * dialog meets no failure from its host.
 */
const publicShare: PublicShareHost = {
  ...{ account: () => "ann", name: () => "Ann", saveName: async () => ({ ok: true }), saveBoatName: () => {} },
  sharing: { write: async () => {} },
};

/**
 * What a test drives from outside through window.stage. The methods reach one another by the name
 * `stage` and not by `this`, so they also work when called detached from the object.
 */
const stage = {
  layout,
  tasks: new TaskPanel(layout),
  answers,
  boatSize: () => openDialog({ title: "Boat", content: () => boatSizeCard({ onSkip: () => {}, onSave: () => {} }) }),
  // The cast lets a place through with nothing but an id and a name. If the claim dialog comes to
  // read another field, it has to be added here.
  claim: () => openPlaceClaim({ id: "1", name: "The Net Loft" } as ShownPlace),
  closeDialogs,
  /** Dialogs that have their words beside something else where there is room. */
  dialogs: {
    // Goes through ask, so the title and both buttons are the usual ones and the answer lands in
    // `answers`.
    question: () => stage.ask({ lead: "All of your devices leave the boat, and an anchor alarm stops on them." }),
    "public boat": () => new PublicShareConfirm(publicShare).show({ id: "duck", name: "" }),
  },
  commands,
  task,
  taskEvents,

  /** Everything that is there at rest. `warnings`: so many status lines. */
  fill(warnings: number): void {
    layout.mount(
      "band",
      piece("qm-hud", [
        cell("Depth", "4.8", "m", "Sounder"),
        cell("Wind", "18", "kn", "SW · 225°"),
        cell("SOG", "0.3", "kn", "GPS · COG 041°"),
        cell("Tide", "2.1", "m", "Falling", "secondary"),
      ]),
      "hud",
    );
    // The first line is the error and the rest are warnings that count up. With 3 they read "No
    // GPS position for 40 s.", then "silent for 1 min." and "silent for 2 min.".
    const lines = Array.from({ length: warnings }, (_, i) =>
      line(i === 0 ? "error" : "warn", i === 0 ? "No GPS position for 40 s." : `Depth sounder silent for ${i} min.`),
    );
    // With 0 warnings no box is mounted, rather than an empty one that could still take up room.
    if (warnings > 0) layout.mount("band", piece("qm-status-box", lines), "status");
    for (const [icon, label, goes] of [
      ["M12 5v14M5 12h14", "In", "zoom"],
      ["M5 12h14", "Out", "zoom"],
      ["M12 3l5 16-5-4-5 4z", "N-up", ""],
      ["M12 3v3M12 18v3M3 12h3M18 12h3M12 8a4 4 0 100 8 4 4 0 000-8z", "Boat", ""],
      ["M10 4a6 6 0 100 12 6 6 0 000-12zM15 15l5 5", "Find", "tools"],
      ["M20 14A8 8 0 1110 4a6 6 0 0010 10z", "Auto", "tools"],
    ] as const) {
      // The button is taken out of its wrapping div, so the rail receives the button itself. The
      // instanceof check also rules out null for the type checker.
      const button = piece("", tool(icon, label, goes)).firstElementChild;
      if (button instanceof HTMLElement) layout.mount("rail", button);
    }
    layout.mount("info", piece("qm-hint", "© chart sources"), "attrib");
    // These go straight into the foot and not through mount. A later call of bar clears them away
    // together with its own buttons.
    layout.parts.foot.append(
      piece("", html`<button class="qm-button primary" style="width:100%">Anchor watch on · 32 m</button>`),
      piece("", html`<button class="qm-button" style="width:100%">Menu</button>`),
    );
  },

  /** The bar at the bottom. Answers which of the words are not whole in their button. */
  async bar(words: readonly string[]): Promise<string[]> {
    // Words belong to places by position: the first is for "aboard", the fifth for "menu". A
    // missing word becomes an empty one, and words beyond the fifth are ignored.
    const bar = new MainBar(layout);
    for (const [i, place] of (["aboard", "anchor", "social", "search", "menu"] as const).entries()) {
      bar.add({ place, look: () => ({ icon: "menu", words: words[i] ?? "" }), press: () => {} });
    }
    // A frame callback runs before its frame is painted. Waiting for a second one gives work that
    // was put off to the first frame time to take effect before anything is measured.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    const { foot } = layout.parts;
    const edge = foot.getBoundingClientRect().right;
    const cut = [...foot.querySelectorAll(".qm-bar-button span")].filter((span) => {
      const { left, right } = span.getBoundingClientRect();
      // The selector already guarantees a parent, so the empty rectangle merely satisfies the
      // type.
      const button = span.parentElement?.getBoundingClientRect() ?? new DOMRect();
      // One pixel of overhang at the button's sides is tolerated, for fractions in the
      // measurements. In a button from 100 to 180, words from 99.5 to 180.8 are whole and words
      // from 98.5 are cut. Words past the right edge of the foot count as cut even if they fit
      // their button.
      return left < button.left - 1 || right > button.right + 1 || right > edge;
    });
    // The foot is emptied after measuring, so the next call starts afresh. The removed spans still
    // hold their text for the answer.
    foot.replaceChildren();
    return cut.map((span) => span.textContent);
  },

  /** A line that goes when it is pressed. */
  dismissible(words: string): void {
    // The line is known by the key "made". Showing null under the same key is what takes it away
    // when the action runs.
    const status = new StatusStack(layout);
    status.show("made", words, "warn", { title: "Dismiss", run: () => status.show("made", null) });
  },

  /** What could not be done. */
  failed(words: string): void {
    // Once watchAlarms has run, the line joins the watch's own stack. Otherwise each call makes a
    // new stack.
    (watchLines ?? new StatusStack(layout)).show("made", words, "error");
  },

  /** A warning beside the readouts. */
  warn(words: string): void {
    layout.mount("band", piece("qm-status-box", line("warn", words)), "status");
  },

  /** A warning that stands above the readouts, as high as its words need. */
  note(words: string): void {
    layout.mount("alert", piece("", line("warn", words)), "note");
  },

  /** Somebody reads a long task while it grows above. Answers by how much the rows in sight moved. */
  async growAbove(overflowAnchor: string): Promise<number> {
    // Read anew by the template at each draw, so raising it and calling drawNow puts rows above
    // the 80 that are already there.
    let above = 0;
    const rows = (count: number) => Array.from({ length: count }, (_, i) => html`<p>${i}</p>`);
    const view = new View(() => html`${rows(above)}<div>${rows(80)}</div>`, { rows: "p" });
    view.drawNow();
    const { tasks } = stage;
    tasks.open("long", "Long", [view.root]);
    await layout.settle();
    const { body } = tasks.panel;
    // This is the CSS property by which a browser holds the reader's place: "auto" allows it to
    // correct the scroll position when content grows above, "none" forbids it.
    body.style.overflowAnchor = overflowAnchor;
    body.scrollTop = 600;
    const frames = async () => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    };
    await frames();
    const edge = body.getBoundingClientRect().top;
    // The first row that starts below the top edge of the scrolling body. The same element is
    // measured again after the growth, so the redraw must keep it and not replace it.
    const read = [...view.root.querySelectorAll("p")].find((row) => row.getBoundingClientRect().top > edge);
    const before = read?.getBoundingClientRect().top ?? Number.NaN;
    above = 9;
    view.drawNow();
    await frames();
    // 0 means that the reader's place was held. With nine rows of 20 px and no correction the
    // answer would be 180. If no row was found it is NaN, which passes no comparison with a
    // number.
    return (read?.getBoundingClientRect().top ?? Number.NaN) - before;
  },

  card(): void {
    const card = html`
      <h2>Porthallow</h2>
      <div class="qm-figure"><span>Depth at low water</span><strong>2.9<small>m</small></strong></div>
      <p class="qm-hint" data-goes="card">Sand and weed. Open to the east.</p>
      <div class="qm-actions"><button class="qm-button primary">Anchor here</button></div>
    `;
    layout.mount("card", piece("qm-card", card), "card");
  },

  alarm(): void {
    const strip = html`
      <strong style="flex:1;font-size:var(--qm-text-large)">Anchor drags: 41 m</strong>
      <button class="qm-button">Silence</button>
    `;
    const alarm = piece("qm-card", strip);
    alarm.style.cssText =
      "display:flex;align-items:center;padding:.75rem 1rem;background:var(--qm-alarm);color:var(--qm-on-alarm)";
    layout.mount("alert", alarm, "alarm");
    layout.setAlarmFocus(true);
  },

  /** The strip of the watch's alarms and its status lines, over a core that only listens. */
  watchAlarms(): void {
    watchLines = new StatusStack(layout);
    // Just these four parts are given, and the double cast hides that from the type checker. A
    // further part that the screen needs on this way shows up when the page runs, not when it is
    // compiled.
    const parts = {
      layout,
      status: watchLines,
      watch: { core },
      theme: { mode: "auto", onChange: nobody },
    };
    new PlainScreen(parts as unknown as PlainScreenParts).yieldToChart();
  },

  sound(kind: AlarmKind): void {
    // Everything but the alarm stays as in the quiet output. Call watchAlarms first, so that there
    // is a screen to subscribe.
    present({ ...QUIET_OUTPUT, alarm: made(kind, "Made alarm", "It sounds.") });
  },

  /** The depth alarms are on, and an anchor is down or not. */
  fullDisk(anchor: boolean): void {
    const presentation = { notes: [`${t("core.storageFailureLine")} ${t("core.storageFailureMeans")}`] };
    const watchState = { armed: { anchor, grounding: true, sounder: false }, presentation };
    // The state is changed before present is called, because a listener may read it from the core
    // while it hears the output. onWatchState tells nobody, so present is the only signal. isKept
    // stays false from here on.
    Object.assign(core, { isKept: false, watchState });
    present(QUIET_OUTPUT);
  },

  /** The watch's state has a squall that is nearer; the line that tells of it hears so right after. */
  squallNears(): void {
    // The order is the point: the line says 9 km, the core then holds 8 km, and present comes
    // last. In between, the line and the state disagree. Object.assign is shallow, so this
    // watchState replaces one set by fullDisk whole, its `armed` included.
    watchLines?.show(WEATHER_LINE, "Squall line 9 km W", "note");
    const status = "Squall line 8 km W";
    Object.assign(core, { watchState: { presentation: { notes: [status] }, weather: { status } } });
    present(QUIET_OUTPUT);
  },

  // The one frame made above is reused for each opening. Its body is drawn before setTask hands
  // the frame to the layout, so the layout gets it with its content in place.
  openTask(surface: "task" | "sheet", fullscreen = false): void {
    task.show("Anchor alarm", true);
    task.setBack(true, "Menu");
    render(
      html`
        <div data-least class="qm-figure"><span>Radius</span><strong>32<small>m</small></strong></div>
        ${segments(
          "Sounds on",
          [
            { value: 1, words: "This device" },
            { value: 2, words: "All aboard" },
          ],
          1,
          () => {},
        )}
        <label class="qm-field">Name of the place <input class="qm-input" id="field" .defaultValue=${"Porthallow"} /></label>
        <label class="qm-check"><input type="checkbox" checked /> Wake me when the wind turns</label>
        <p class="qm-hint">The alarm sounds when the boat leaves the circle, and when her position is lost.</p>
        <div class="qm-actions"><button class="qm-button danger">Raise anchor</button><button class="qm-button primary">Done</button></div>
      `,
      task.body,
    );
    layout.setTask({ frame: task, surface, tall: false, fullscreen });
  },

  dialog(): void {
    const card = html`
      <h2>Raise the anchor?</h2>
      <p>The watch ends, and nobody is woken when the boat moves.</p>
      <div class="qm-actions"><button class="qm-button">Keep watching</button><button class="qm-button primary">Raise</button></div>
    `;
    // Put straight into the host, without confirmDialog, so its buttons answer nothing and
    // `answers` stays as it is.
    layout.parts.modalHost.append(piece("qm-card", card));
  },

  ask(more: Partial<Question> = {}): void {
    const words = { title: "Raise the anchor?", lead: "The watch ends.", yes: "Raise", no: "Keep watching" };
    // Fields in `more` win over the usual words, so { yes: "Delete" } changes that button alone.
    // The call returns at once, and the answer is added later, when the promise resolves.
    void confirmDialog({ ...words, ...more }).then((answer) => answers.push(answer));
  },

  /** Opens a list of so many rows beside a tool. Answers how to take the tool away. */
  drawer(rows: number): () => void {
    // Rows are 2.5rem high without margins, so 20 of them need 50rem.
    const list = Array.from({ length: rows }, (_, i) => html`<p style="margin:0;height:2.5rem">Layer ${i + 1}</p>`);
    const holder = piece("", html`${tool("M4 6h16M4 12h16M4 18h16", "Layers")}<div class="qm-drawer">${list}</div>`);
    holder.style.position = "relative";
    // Relies on the template having the button first and the drawer second. `children` leaves out
    // the comment nodes that lit-html adds.
    const [anchor, element] = holder.children;
    layout.mount("rail", holder, "layers");
    // Uses `close`, which has its value only after openDrawer has returned. The layout must
    // therefore not call this during that call.
    const lost = () => {
      taskEvents.push("drawer lost");
      close();
    };
    const close = layout.openDrawer({ anchor: anchor as HTMLElement, element: element as HTMLElement, lost });
    // Removes the tool and its list without calling close, so that the layout has to find out for
    // itself, and "drawer lost" tells that it did.
    return () => holder.remove();
  },

  /**
   * A page that is one large button, which leads to a page with a button and a slider. Both tell what was pressed.
   * `afterMs`: until that opens. `heldMs`: the page is held up as it does. `urgent`: the button silences a depth alarm.
   */
  rowThatLeads({ afterMs = 0, heldMs = 0, urgent = false } = {}): void {
    // Makes a handler that notes one word. `void` drops the new length that push returns.
    const hear = (what: string) => () => void taskEvents.push(what);
    // Sets the slider back to 10, the position it was drawn with. It takes the first range input
    // in the document.
    const putBack = () => {
      const range = document.querySelector<HTMLInputElement>("[type=range]");
      if (range) range.value = "10";
    };
    const slider = sliderRow({
      ...{ label: "Volume", words: "10 %", less: "Less", more: "More", stepped: hear("step"), cancelled: putBack },
      ...{ spec: { min: 0, max: 100, step: 1 } as SliderSpec, position: 10, moved: hear("slider"), released: () => {} },
    });
    const warning = { alarming: true, muted: false, aground: false, sec: 0 };
    // Both kinds of button note "choice", so the events read the same whether or not the page is
    // urgent.
    const choice = urgent
      ? groundingChip({ judge: "chart", warning, lockRemainingSec: 0, isBoth: false }, hear("choice"))
      : html`<button class="qm-button" @click=${hear("choice")}>All sailors</button>`;
    const open = () => {
      stage.tasks.open("next", "Next", [piece("", html`${choice}${slider}`)]);
      // Keeps the thread busy after the page has been opened. Until it ends no frame is painted
      // and no input is handled, so presses made meanwhile are delivered afterwards. With 0 the
      // loop ends at once.
      for (const end = performance.now() + heldMs; performance.now() < end; );
    };
    const lead = () => {
      taskEvents.push("row");
      // Without a delay the next page opens inside the click handler itself. A timer of 0 would
      // put it off to a later task.
      if (afterMs > 0) setTimeout(open, afterMs);
      else open();
    };
    const row = html`<button class="qm-button" style="width:100%;height:14rem" @click=${lead}>Sharing</button>`;
    stage.tasks.open("first", "First", [piece("", row)]);
  },

  reportButton(): void {
    layout.mount("report", piece("qm-tool", "!"), "report");
  },
};

declare global {
  interface Window {
    stage: typeof stage;
  }
}

// Comes last, so once window.stage is there the rest of the module has run.
window.stage = stage;
