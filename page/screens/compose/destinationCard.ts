// The one card for forms about a spot on the chart, with its pin.
import type { LatLon } from "../../../src/geo.ts";

export interface FormOptions {
  /** Where the pin stands. */
  readonly at?: LatLon | null;
  /** A tap on the chart moved the pin. */
  readonly moved?: (at: LatLon) => void;
  /** Typed words that come back when a form of the same key opens after this one was dismissed. */
  readonly words?: {
    readonly key: string;
    readonly fields: readonly (HTMLInputElement | HTMLTextAreaElement)[];
  };
}

export interface OpenForm<Value> extends FormOptions {
  /** The form, in the order from top to bottom. */
  readonly parts: readonly (Node | null)[];
  /** Called once, however the form ends. */
  readonly done: (value: Value) => void;
  /** What it ends with when the card is dismissed, or by Back. */
  readonly dismissed: Value;
}

export interface DestinationCard {
  readonly isOpen: boolean;
  /** Answers how the form ends itself. */
  openForm<Value>(form: OpenForm<Value>): (value: Value) => void;
  /** Ends what is open from outside, and keeps its typed words. */
  dismiss(): void;
  /** Shows or hides the form's pin. */
  showPin(shown: boolean): void;
}
