// Harbour structures and lanes: what they are called, how wide they usually are, and the words where one leaves no room.
import type { Properties } from "../../data/features/feature.ts";
import { type MessageKey, t } from "../../i18n/index.ts";
import { isPositiveNumber } from "../../numbers.ts";

type Words<Prefix extends string> = MessageKey & `${Prefix}.${string}`;

interface Kind {
  readonly name:
    | Words<"data.structure">
    | `map.enc.${"bridgePier" | "floatingDock" | "gate" | "dam" | "causeway" | "boom"}`;
  readonly widthM: number;
  readonly noRoom: Words<"data.noRoomOf">;
}

const kind = (name: Kind["name"], widthM = 3, noRoom: Kind["noRoom"] = "data.noRoomOf.structure"): Kind => ({
  name,
  widthM,
  noRoom,
});

const OTHER = kind("data.structure.other");

const KINDS: ReadonlyMap<unknown, Kind> = new Map([
  ["pontoon", kind("data.structure.pontoon", 2.5, "data.noRoomOf.pontoon")],
  ["pier", kind("data.structure.pier", 3, "data.noRoomOf.pier")],
  ["breakwater", kind("data.structure.breakwater", 8, "data.noRoomOf.breakwater")],
  ["groyne", kind("data.structure.groyne", 4, "data.noRoomOf.groyne")],
  ["quay", kind("data.structure.quay", 2, "data.noRoomOf.quay")],
  ["dolphin", kind("data.structure.dolphin", 2, "data.noRoomOf.dolphin")],
  ["pile", kind("data.structure.pile", 0.6, "data.noRoomOf.pile")],
  ["seawall", kind("data.structure.seawall", 2, "data.noRoomOf.seawall")],
  ["ramp", kind("data.structure.ramp", 4, "data.noRoomOf.ramp")],
  ["fender", kind("data.structure.fender", 1, "data.noRoomOf.fender")],
  ["bridge_pier", kind("map.enc.bridgePier")],
  ["floating_dock", kind("map.enc.floatingDock")],
  ["gate", kind("map.enc.gate")],
  ["dam", kind("map.enc.dam")],
  ["causeway", kind("map.enc.causeway")],
  ["boom", kind("map.enc.boom")],
]);

const kindOf = (cat: unknown): Kind => KINDS.get(cat) ?? OTHER;

export const structureName = (cat: unknown): string => t(kindOf(cat).name);

/** Wider ones are areas. Anybody can edit open data: one with many noughts would take all the room on the chart. */
const WIDEST_M = 500;

/** The one given, or the usual one of its kind. */
export const structureWidthM = ({ width, cat }: Properties): number =>
  isPositiveNumber(width) && width <= WIDEST_M ? width : kindOf(cat).widthM;

/** `cls`: "structure", "fairway" or "tss_lane". */
export function noRoomWords({ cls, cat }: { readonly cls: string; readonly cat?: string }): string {
  if (cls === "fairway") return t("data.noRoomOf.fairway");
  if (cls === "tss_lane") return t("data.noRoomOf.tssLane");
  return t(kindOf(cat).noRoom);
}
