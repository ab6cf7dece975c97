// The messages between a watch core's host, the desktop's main process and the page.
import type { ThemeRecord } from "../settings/themeRecord.ts";
import type { CoreInput } from "../watch/input.ts";
import type { PresentedAlarm } from "../watch/present/alarmKinds.ts";
import type { AlarmSound } from "../watch/present/alarmSound.ts";
import type { CoreOutput, CoreSnapshot } from "../watch/watchState.ts";

export type SoundHindrance = "unheard" | "muted" | "quiet";
/**
 * What on a computer may keep a sleeping crew from being woken: nobody hears an alarm, or the watch ends because it
 * sleeps, also with its lid closed alone, or restarts.
 */
export type Hindrance = SoundHindrance | "sleeps" | "lid" | "restarts";

/** What a dead-core guard lives on. `deadman` is there only when it changed. */
export type GuardFrame = Pick<CoreOutput, "deadman" | "alarm" | "sound" | "watchLine">;

/** To the core's host. */
export type PageToCore =
  | { readonly type: "input"; readonly input: CoreInput }
  | { readonly type: "ping"; readonly id: number }
  // `left`: only for a core in the page's own worker.
  | { readonly type: "init"; readonly left?: LeftWatch };

/** From the core's host. An output's state is the full merged one. */
export type CoreToPage =
  | { readonly type: "out"; readonly out: CoreOutput }
  | { readonly type: "pong"; readonly id: number }
  // Only a core in the page's own worker sends these three.
  | { readonly type: "failed"; readonly error: string }
  | { readonly type: "left"; readonly left: LeftWatch }
  // The device slept while a watch was set: the next worker goes on from the store, and tells the gap.
  | { readonly type: "slept" }
  | { readonly type: "guard"; readonly frame: GuardFrame };

/** On the page's port to the background service, from the page. */
export type PageToService =
  | { readonly k: "rpc"; readonly id: number; readonly method: string; readonly args: unknown }
  | { readonly k: "core"; readonly msg: PageToCore };

/** On the same port, to the page. */
export type ServiceToPage =
  | { readonly k: "rpc"; readonly id: number; readonly ok: true; readonly value: unknown }
  | { readonly k: "rpc"; readonly id: number; readonly ok: false; readonly error: string; readonly code?: string }
  | { readonly k: "core"; readonly msg: CoreToPage }
  | { readonly k: "event"; readonly name: string; readonly data: Readonly<Record<string, unknown>> };

/** Which watches are set, or were lost and nobody has answered. */
export interface SetWatches {
  readonly watching: boolean;
  /** The anchor watch is one of them. */
  readonly anchor: boolean;
}

/** What a core that ends leaves to the next one. */
export interface LeftWatch extends SetWatches {
  /** Its newest restart record, while the store has not taken it. */
  readonly snapshot?: CoreSnapshot;
}

/** The application as it was started, for a service that has to start it again. */
export interface StartedApplication {
  readonly command: readonly [program: string, ...args: string[]];
  readonly dataDir: string;
}

/** From the main process to the background service. A "page" message carries one message port beside it. */
export type MainToService =
  | {
      readonly type: "boot";
      readonly dir: string;
      /**
       * The addresses on which the crew is met, for trying out several devices on one computer; it then counts as online.
       * Absent: all that the computer has.
       */
      readonly lan?: readonly string[];
      readonly left?: LeftWatch;
      readonly application?: StartedApplication;
    }
  /** In such a trial, the network changes: these are the addresses from now on. */
  | { readonly type: "lan"; readonly lan: readonly string[] }
  // Now and then: the main process does not hang.
  | { readonly type: "alive" }
  | { readonly type: "page" }
  | { readonly type: "ui"; readonly state: "attached" | "gone" }
  | { readonly type: "silence" }
  | { readonly type: "sound-fault"; readonly on: boolean }
  | { readonly type: "hindrances"; readonly found: readonly Hindrance[] }
  | { readonly type: "message-open"; readonly thread: string }
  | { readonly type: "quit" };

/** A sound with the monotonic time of the output that gave it. */
export type TimedSound = AlarmSound & { readonly outM: number };

export interface WatchStatus {
  readonly armed: boolean;
  readonly alarm: PresentedAlarm | null;
  readonly sound: TimedSound | null;
}

export interface MessageNote {
  readonly key: string;
  readonly title: string;
  readonly body: string;
  readonly thread: string;
  readonly quiet?: true;
}

/** From the background service to the main process. */
export type ServiceToMain =
  | { readonly type: "ready" }
  | { readonly type: "failed"; readonly error: string }
  | { readonly type: "guard"; readonly frame: GuardFrame }
  | ({ readonly type: "status" } & WatchStatus)
  | { readonly type: "left"; readonly left: LeftWatch }
  | ({ readonly type: "notify" } & (MessageNote | { readonly key: string; readonly clear: true }))
  | { readonly type: "notice"; readonly tone: "hazard" | "vessel"; readonly words?: string }
  | { readonly type: "listen"; readonly why: string }
  | { readonly type: "sample"; readonly level: number; readonly ms: number }
  | { readonly type: "theme"; readonly theme: ThemeRecord };
