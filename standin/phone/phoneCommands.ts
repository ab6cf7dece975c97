// What can be typed to a phone without a body: each command beside what it does.

const GPS_STATES = ["on", "silent", "lost", "off"] as const;
export type GpsState = (typeof GPS_STATES)[number];

const ALLOWED = ["always", "open", "refused"] as const;
export type Allowed = (typeof ALLOWED)[number];

const WIFI_STATES = ["on", "offline", "off"] as const;

export interface Battery {
  readonly pct: number;
  readonly charging: boolean;
}

/** What happens to a phone from outside. */
export interface HandledPhone {
  switchGps(state: GpsState): void;
  /** The page is open and seen, or not. */
  front(isFront: boolean): void;
  /** A button of its notification. */
  press(button: "silence" | "raise"): void;
  /** The core's next step ends so. */
  failStep(how: "hang" | "throw"): void;
  killEngine(): void;
  /** "restart": the system ended its program alone, and starts it again. */
  reboot(event: "boot" | "update" | "restart"): void;
  allowLocation(allowed: Allowed): void;
  charge(battery: Battery): void;
  sendLogs(on: boolean): void;
  fillStore(isFull: boolean): void;
  switchWifi(state: (typeof WIFI_STATES)[number]): void;
}

interface Command {
  readonly usage: string;
  /** By its first word. Answers whether the others mean anything. */
  readonly words: Readonly<Record<string, (phone: HandledPhone, detail: string, more?: string) => boolean>>;
}

const always = (run: (phone: HandledPhone) => void) => (phone: HandledPhone) => {
  run(phone);
  return true;
};

/** For a detail that is one of some words. */
const oneOf =
  <Word extends string>(words: readonly Word[], run: (phone: HandledPhone, word: Word) => void) =>
  (phone: HandledPhone, detail: string) => {
    const word = words.find((one) => one === detail);
    if (word !== undefined) run(phone, word);
    return word !== undefined;
  };

const COMMANDS: readonly Command[] = [
  {
    usage: "gps off|silent|lost|on  location is switched off, or gives nothing until it is asked anew, or has no sky",
    words: { gps: oneOf(GPS_STATES, (phone, state) => phone.switchGps(state)) },
  },
  {
    usage: "lock, unlock        the screen",
    words: { lock: always((phone) => phone.front(false)), unlock: always((phone) => phone.front(true)) },
  },
  {
    usage: "silence, raise      the buttons of its notification",
    words: { silence: always((phone) => phone.press("silence")), raise: always((phone) => phone.press("raise")) },
  },
  {
    usage: "hang, throw, kill   the next step fails so, or the engine is gone",
    words: {
      hang: always((phone) => phone.failStep("hang")),
      throw: always((phone) => phone.failStep("throw")),
      kill: always((phone) => phone.killEngine()),
    },
  },
  {
    usage: "reboot, update, end and start again from what was stored; end: the system ended the program alone",
    words: {
      reboot: always((phone) => phone.reboot("boot")),
      update: always((phone) => phone.reboot("update")),
      end: always((phone) => phone.reboot("restart")),
    },
  },
  {
    usage:
      "location always|open|refused  when it may use its location: at any time, while the application is open, never",
    words: { location: oneOf(ALLOWED, (phone, allowed) => phone.allowLocation(allowed)) },
  },
  {
    usage: "battery PERCENT [charging]",
    words: {
      battery(phone, detail, more) {
        if (!/^\d+$/.test(detail) || (more !== undefined && more !== "charging")) return false;
        phone.charge({ pct: Number(detail), charging: more === "charging" });
        return true;
      },
    },
  },
  {
    usage: "logs send|keep      its logs go to the upload service, ten minutes after the page was closed; or they stay",
    words: { logs: oneOf(["send", "keep"], (phone, word) => phone.sendLogs(word === "send")) },
  },
  {
    usage: "full, free          its store refuses, and takes writes again",
    words: { full: always((phone) => phone.fillStore(true)), free: always((phone) => phone.fillStore(false)) },
  },
  {
    usage: "wifi on|offline|off with internet, without, or none at all",
    words: { wifi: oneOf(WIFI_STATES, (phone, state) => phone.switchWifi(state)) },
  },
];

export const PHONE_COMMANDS: readonly string[] = COMMANDS.map(({ usage }) => usage);

/** Does what a typed line says. Answers whether it says anything. */
export function typeTo(phone: HandledPhone, line: string): boolean {
  const [word = "", detail = "", more] = line.trim().split(/\s+/);
  const command = COMMANDS.find(({ words }) => Object.hasOwn(words, word));
  return command?.words[word]?.(phone, detail, more) ?? false;
}
