// Which alarms sound, how loud, and how each of them sounds.
import { html, nothing, type TemplateResult } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { GROUND_ALARM_MODES } from "../../../src/settings/boatParams.ts";
import {
  ALARM_SOUNDS,
  type OfferedSound,
  sirenLevelOf,
  type TestSound,
  WEATHER_ENABLED,
} from "../../../src/sound/alarmSounds.ts";
import { ALARM_TEST_MS } from "../../../src/watch/alarms/alarmTest.ts";
import type { Release } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import type { PageWatch } from "../../core/openWatch.ts";
import type { PageSettings } from "../../model/pageSettings.ts";
import { paramRows } from "./boatPages.ts";
import { checkRow, choiceRow, type SettingSliders, settingGroup } from "./settingRows.ts";

/** Long enough to hear both of the siren's pitches. */
const SAMPLE_MS = 1520;

/**
 * Builds the alarm settings from the current settings on each call of `template`, so nothing drawn
 * is kept here. Its own state is two fields: the running sound test and whether the last siren
 * sample failed to play. Methods that alter either of them call `changed` afterwards, because the
 * class does not draw itself.
 */
export class AlarmPage {
  private readonly settings: PageSettings;
  private readonly watch: Pick<PageWatch, "core" | "sound">;
  private readonly sliders: SettingSliders;
  private readonly changed: () => void;
  /**
   * Null while no test runs. The timer is kept beside the sound so that `start` and `stop` can
   * cancel it before it clears a state it no longer belongs to.
   */
  private testing: { readonly sound: TestSound; readonly end: ReturnType<typeof setTimeout> } | null = null;
  private isUnheard = false;

  constructor(
    settings: PageSettings,
    watch: Pick<PageWatch, "core" | "sound">,
    sliders: SettingSliders,
    changed: () => void,
  ) {
    this.settings = settings;
    this.watch = watch;
    this.sliders = sliders;
    this.changed = changed;
  }

  readonly template = (): TemplateResult => html`
    ${settingGroup(t("settings.anchorAlarm"), this.volume())}
    ${settingGroup(t("settings.group.grounding"), this.grounding())}
    ${settingGroup(t("settings.otherAlarms"), this.warnings())}
    ${settingGroup(t("settings.testSounds"), html`<ul class="qm-rows">${ALARM_SOUNDS.map((sound) => this.test(sound))}</ul>`)}
  `;

  private volume(): unknown {
    const { settings, sliders } = this;
    // The range starts at `sirenLevelOf(0)` instead of a plain 0, so the lowest position of the
    // slider is the level that function gives for zero.
    const row = sliders.row({
      ...{ key: "alarmVolume", label: t("settings.alarmVolume"), help: t("settings.alarmVolumeHelp") },
      range: { min: sirenLevelOf(0), max: 1, step: 0.05 },
      value: settings.prefs.alarmVolume,
      // Levels are fractions up to 1 and are told as whole percents: 0.85 reads "85 %".
      words: (level) => `${Math.round(level * 100)} %`,
      set: (alarmVolume) => {
        // The volume is stored before the sample plays, so the setting holds even if the sound
        // fails. The sample gets the level as an argument and is not awaited.
        settings.setPrefs({ alarmVolume });
        void this.hear(alarmVolume);
      },
    });
    // The status paragraph stays in the page with or without text, so the message appears inside
    // an existing live region.
    return [
      row,
      html`<p class="qm-status" role="status" data-error>${this.isUnheard ? t("settings.notHeard") : nothing}</p>`,
    ];
  }

  /**
   * Plays the siren at `level` and turns the answer round: a false result sets `isUnheard`, which
   * `volume` shows as an error. The next sample that plays clears it again.
   */
  private async hear(level: number): Promise<void> {
    this.isUnheard = !(await this.watch.sound.playSirenSample(level, SAMPLE_MS));
    this.changed();
  }

  private grounding(): unknown {
    const { settings, sliders } = this;
    const choices = GROUND_ALARM_MODES.map((value) => ({ value, words: t(`settings.groundAlarm.${value}`) }));
    const choose = (groundAlarmMode: (typeof GROUND_ALARM_MODES)[number]) => settings.setParams({ groundAlarmMode });
    return [
      choiceRow(t("settings.groundAlarmMode"), choices, settings.params.groundAlarmMode, choose),
      paramRows("Grounding alarm", settings, sliders),
    ];
  }

  private warnings(): unknown {
    const { settings } = this;
    const { squallAlarm, hazardNotices } = settings.params;
    // The squall alarm is stored as "on" or "off", while the hazard notices are a plain boolean,
    // hence the translation in both directions here.
    const squalls = checkRow(t("settings.squallAlarm"), squallAlarm === "on", (on) =>
      settings.setParams({ squallAlarm: on ? "on" : "off" }),
    );
    const hazards = checkRow(t("settings.hazardNotices"), hazardNotices, (on) =>
      settings.setParams({ hazardNotices: on }),
    );
    // Without weather in this build, the squall row and its blindness message both drop out and
    // the hazard row stands alone.
    return [WEATHER_ENABLED ? [squalls, this.squallBlind()] : nothing, hazards];
  }

  /** The warning watches and sees nothing. */
  private squallBlind(): unknown {
    // Before the core has a state, or when it has no weather part, both names come out undefined
    // and no message is drawn.
    const { running, blind } = this.watch.core.watchState?.weather ?? {};
    if (!running || !blind) return nothing;
    // "position" and "here" have words of their own; whatever else blinds the warning is told with
    // the words for "data".
    const why = blind === "position" || blind === "here" ? blind : "data";
    return html`<p class="qm-status" role="status" data-error>${t(`settings.squallBlind.${why}`)}</p>`;
  }

  private test({ sound, name, use }: OfferedSound): unknown {
    // At most one row reads as pressed, since `testing` holds a single sound. The same flag
    // decides whether a click stops the test or starts this one.
    const isOn = this.testing?.sound === sound;
    return html`<li class="qm-row qm-sound-row">
      <span><strong>${name}</strong><span>${use}</span></span>
      <button
        type="button"
        class="qm-button"
        aria-label=${t("settings.testOf", { name })}
        aria-pressed=${isOn}
        @click=${() => (isOn ? this.stop() : this.start(sound))}
      >${t(isOn ? "settings.stop" : "settings.test")}</button>
    </li>`;
  }

  private start(sound: TestSound): void {
    // Starting a second sound while one is tested replaces it. Without cancelling the old timer,
    // it would fire during the new test and reset the button too early.
    clearTimeout(this.testing?.end);
    this.watch.core.command({ type: "alarm.test", sound, level: this.settings.prefs.alarmVolume });
    // Runs when the test's time is up. It resets the button but sends no command; the "stop"
    // command belongs to `stop`, which ends a test early.
    const ended = () => {
      this.testing = null;
      this.changed();
    };
    this.testing = { sound, end: setTimeout(ended, ALARM_TEST_MS[sound]) };
    this.changed();
  }

  /** Also when the page is left. */
  stop(): void {
    // Without a running test this returns before any command or redraw, so it may be called freely
    // on leaving.
    if (!this.testing) return;
    clearTimeout(this.testing.end);
    this.testing = null;
    this.watch.core.command({ type: "alarm.test", sound: "stop" });
    this.changed();
  }
}

/**
 * "off" has a whole message of its own, while other modes are put into a shared one: "chart" gives
 * "Grounding alarm: Chart".
 */
export const alarmSummary = ({ params }: PageSettings): string =>
  params.groundAlarmMode === "off"
    ? t("grounding.stripOff")
    : t("grounding.stripState", { state: t(`settings.groundAlarm.${params.groundAlarmMode}`) });

/** Hears when the squall warning sees something again, or nothing any more. */
export function followSquallSight(core: Pick<CoreHandle, "onWatchState">, hear: () => void): Release {
  // Starts as undefined, so a first state without a `blind` value is not reported. Null and
  // undefined count as different here, and a change of reason is reported as well as a change
  // between seeing and not seeing.
  let before: string | null | undefined;
  return core.onWatchState(({ weather }) => {
    if (weather?.blind === before) return;
    before = weather?.blind;
    hear();
  });
}
