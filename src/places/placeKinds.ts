// The kinds of places that sailors tell each other of, in the order in which they are offered.
import type { MessageKey } from "../i18n/index.ts";

export const PLACE_KINDS = [
  "harbour",
  "anchorage",
  "mooring",
  "ashore",
  "restaurant",
  "shop",
  "services",
  "caution",
] as const;

export type PlaceKind = (typeof PLACE_KINDS)[number];

export const placeKindOf = (value: unknown): PlaceKind | null => PLACE_KINDS.find((kind) => kind === value) ?? null;

export const kindLabel = (kind: PlaceKind): Extract<MessageKey, `places.kind.${string}`> => `places.kind.${kind}`;
