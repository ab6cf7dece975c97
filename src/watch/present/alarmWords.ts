// The words that go with the alarms beside their titles: spoken ones, and those a host keeps for when the core is gone.
import type { ChartedHazard } from "../../data/features/chartedHazards.ts";
import { hazardNoticeLabel } from "../../hazards/hazardLabel.ts";
import { say, t, unfilled } from "../../i18n/index.ts";

/** The alarms' spoken words, by what is wrong. */
export const SPOKEN_KEYS = [
  "drag",
  "shallow",
  "weather",
  "lag",
  "anchorStopped",
  "groundingStopped",
  "bothStopped",
  "noPosition",
  "coarse",
  "apart",
  "held",
  "leapt",
  "newAddress",
  "noDepth",
  "dataLoss",
] as const;

export type SpokenKey = (typeof SPOKEN_KEYS)[number];

export type NoticeTone = "hazard" | "vessel";

/** The words in the voice's language. */
export const spoken = (key: SpokenKey | NoticeTone): string => say(`core.spoken.${key}`);

/**
 * A hazard's word. Where the weather warning begins with the same sound ("Fare.", "Farevarsel."), somebody half asleep
 * would mistake one for the other: there what lies ahead is said first.
 */
export function spokenHazard(hazard: ChartedHazard): string {
  const word = spoken("hazard");
  const isBeginning = spoken("weather").startsWith(word.replace(".", ""));
  return isBeginning ? `${hazardNoticeLabel(hazard, say)}. ${word}` : word;
}

/** The rate and pitch at which hosts speak them. */
export const VOICE = { rate: 1, pitch: 1 } as const;

/** The notification channels of a phone. */
const CHANNELS = ["watch", "alarm", "lost", "rearm", "call", "messages", "battery"] as const;

export const channelWords = () =>
  CHANNELS.map((channel) => ({ name: t(`core.channel.${channel}.name`), desc: t(`core.channel.${channel}.desc`) }));

/** What to do where the program no longer checks these. */
export const notChecking = (watches: readonly ("anchor" | "grounding")[]): string =>
  watches.map((watch) => t(`core.stall.${watch}.notChecking`)).join(" ");

/** What a host shows when the core is gone, in the language of the moment. The host fills in `{app}`. */
export const LOST = {
  get open() {
    return unfilled("core.lost.open");
  },
  get anchor() {
    return { title: t("core.anchorStoppedTitle"), body: unfilled("core.lost.anchorBody") };
  },
  get grounding() {
    return { title: t("core.groundingStoppedTitle"), body: unfilled("core.lost.groundingBody") };
  },
  get undecided() {
    return unfilled("core.lost.undecided");
  },
};
