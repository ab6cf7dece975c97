// What the page and the phone that it runs on say to each other about the watch.
import type { CoreToPage, PageToCore } from "../coreHost/hostMessages.ts";
import type { ArmRefusal } from "../watch/host/loss/armPlan.ts";

/** The watches that the phone is to hold by itself, and its notification's words until the core has its own. */
export interface PhoneWatch {
  readonly title: string;
  readonly body: string;
  readonly anchor: boolean;
  readonly grounding: boolean;
  readonly sounder: boolean;
  /** The judged GPS in the user's words, and its key; null for the phone's own. */
  readonly source: string | null;
  readonly sourceKey: string | null;
}

/** What the page asks, by method. */
export interface PhoneCalls {
  /** Answered by events of the name `CORE_EVENT`. A ping is answered only while the core's engine runs. */
  readonly "core.send": PageToCore;
  /**
   * Fails with an `ArmRefusal` as its error's code. A page may end before it asks: the phone holds by itself, too, what
   * the core's section `armed` names.
   */
  readonly "watch.arm": PhoneWatch;
  readonly "watch.disarm": Readonly<Record<string, never>>;
}

/** The event that brings what the core says: a `CoreToPage`, whose outputs may hold only what changed of the state. */
export const CORE_EVENT = "core";
export type CoreEvent = CoreToPage;

/** The event that brings what the core and its GPS watch raise for their host, such as "native-gps-gap-end". */
export const PHONE_EVENT = "event";

/** The event that brings each position of the phone's own GPS, with the fields of the core's "fix" input. */
export const LOCATION_EVENT = "location";

/** What `track.rows` answers: lines of positions and of instrument rows that a mark of an earlier answer does not cover. */
export interface TrackRows {
  readonly lines: readonly string[];
  readonly mark: string;
  readonly more: boolean;
}

export type PhoneRefusal = ArmRefusal;
