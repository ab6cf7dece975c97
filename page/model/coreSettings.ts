// Tells the watch core every setting that it judges, words and speaks by.

import { lang } from "../../src/i18n/index.ts";
import { type BoatParams, hullLoaM, keelDraftM } from "../../src/settings/boatParams.ts";
import { alarmParams } from "../../src/settings/settingsRecord.ts";
import { lengthUnit } from "../../src/units.ts";
import type { AnchorCommand } from "../../src/watch/anchor/anchorCommands.ts";
import type { PageCommand } from "../../src/watch/pageCommand.ts";
import type { CoreHandle } from "../core/coreHandle.ts";
import type { Speaker } from "../platform/speaker.ts";
import type { PageSettings } from "./pageSettings.ts";

type Settings = Pick<PageSettings, "params" | "prefs" | "onChange">;

export class CoreSettings {
  private readonly core: Pick<CoreHandle, "command" | "onStanding">;
  private readonly settings: Settings;
  private readonly speaker: Pick<Speaker, "voiceTag" | "onVoices">;
  /** The last command of each type, as text. */
  private readonly sent = new Map<string, string>();
  private calloutsOn = false;
  private squallAlarm: BoatParams["squallAlarm"] | null = null;
  private squallByUser = false;

  constructor(core: CoreSettings["core"], settings: Settings, speaker: CoreSettings["speaker"]) {
    this.core = core;
    this.settings = settings;
    this.speaker = speaker;
    speaker.onVoices(() => this.send());
    settings.onChange(() => this.send());
    // A core that was started anew goes on from its own record: it may have missed the last change.
    core.onStanding(({ state }) => {
      if (state !== "running") return;
      this.sent.clear();
      this.send();
    });
    this.send();
  }

  /** Depths under the boat are said aloud. */
  setCallouts(on: boolean): void {
    this.calloutsOn = on;
    this.send();
  }

  private send(): void {
    this.tell(this.anchor());
    this.tell(this.speech());
    this.tell(this.weather());
    this.tell({ type: "instruments.wind", from: this.settings.params.trueWindFrom });
    this.tell({ type: "i18n.lang", lang: lang(), voice: this.speaker.voiceTag(lang()) });
  }

  private anchor(): PageCommand {
    const { params, prefs } = this.settings;
    const { gpsAntennaFromBow, gpsAntennaStarboard, gpsAntennaHeight, ...depths } = alarmParams(params);
    const anchor: AnchorCommand = {
      type: "anchor.settings",
      hullM: hullLoaM(params),
      units: prefs.units,
      volume: prefs.alarmVolume,
      antenna: { gpsAntennaFromBow, gpsAntennaStarboard, gpsAntennaHeight },
    };
    // Without a draft the core would go on with the last one it had.
    return { ...depths, ...anchor, draft: keelDraftM(params) };
  }

  private speech(): PageCommand {
    const { params } = this.settings;
    return {
      type: "speech.configure",
      source: this.calloutsOn ? "depth" : "none",
      lengthUnit: lengthUnit(),
      draftM: keelDraftM(params),
      transducerDepthM: params.transducerDepth,
    };
  }

  private weather(): PageCommand {
    const { params, prefs } = this.settings;
    const { squallAlarm: mode } = params;
    // The user's own choice also undoes that it was switched off at the alarm; a page that only opens does not.
    if (mode !== this.squallAlarm) this.squallByUser = this.squallAlarm !== null;
    this.squallAlarm = mode;
    const user = this.squallByUser && ({ user: true } as const);
    return { type: "weather.settings", mode, distance: prefs.units.distance, ...user };
  }

  private tell(command: PageCommand): void {
    const text = JSON.stringify(command);
    if (this.sent.get(command.type) === text) return;
    this.sent.set(command.type, text);
    this.core.command(command);
  }
}
