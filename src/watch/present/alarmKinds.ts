// The eight kinds of alarm: how each sounds, looks and is answered.
import { colon, t } from "../../i18n/index.ts";

export type AlarmTone = "siren" | "depth" | "weather" | "chime";

type ColourFamily = "drag" | "depth" | "watch" | "weather";

const KINDS = {
  drag: { tone: "siren", colour: "drag" },
  weather: { tone: "weather", colour: "weather" },
  grounding: { tone: "depth", colour: "depth" },
  sounder: { tone: "depth", colour: "depth" },
  "anchor-stall": { tone: "chime", colour: "watch" },
  "grounding-stall": { tone: "chime", colour: "watch" },
  "sounder-stall": { tone: "chime", colour: "watch" },
  "core-lag": { tone: "chime", colour: "watch" },
} as const satisfies Record<string, { readonly tone: AlarmTone; readonly colour: ColourFamily }>;

export type AlarmKind = keyof typeof KINDS;

export const isAlarmKind = (value: unknown): value is AlarmKind =>
  typeof value === "string" && Object.hasOwn(KINDS, value);

export const toneOf = (kind: AlarmKind): AlarmTone => KINDS[kind].tone;

/** Loudness from 0 to 1. */
export const TONE_LEVEL: Readonly<Record<AlarmTone, number>> = { siren: 1, depth: 1, weather: 0.55, chime: 0.45 };

/** Milliseconds off and on by turns. */
export const VIBRATION: Readonly<Record<AlarmTone, readonly number[]>> = {
  siren: [0, 700, 300],
  depth: [0, 120, 260],
  weather: [0, 140, 180, 140, 900],
  chime: [0, 90, 140, 90, 1600],
};

interface Palette {
  readonly fill: string;
  readonly flash: string;
  readonly ink: string;
}

interface Palettes {
  readonly day: Palette;
  readonly night: Palette;
}

const RED: Palette = { fill: "#c0291f", flash: "#7a1610", ink: "#ffffff" };

export const ALARM_COLOURS: Readonly<Record<ColourFamily, Palettes>> = {
  drag: { day: RED, night: RED },
  depth: { day: RED, night: RED },
  watch: { day: RED, night: RED },
  weather: {
    day: { fill: "#7e22ce", flash: "#581c87", ink: "#ffffff" },
    night: { fill: "#2e1749", flash: "#200f34", ink: "#b9a0de" },
  },
};

/** One button of the alarm's screen and notification. */
export interface AlarmAction {
  readonly id: "silence" | "silence-1h" | "silence-8h" | "disable";
  readonly label: string;
  /** The command that it sends: "anchor.silence", or "weather.action" with the button's id. */
  readonly op: "silence" | "weather";
  /** Its height, the space above it, its text's size, and how much it stands out. */
  readonly button: {
    readonly height: number;
    readonly top: number;
    readonly text: number;
    readonly primary: boolean;
    readonly bold: boolean;
  };
}

const SILENCE = { height: 96, top: 48, text: 26, primary: true, bold: true };
const QUIET_1H = { height: 80, top: 40, text: 24, primary: true, bold: true };
const QUIET_8H = { ...QUIET_1H, top: 16 };
const DISABLE = { height: 64, top: 16, text: 18, primary: false, bold: false };

export function actionsFor(kind: AlarmKind): readonly AlarmAction[] {
  if (kind !== "weather") return [{ id: "silence", label: t("core.silence"), op: "silence", button: SILENCE }];
  return [
    { id: "silence-1h", label: t("core.weatherSilence1h"), op: "weather", button: QUIET_1H },
    { id: "silence-8h", label: t("core.weatherSilence8h"), op: "weather", button: QUIET_8H },
    { id: "disable", label: t("core.weatherDisable"), op: "weather", button: DISABLE },
  ];
}

/** An alarm as every host shows it. */
export interface PresentedAlarm {
  readonly kind: AlarmKind;
  readonly title: string;
  readonly body: string;
  readonly colour: ColourFamily;
  readonly silenceable: boolean;
  readonly actions: readonly AlarmAction[];
  /** The label of the button that opens the chart. */
  readonly open: string;
  /** What stands before the key for silence in the desktop's notification. */
  readonly silenceKey: string;
  readonly palette: Palettes;
}

export function made(kind: AlarmKind, title: string, body: string): PresentedAlarm {
  const { colour } = KINDS[kind];
  const actions = actionsFor(kind);
  const silenceable = actions.some(({ id }) => id === "silence");
  const words = { open: t("core.openChart"), silenceKey: t("core.silence") + colon() };
  return { kind, title, body, colour, silenceable, actions, ...words, palette: ALARM_COLOURS[colour] };
}
