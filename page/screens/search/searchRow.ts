// One result of the search, and what a result comes to in words and signs.
import { html, nothing } from "lit-html";
import { bearing, distanceM } from "../../../src/geo.ts";
import type { SearchHere, SearchItem, SearchKind } from "../../../src/search/searchItem.ts";
import { fmtRange } from "../../../src/units.ts";
import { type IconName, icon } from "../../elements/icon.ts";

const KIND_ICONS: Readonly<Partial<Record<SearchKind, IconName>>> = {
  person: "person",
  boat: "boat",
  ais: "boat",
  route: "route",
};
const CLASS_ICONS: ReadonlyMap<string | null, IconName> = new Map([
  ["anchorage", "anchor"],
  ["harbour", "boat"],
  ["marina", "boat"],
]);

export const searchIcon = ({ kind, cls }: SearchItem): IconName => KIND_ICONS[kind] ?? CLASS_ICONS.get(cls) ?? "pin";

/** How close the chart goes to see the whole of it. */
const CLASS_ZOOMS: ReadonlyMap<string | null, number> = new Map([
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

export const searchZoom = ({ cls }: SearchItem): number =>
  CLASS_ZOOMS.get(cls?.toLowerCase().replace(/[^a-z]/g, "") ?? null) ?? CLOSE_ZOOM;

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
}

export const searchRow = (item: SearchItem, { here, number, isPicked }: RowLook, pick: () => void): unknown => html`<li>
  <button
    type="button"
    class="qm-row qm-search-row"
    aria-current=${isPicked ? "true" : nothing}
    @mousedown=${keepFocus}
    @click=${pick}
  >
    <span class="qm-search-number">${number || ""}</span>
    ${icon(searchIcon(item))}
    <span class="qm-search-name"><b>${item.title}</b><span>${resultLine(item, here)}</span></span>
  </button>
</li>`;

/** The keyboard of a phone stays where it is. */
export const keepFocus = (event: Event): void => event.preventDefault();
