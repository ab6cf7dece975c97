// Several things that lie under one tap, spread into buttons.
import type { TapHit } from "../map/tapOrder.ts";
import type { IconPart } from "./symbolIcon.ts";

/** Something that the callout offers, with its symbol. */
export interface CalloutItem extends TapHit {
  readonly icon: readonly IconPart[];
}
