// One result of the search, and what a result comes to in words and signs.
import { html, nothing } from "lit-html";
import { bearing, distanceM } from "../../../src/geo.ts";
import { markIconOf } from "../../../src/route/mark.ts";
import type { SearchHere, SearchItem, SearchKind } from "../../../src/search/searchItem.ts";
import { fmtRange } from "../../../src/units.ts";
import { type IconName, icon } from "../../elements/icon.ts";
import { markIcon } from "../../elements/markIcon.ts";
import { face } from "../../elements/photos/face.ts";

const KIND_ICONS: Readonly<Partial<Record<SearchKind, IconName>>> = {
  boat: "boat",
  ais: "boat",
  route: "route",
  track: "track",
  position: "compass",
};
const CLASS_ICONS: ReadonlyMap<string | null, IconName> = new Map([
  ["anchorage", "anchor"],
  ["harbour", "boat"],
  ["marina", "boat"],
]);

function searchSign({ kind, cls, title }: SearchItem): unknown {
  if (kind === "person") return face(null, title);
  if (kind === "mark") return markIcon(markIconOf(cls), "");
  return icon(KIND_ICONS[kind] ?? CLASS_ICONS.get(cls) ?? "pin");
}

/** Charted names that nobody steers for: land, dangers, and whole seas. */
const NO_DESTINATIONS: ReadonlySet<string> = new Set(
  "ocean sea gulf strait islandgroup island peninsula cape reef shoal".split(" "),
);

export const isDestination = ({ kind, cls }: SearchItem): boolean =>
  kind !== "name" || !NO_DESTINATIONS.has(plainClass(cls));

/** How close the chart goes to see the whole of it. */
const CLASS_ZOOMS: ReadonlyMap<string, number> = new Map([
  ["ocean", 4],
  ["sea", 6],
  ["gulf", 8],
  ["islandgroup", 10],
  ["island", 11],
  ["peninsula", 11],
  ["strait", 11],
  ["city", 12],
  ["sound", 12],
  ["fjord", 12],
]);
const CLOSE_ZOOM = 14;

/** The chart writes the same class in more than one way. */
const plainClass = (cls: string | null): string => cls?.toLowerCase().replace(/[^a-z]/g, "") ?? "";

export const searchZoom = ({ cls }: SearchItem): number => CLASS_ZOOMS.get(plainClass(cls)) ?? CLOSE_ZOOM;

/** What it is, and where from the boat. Nobody measures from the middle of the chart. */
export function resultLine({ line, at }: SearchItem, here: SearchHere): string {
  if (!at || here.kind === "chart") return line.join(" · ");
  const course = Math.round(bearing(here.lat, here.lon, at.lat, at.lon)) % 360;
  return [...line, `${fmtRange(distanceM(here, at))} ${String(course).padStart(3, "0")}°`].join(" · ");
}

export interface RowLook {
  readonly here: SearchHere;
  /** Of its pin on the chart; 0 without one. */
  readonly number: number;
  readonly isPicked: boolean;
  /** What can be done with it, under the row. */
  readonly actions?: unknown;
}

export const searchRow = (
  item: SearchItem,
  { here, number, isPicked, actions = nothing }: RowLook,
  pick: () => void,
): unknown => html`<li>
  <button
    type="button"
    class="qm-row qm-search-row"
    aria-current=${isPicked ? "true" : nothing}
    @mousedown=${keepFocus}
    @click=${pick}
  >
    <span class="qm-search-number">${number || ""}</span>
    ${searchSign(item)}
    <span class="qm-search-name"><b>${item.title}</b><span>${resultLine(item, here)}</span></span>
  </button>
  ${actions}
</li>`;

/** The keyboard of a phone stays where it is. */
export const keepFocus = (event: Event): void => event.preventDefault();
