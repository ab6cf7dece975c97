// Somebody's trips on a small map of the world. A tap opens the one under it, or asks which.
import { html, nothing, svg } from "lit-html";
import { dayRange } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import type { PersonTrip, PersonVoyages } from "../../../src/social/personVoyages.ts";
import { boxToBounds, type MapBox, WORLD_MAP, worldMapPoint } from "../../../src/worldMap.ts";
import { openDialog } from "../../elements/dialogs.ts";
import { icon } from "../../elements/icon.ts";
import { type Follow, followed } from "../../elements/view.ts";
import { timeHere } from "../../model/timeHere.ts";
import { onWorldLand, worldLand } from "../../model/worldLand.ts";

/** Of the drawing: from the north of Spitsbergen to the south of Cape Horn. */
const [LEFT, TOP] = worldMapPoint(-180, 80);
/**
 * Twice as wide as high, the same shape that boxOf gives its boxes, so both fill the same figure.
 */
const WORLD: MapBox = { x: LEFT, y: TOP, w: WORLD_MAP.width, h: WORLD_MAP.width / 2 };
/** A trip in one bay still shows which sea it was. */
const LEAST_W = WORLD_MAP.width / 7;
/**
 * Share of the trips' extent that the box takes: an extent of 100 gets 130, which leaves 15 free
 * on either side.
 */
const MARGIN = 1.3;

/**
 * Only the land is drawn again when its data arrives; the trips need not wait for it.
 */
const followLand: Follow = (changed) => onWorldLand(changed);

export interface TripsMap {
  readonly voyages: PersonVoyages | null;
  /** Whose they are. */
  readonly name: string;
  readonly open: (trip: string) => void;
}

/**
 * Each trip is drawn twice from one path: as a visible line and as a shape for touches that
 * carries its id. The whole map is one button, so press() finds out itself which trip was meant.
 */
export function tripsMap({ voyages, name, open }: TripsMap): unknown {
  const label = t("web.person.map", { name });
  const trips = voyages?.trips ?? [];
  const lines = trips.map((trip) => ({ trip, path: pathOf(trip) }));
  const box = boxOf(trips);
  // None found does nothing, one opens at once, several are asked about. The question needs the
  // voyages, as these hold the names of the boats.
  const choose = (found: readonly PersonTrip[]) => {
    const [only] = found;
    if (only && found.length === 1) open(only.id);
    else if (voyages && only) askWhich(found, voyages, name, open);
  };
  const press = ({ clientX, clientY, detail }: MouseEvent) => {
    // Keys press no spot of it.
    if (detail === 0) return choose(trips);
    // Takes every element under the spot, not just the topmost, so trips that lie over each other
    // are all found. Elements without the attribute give null, which matches no id.
    const under = new Set(
      document.elementsFromPoint(clientX, clientY).map((element) => element.getAttribute("data-trip")),
    );
    // Filtering the list keeps its order, whichever path lies on top.
    choose(trips.filter(({ id }) => under.has(id)));
  };
  return html`<button type="button" class="qm-trips-map" aria-label=${label} ?disabled=${trips.length === 0} @click=${press}>
    <svg viewBox=${[box.x, box.y, box.w, box.h].join(" ")} aria-hidden="true">
      ${followed(followLand, () => landOf(box))}
      ${lines.map(({ path }) => svg`<path class="qm-trip" d=${path}></path>`)}
      ${lines.map(({ trip, path }) => svg`<path class="qm-trip-touch" data-trip=${trip.id} d=${path}></path>`)}
    </svg>
  </button>`;
}

function landOf(box: MapBox): unknown {
  // The share of the world's width in view chooses the level of the land: 1 gives level 0, 0.4
  // gives level 1, and the narrowest box, a seventh of the world, gives level 2.
  const part = box.w / WORLD_MAP.width;
  const land = worldLand(boxToBounds(box, 0.02), part > 0.5 ? 0 : part > 0.25 ? 1 : 2);
  return svg`${land.map(({ fill, coast }) => svg`<path class="qm-land" d=${fill}></path><path class="qm-coast" d=${coast}></path>`)}`;
}

/** Over the date line a new piece begins at the map's other side. */
function pathOf({ sketch }: PersonTrip): string {
  // Each stretch becomes a piece of its own, so no line joins the end of one to the start of the
  // next.
  return sketch
    .map((stretch) => {
      // Starts as null for every stretch, which makes its first point a move.
      let before: number | null = null;
      const steps = stretch.map(([lon, lat]) => {
        // From 179 to -179 degrees is a step of 358, so the pen is lifted; otherwise a line would
        // cross the whole map. From 170 to 160 is 10 and is drawn.
        const isNew = before === null || Math.abs(lon - before) > 180;
        before = lon;
        // The pair turns into text with a comma between, such as "M12.00,34.50".
        return `${isNew ? "M" : "L"}${worldMapPoint(lon, lat).map((value) => value.toFixed(2))}`;
      });
      // A line without length is drawn as a dot.
      return steps.length === 1 ? `${steps[0]}h0.01` : steps.join("");
    })
    .join("");
}

/** Twice as wide as high, with all trips in it. */
function boxOf(trips: readonly PersonTrip[]): MapBox {
  const points = trips.flatMap(({ sketch }) => sketch.flat()).map(([lon, lat]) => worldMapPoint(lon, lat));
  // Without points the least and the greatest value would be infinite. Trips whose sketches are
  // empty end here too.
  if (points.length === 0) return WORLD;
  const span = (axis: 0 | 1) => {
    const values = points.map((point) => point[axis]);
    const [least, most] = [Math.min(...values), Math.max(...values)];
    return { middle: (least + most) / 2, length: most - least };
  };
  const [across, down] = [span(0), span(1)];
  // The widest of three needs wins. The height counts double because the box is half as high as
  // wide: 50 across and 100 down ask for 65 and 260, so the box is 260 by 130. The world's width
  // caps it, and trips on both sides of the date line come near that.
  const w = Math.min(WORLD.w, Math.max(LEAST_W, MARGIN * across.length, 2 * MARGIN * down.length));
  const h = w / 2;
  // Moves the box back inside the world instead of cutting it. With from 0 and room 100, a start
  // of -20 becomes 0 and one of 130 becomes 100. A box as wide as the world has no room and starts
  // at its edge.
  const within = (start: number, from: number, room: number) => Math.max(from, Math.min(from + room, start));
  return {
    ...{ w, h, x: within(across.middle - w / 2, WORLD.x, WORLD.w - w) },
    y: within(down.middle - h / 2, WORLD.y, WORLD.h - h),
  };
}

/**
 * Lists the trips found under one spot, or all of them after a key press, by boat and days. A boat
 * without a name gets a general word.
 */
function askWhich(
  trips: readonly PersonTrip[],
  { names }: PersonVoyages,
  title: string,
  open: (trip: string) => void,
): void {
  // The question is closed first, so that it does not stay over the trip that opens.
  const choose = (id: string) => () => {
    dialog.close();
    open(id);
  };
  const row = ({ id, vessel, startMs, endMs }: PersonTrip) => {
    const when = dayRange(timeHere(startMs), timeHere(endMs), timeHere(Date.now()));
    return html`<li>
      <button type="button" class="qm-row" @click=${choose(id)}>
        <span class="qm-person">${names.get(vessel)?.trim() || t("posts.person.boat")} · ${when}</span>${icon("next")}
      </button>
    </li>`;
  };
  const content = () => (trips.length === 0 ? nothing : html`<ul class="qm-rows">${trips.map(row)}</ul>`);
  const dialog = openDialog({ title, content });
}
