// The watch in figures and words, on a page without a chart: where the boat is, what the watch says, and the alarm.
import { html, nothing } from "lit-html";
import { usualCircleM } from "../../../src/anchoring/rodeReach.ts";
import { sounderWaterDepthM } from "../../../src/compute/sounderAlarm.ts";
import type { LatLon } from "../../../src/geo.ts";
import { fixed, t } from "../../../src/i18n/index.ts";
import { finiteOrNull } from "../../../src/numbers.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { type BoatParams, DEFAULT_PARAMS, keelDraftM } from "../../../src/settings/boatParams.ts";
import { compassPoint, fmtLen0, KNOT_MPS } from "../../../src/units.ts";
import { SELF_SOURCE } from "../../../src/watch/anchor/anchorSource.ts";
import type { AlarmAction, PresentedAlarm } from "../../../src/watch/present/alarmKinds.ts";
import { type CoreHandle, isWatching } from "../../core/coreHandle.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import { standingWords } from "../../core/standingWords.ts";
import { steadyPress } from "../../elements/seenPress.ts";
import { reworded, View } from "../../elements/view.ts";
import type { PageLayout } from "../../layout/pageLayout.ts";
import type { StatusStack } from "../../layout/statusStack.ts";
import { gpsToWatchBy, heardGps } from "../../model/anchor/heardGps.ts";
import type { PagePositions } from "../../model/position/pagePositions.ts";
import type { PositionSources } from "../../model/position/sourceChoices.ts";
import { WEATHER_LINE } from "../../model/weather/shownWarning.ts";
import type { ThemeMode } from "../../platform/themeMode.ts";
import { AlarmSwitch } from "../anchorConsole/alarmSwitch.ts";
import { ConfirmPress } from "../anchorConsole/confirmPress.ts";
import { RadiusControl } from "../anchorConsole/radiusControl.ts";
import "./plainScreen.css";

/**
 * An unknown value is passed in as a dash. The unit stays beside it, so the cells keep their
 * shape.
 */
const figure = (label: string, value: string, unit: string, source: string) => html`
  <div class="qm-hud-cell">
    <span class="qm-hud-label">${label}</span>
    <span class="qm-hud-value">${value}<small>${unit}</small></span>
    <span class="qm-hud-src">${source}</span>
  </div>
`;

const placeWords = (at: LatLon) => positionTexts(at).map((text) => html`<span>${text}</span> `);

export interface PlainScreenParts {
  readonly layout: PageLayout;
  readonly watch: PageWatch;
  readonly theme: ThemeMode;
  readonly status: StatusStack;
}

/**
 * Keeps little of its own: the last alarm, the watch line and the state of its controls. The rest
 * is read from the core at each draw. Presses become commands to the core, and the screen shows
 * their effect when the core tells of its new state. It starts as a full page and can later be cut
 * down by yieldToChart.
 */
export class PlainScreen {
  private readonly core: CoreHandle;
  private readonly watch: PageWatch;
  private readonly theme: ThemeMode;
  private alarm: PresentedAlarm | null = null;
  private watchLine = "";
  /**
   * Asks for a second press before the anchor is raised. It redraws so that the button can change
   * its words in between.
   */
  private readonly raising = new ConfirmPress(() => this.draw());
  private readonly switched = new AlarmSwitch(
    (on) => this.switchAlarm(on),
    () => this.draw(),
  );
  /**
   * The chosen radius only goes out as a command. The value that holds comes back with the watch
   * state.
   */
  private readonly radius = new RadiusControl((radius) => this.core.command({ type: "anchor.radius", radius }));
  /** This device's own GPS and the boat's settings are there later than her instruments. */
  private positions: Pick<PositionSources, "state" | "own">;
  private params: () => BoatParams = () => DEFAULT_PARAMS;
  private readonly status: StatusStack;
  private readonly views: readonly View[];
  private readonly foot: View;
  private readonly hud: View;
  private readonly placeView: View;
  private readonly layout: PageLayout;
  /** The anchor has a console of its own. */
  private hasConsole = false;

  constructor({ layout, watch, theme, status }: PlainScreenParts) {
    this.watch = watch;
    this.status = status;
    this.core = watch.core;
    // Stands in until follow brings the real sources: the core's state can be read, but no GPS of
    // this device is known.
    this.positions = { state: () => watch.core.watchState, own: () => null };
    this.theme = theme;
    const view = (className: string, template: () => unknown) => {
      const made = new View(template);
      made.root.className = className;
      return made;
    };
    const alarm = view("qm-plain-alarm", () => this.alarmStrip());
    const hud = view("qm-hud", () => this.figures());
    const place = view("qm-plain-place", () => this.place());
    const foot = view("qm-plain-foot", () => this.footButtons());
    const tools = view("qm-plain-tools", () => this.tools());
    // Every draw goes over this list, while the single fields are kept for the views that
    // yieldToChart moves or closes.
    this.views = [alarm, hud, place, foot, tools];
    this.foot = foot;
    this.hud = hud;
    this.placeView = place;
    this.layout = layout;
    layout.mount("alert", alarm.root, "alarm");
    layout.mount("band", hud.root, "hud");
    layout.mount("card", place.root, "place");
    layout.mount("rail", tools.root, "tools");
    layout.parts.foot.append(foot.root);

    // The alarm has to be stored before the draw, since the strip shows it and the status lines
    // are compared with its text. The layout is told of every output, so its focus ends when the
    // alarm is null.
    this.core.onHost((output) => {
      this.alarm = output.alarm;
      this.watchLine = output.watchLine;
      layout.setAlarmFocus(output.alarm !== null);
      this.draw();
    });
    // A state without drag leaves the radius control as it was. With drag but no anchor,
    // setCurrent gets the empty anchor value in place of a radius, while apply gets the radius in
    // both cases.
    this.core.onWatchState(({ drag, instruments }) => {
      if (drag) {
        this.radius.setCurrent(drag.anchor && drag.radius);
        this.radius.apply(drag.radius);
      }
      const position = instruments?.position;
      if (position) theme.setFix(position.lat, position.lon);
      this.draw();
    });
    this.core.onStanding(() => this.draw());
    theme.onChange(() => this.draw());
    // A core that does not run tells of nothing.
    reworded.add(() => this.draw());
  }

  /** Where no chart takes over. */
  follow(positions: PagePositions, params: () => BoatParams): void {
    // Both are replaced before the draw at the end, so that it already works with this device's
    // GPS and the boat's own settings.
    this.positions = positions;
    this.params = params;
    // A tab that does not watch hears of them nowhere else.
    positions.intake.steps.push({ name: "place", run: () => this.draw() });
    this.draw();
  }

  /** Leaves the readouts to the chart, the anchor and its alarm to the console. The position stays, as a line. */
  yieldToChart(): void {
    // Set before the draw below, because the alarm strip, the notes and the position all turn on
    // it. Nothing sets it back: once the chart has taken over, this screen stays reduced.
    this.hasConsole = true;
    for (const view of [this.foot, this.hud]) {
      view.close();
      view.root.remove();
    }
    // The same element moves to another slot with another class, and place then fills it with bare
    // words instead of the card.
    this.placeView.root.className = "qm-position";
    this.placeView.root.dataset.goes = "secondary";
    this.layout.mount("info", this.placeView.root, "place");
    this.draw();
  }

  /**
   * Draws everything on any change. The templates read the state of the core themselves, so
   * callers need not say what changed.
   */
  private draw(): void {
    this.showStatus();
    for (const view of this.views) view.draw();
  }

  private alarmStrip(): unknown {
    const { alarm } = this;
    // Once the anchor has its console, a drag alarm is left to that. Alarms of other kinds are
    // still shown here.
    if (!alarm || (this.hasConsole && alarm.kind === "drag")) return nothing;
    const buttons = alarm.actions.map((action) => {
      const press = () => this.answer(action);
      // Silence counts at once. What takes its place is not meant by who still presses that.
      return action.op === "silence"
        ? html`<button class="qm-button" data-urgent @click=${press}>${action.label}</button>`
        : html`<button
            class="qm-button"
            ?data-urgent=${action.id !== "disable"}
            ${steadyPress(action.label, press)}
          >${action.label}</button>`;
    });
    return html`<div class="qm-plain-alarm-words" role="alert"><strong>${alarm.title}</strong> <span>${alarm.body}</span></div>${buttons}`;
  }

  /**
   * Silencing is told by op and needs no id. Whatever else an alarm offers goes to the core as a
   * weather action under its id.
   */
  private answer({ id, op }: AlarmAction): void {
    this.core.command(op === "silence" ? { type: "anchor.silence" } : { type: "weather.action", action: id });
  }

  /**
   * Without a state or instruments every value is missing and each cell shows a dash. Speed over
   * ground comes in metres per second and is divided by the length of a knot: 2.57 m/s shows as
   * 5.0 kn.
   */
  private figures(): unknown {
    const { depth, trueWindDirection, apparentWind, motion } = this.core.watchState?.instruments ?? {};
    // Compared with undefined further down, so a depth of 0 is still shown as a figure.
    const metres = depth?.depthBelowTransducerM;
    const from = trueWindDirection?.directionTrueDeg;
    // True wind goes before apparent wind, and the label makes the same choice. The compass point
    // comes from true wind alone, so with apparent wind that place stays empty. With neither, the
    // label is the one for true wind, beside a dash.
    const wind = trueWindDirection ?? apparentWind;
    return html`<div class="qm-hud-cells">
      ${figure(t("ops.history.depth"), metres === undefined ? "—" : fixed(metres, 1), "m", "")}
      ${figure(
        t(trueWindDirection || !apparentWind ? "cards.wind.trueSpeed" : "ops.history.apparentWindSpeed"),
        wind ? fixed(wind.speedKt, 0) : "—",
        "kn",
        from === undefined ? "" : compassPoint(from),
      )}
      ${figure(t("chrome.hud.sog"), motion ? fixed(motion.sogMps / KNOT_MPS, 1) : "—", "kn", "GPS")}
    </div>`;
  }

  /**
   * Sets its lines at each draw and passes null where there is nothing to say, so a line does not
   * outlive its cause.
   */
  private showStatus(): void {
    this.status.show("core", standingWords(this.core.standing), "error");
    // The depth alarms are armed anew by the settings.
    const isLostByReload = !this.core.isKept && this.core.watchState?.armed?.anchor === true;
    this.status.show("storage", isLostByReload ? t("native.core.storageFull") : null, "error");
    const { presentation, lowBattery, weather } = this.core.watchState ?? {};
    // What the alarm above says already is not said twice.
    const unsaid = (line: string | null | undefined) => (line && line !== this.alarm?.body ? line : null);
    this.status.show("watch", unsaid(presentation?.liveness?.statusLine), "error");
    this.status.show("position", unsaid(presentation?.sourceStatus?.line), "error");
    // Without a chart the watch line itself stands there.
    const notes = this.hasConsole ? (presentation?.notes ?? []) : [];
    // A squall's line hears of new words right after the state.
    const squall = this.status.text(WEATHER_LINE);
    // Leaves out notes that another line says already. While a squall line is up, that covers the
    // same words and the weather status. While the storage line is up, it covers both storage
    // notes, one of them matched by its beginning because more may follow.
    const isSaid = (note: string) =>
      (squall !== null && (note === squall || note === weather?.status)) ||
      (isLostByReload && (note === t("core.storageFullLine") || note.startsWith(t("core.storageFailureLine"))));
    // With no note left the join gives an empty string, which is turned into null. The battery
    // line below does the same.
    this.status.show("notes", notes.filter((note) => !isSaid(note)).join(" · ") || null);
    this.status.show("battery", lowBattery?.lines.join(" ") || null);
  }

  private place(): unknown {
    const told = this.core.watchState?.instruments?.position;
    // Beside a chart only the position that the core tells of is shown, and nothing at all when
    // there is none.
    if (this.hasConsole) return told ? placeWords(told) : nothing;
    // With no GPS heard, at is undefined and coarseM null: the card says that it is looking for a
    // position and has no line about coarseness. A number in coarseM adds that line to the
    // position, unless the anchor is down.
    const { at, coarseM = null } = heardGps(this.positions, Date.now()) ?? {};
    // The alarm switch and the radius appear only with the anchor down. The switch shows off only
    // for an explicit false, so a state that says nothing about the alarm counts as on.
    const isAnchored = this.core.watchState?.armed?.anchor ?? false;
    return html`<div class="qm-card">
      <p class="qm-plain-position">${at ? placeWords(at) : t("account.gate.acquiring")}</p>
      ${coarseM === null || isAnchored ? nothing : html`<p>${t("core.gpsCoarse", { distance: fmtLen0(coarseM) })}</p>`}
      ${isWatching(this.core) ? html`<p class="qm-plain-watch" role="status">${this.watchLine}</p>` : nothing}
      ${isAnchored ? [this.switched.row(this.core.watchState?.anchorAlarmOn !== false), this.radius.root] : nothing}
    </div>`;
  }

  private footButtons(): unknown {
    const isAnchored = this.core.watchState?.armed?.anchor ?? false;
    if (!isAnchored) {
      // Only a fix that is not coarse will do. With none heard the left side is undefined, which
      // is not null, so the button is disabled just as it is for a coarse fix.
      const isPlaced = heardGps(this.positions, Date.now())?.coarseM === null;
      // Another tab watches, or no watch runs: nobody would get the anchor.
      const isTaken = standingWords(this.core.standing) === null;
      return html`<button class="qm-button primary" ?disabled=${!isPlaced || !isTaken} @click=${() => this.drop()}>
        ${t("anchorConsole.startAnchor")}
      </button>`;
    }
    // The words change after the first press and ask for the second, which raises the anchor.
    const words = t(this.raising.isAsking ? "anchorConsole.raiseConfirmTip" : "anchorConsole.raise");
    return html`<button
      class="qm-button"
      title=${t("anchorConsole.raiseConfirmTip")}
      ${steadyPress(words, () => this.raise())}
    >${words}</button>`;
  }

  private drop(): void {
    // Asked again at the press, because the fix that enabled the button may have aged or become
    // coarse since the last draw.
    const heard = heardGps(this.positions, Date.now());
    // Ends both cases, no fix and a coarse one, so heard is surely there in what follows.
    if (heard?.coarseM !== null) return;
    const { depth } = this.core.watchState?.instruments ?? {};
    const params = this.params();
    // The draft in the settings is replaced by the keel draft for this sum. A missing sounder, or
    // a result that is not a finite number, ends as null, and the usual circle is then worked out
    // without a depth.
    const depthM = depth && finiteOrNull(sounderWaterDepthM(depth, { ...params, draft: keelDraftM(params) }));
    const radius = usualCircleM(depthM ?? null, params);
    // Position, radius and source go in one command, so the watch starts with the GPS that gave
    // the position.
    this.core.command({ type: "anchor.drop", ...heard.at, radius, source: heard.source });
    this.watch.audio.confirm();
  }

  /** A crew's anchor came with no choice of a GPS, and this device may have none. */
  private switchAlarm(on: boolean): void {
    // With no source named in the state, this device's own is taken to be the one watched.
    const watched = this.core.watchState?.drag?.source ?? SELF_SOURCE;
    // A better source is looked for only when the alarm is turned on. Turning it off leaves the
    // source alone.
    const heard = on ? gpsToWatchBy(this.positions, Date.now(), watched) : null;
    // Sent before the alarm command, so that the alarm comes on with a source that is heard. If
    // the watched one will do, or none is found, only the alarm command goes out.
    if (heard && heard.source !== watched) this.core.command({ type: "anchor.source", source: heard.source });
    this.core.command({ type: "anchor.alarm", on });
  }

  /**
   * The command is handed to ConfirmPress and not sent here, so a single press does not raise the
   * anchor.
   */
  private raise(): void {
    this.raising.press(() => this.core.command({ type: "anchor.raise" }));
  }

  private tools(): unknown {
    // The mode is part of the message key, so each mode of the theme needs a text under
    // chrome.theme. A press steps the theme, and its change listener draws the new name.
    const mode = t(`chrome.theme.${this.theme.mode}`);
    const title = t("chrome.theme.titleMode", { mode });
    return html`<button class="qm-tool" aria-label=${title} title=${title} @click=${() => this.theme.step()}>
      <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" aria-hidden="true">
        <circle cx="12" cy="12" r="8" /><path d="M12 4a8 8 0 010 16z" fill="currentColor" />
      </svg>
      <span>${mode}</span>
    </button>`;
  }
}
