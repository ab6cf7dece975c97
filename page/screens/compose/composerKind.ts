// What can be written for the chart or the profile: the contract of one kind, and what all kinds share while it is written.
import type { LatLon } from "../../../src/geo.ts";
import type { JsonRecord } from "../../../src/json.ts";
import type { PickedPhoto } from "./photoPicker.ts";

export const COMPOSER_KINDS = ["post", "log", "place"] as const;
export type ComposerWhat = (typeof COMPOSER_KINDS)[number];

/** Where the composer was opened from. */
export type ComposerDoor = "tap" | "mark" | "social" | "menu" | "profile";

/** All kinds read and write this one: it stays the same object through every switch. */
export interface ComposerDraft {
  title: string;
  words: string;
  /** Null when it has no spot. */
  at: LatLon | null;
  readonly door: ComposerDoor;
  /** Changed in place, so that they stay when the kind is switched. */
  readonly photos: PickedPhoto[];
  /** What is being changed; null for something new. */
  readonly edit: unknown;
  /** Starting choices of a kind, such as the place's `kind`. */
  readonly preset: JsonRecord;
}

/** A kind's form while it is mounted. */
export interface ComposerForm {
  readonly root: HTMLElement;
  /** The user moved the pin: `at` of the draft is new. */
  pinMoved(): void;
  /** Lets go of what it holds. */
  close(): void;
}

export interface ComposerKind {
  readonly what: ComposerWhat;
  /** Whether it can be written now. */
  isAvailable(): boolean;
  /** `changed`: something that the composer shows may be different. `send`: as if the sheet's own button were pressed. */
  mount(draft: ComposerDraft, changed: () => void, send: () => void): ComposerForm;
  title(): string;
  /** Empty for none. */
  lead(): string;
  sendLabel(): string;
  ready(): boolean;
  /** Where its pin starts when none was given; null: nowhere. */
  pinStart(door: ComposerDoor): LatLon | null;
  /** Answers what happens once the sheet has closed. Fails with the words to show; without any, nothing is said. */
  send(draft: ComposerDraft): Promise<() => void>;
}

export interface ComposerOptions {
  readonly what?: ComposerWhat;
  /** That kind alone, without a choice. */
  readonly only?: boolean;
  readonly door?: ComposerDoor;
  readonly title?: string;
  readonly words?: string;
  readonly photos?: PickedPhoto[];
  readonly edit?: { readonly subject: unknown; readonly id: string };
  readonly preset?: JsonRecord;
  readonly at?: LatLon;
}
