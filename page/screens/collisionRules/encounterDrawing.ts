// Two boats whose ways cross, drawn as one sees them from above.
import { html, nothing, svg } from "lit-html";
import type { Craft, CraftKind, Encounter, Giver } from "../../../src/collisionRules/encounters.ts";
import { t } from "../../../src/i18n/index.ts";

/** The boats are drawn much larger than the water about them. */
const REACH = 72;
/** Room about a boat for her length, her name and her nets. */
const ABOUT = 34;
/** How far past the crossing their ways are drawn. */
const PAST = 30;
const WIND_WIDTH = 44;
/** Of an arrow. */
const TIP = 8;
/** Against the size at which they are drawn below. */
const SCALE = 1.45;

const rad = (deg: number): number => (deg * Math.PI) / 180;
type Point = readonly [x: number, y: number];
const along = (deg: number, px: number): Point => [px * Math.sin(rad(deg)), -px * Math.cos(rad(deg))];
const plus = ([x, y]: Point, [right, down]: Point): Point => [x + right, y + down];
const point = ([x, y]: Point): string => `${x.toFixed(1)} ${y.toFixed(1)}`;

const HULL = "M0-15C5-9 6.5-2 6.5 4L5 13H-5L-6.5 4C-6.5-2-5-9 0-15z";
const SHIP = "M0-24C6-17 8-11 8-4V20H-8V-4C-8-11-6-17 0-24z";

/** What tells her kind, on her deck or about her; her bow is up. */
function signs({ kind, course }: Craft, windFrom: number | undefined): unknown {
  if (kind === "sail") {
    // The sail lies away from the wind, the further the more it comes from astern.
    const wind = (((((windFrom ?? 0) - course + 180) % 360) + 360) % 360) - 180;
    const boom = (wind < 0 ? 1 : -1) * Math.min(85, Math.max(12, Math.abs(wind) / 2));
    const sail = `M0-5Q${boom > 0 ? 5 : -5} 6 0 19`;
    return svg`<g transform="rotate(${boom * -1} 0 -5)"><path class="qm-rules-sail" d=${sail} /><path class="qm-rules-cloth" d=${sail} /></g>`;
  }
  if (kind === "fishing") return svg`<path class="qm-rules-net" d="M-5 14L-11 36H11L5 14M-8 25H8M0 14V36" />`;
  if (kind === "anchored") return svg`<path class="qm-rules-chain" d="M0-15V-40M-5-38Q0-30 5-38" />`;
  if (kind === "restricted")
    return svg`<circle r="3.2" cy="-9" /><path d="M0-4.500L4 0L0 4.500L-4 0z" /><circle r="3.2" cy="9" />`;
  if (kind === "notCommand") return svg`<circle r="3.4" cy="-5" /><circle r="3.4" cy="5" />`;
  if (kind === "draught") return svg`<path d="M-3-7H3V7H-3z" />`;
  return svg`<path class="qm-rules-cabin" d="M-3.500-4H3.500V6H-3.500z" />`;
}

const isShip = ({ kind }: Craft, inChannel: boolean): boolean =>
  inChannel || kind === "draught" || kind === "restricted" || kind === "notCommand";

const placeOf = ({ course, away }: Craft): Point => along(course + 180, away * REACH);

/** What lies before her bow or behind her stern. */
const GEAR: { readonly [Kind in CraftKind]?: number } = { anchored: 62, fishing: -54 };
const gearOf = (craft: Craft): Point => plus(placeOf(craft), along(craft.course, GEAR[craft.kind] ?? 0));

/** The way that she takes: from, by and to. */
function turnedWay({ a, b, turn, isAstern }: Encounter, id: "a" | "b"): readonly [Point, Point, Point] {
  const [craft, other] = id === "a" ? [a, b] : [b, a];
  const from = placeOf(craft);
  if (isAstern) {
    const behind = plus(placeOf(other), along(other.course + 180, 52));
    return [from, plus(from, along(craft.course, 14)), plus(behind, along(craft.course + 180, 8))];
  }
  const by = plus(from, along(craft.course, 32));
  return [from, by, plus(by, along(craft.course + turn, 40))];
}

/** On which side of her, 1 for starboard, her name is clear of her sail, and of the way that is taken. */
function nameSide({ a, b, gives, turn, windFrom = 0 }: Encounter, id: "a" | "b"): 1 | -1 {
  const [craft, other] = id === "a" ? [a, b] : [b, a];
  const across = (deg: number) => Math.sin(rad(deg - craft.course));
  const isSheeted = Math.cos(rad(windFrom - craft.course)) > 0.6;
  if (craft.kind === "sail" && !isSheeted) return across(windFrom) < 0 ? -1 : 1;
  if (gives === id || gives === "both") return turn > 0 ? -1 : 1;
  const [x, y] = plus(placeOf(other), along(craft.course, -craft.away * REACH));
  const [right, down] = along(craft.course + 90, 1);
  const isInLine = Math.abs(x * right + y * down) < 1;
  return (isInLine ? turn : x * right + y * down) > 0 ? -1 : 1;
}

/** All that is drawn, from its least corner to its largest. */
function extent(encounter: Encounter): readonly [Point, Point] {
  const { a, b, gives } = encounter;
  const boats = [a, b].map(placeOf).flatMap(([x, y]): Point[] => [
    [x - ABOUT, y - ABOUT],
    [x + ABOUT, y + ABOUT],
  ]);
  const ways = [a, b].flatMap(({ course, away }) => (away > 0 ? [along(course, PAST)] : []));
  const turns = (gives === "both" ? (["a", "b"] as const) : [gives]).flatMap((id) => {
    const [x, y] = turnedWay(encounter, id)[2];
    return [-TIP, TIP].map((by): Point => [x + by, y + by]);
  });
  const all = [...boats, ...ways, ...turns, gearOf(a), gearOf(b)];
  const [xs, ys] = [all.map(([x]) => x), all.map(([, y]) => y)];
  return [
    [Math.min(...xs), Math.min(...ys)],
    [Math.max(...xs), Math.max(...ys)],
  ];
}

export interface DrawingPress {
  /** Null until somebody has answered. */
  readonly shown: Giver | null;
  readonly press: (boat: "a" | "b") => void;
}

/** `words`: the same for whoever can't see it. */
export function encounterDrawing(encounter: Encounter, words: string, { shown, press }: DrawingPress): unknown {
  const { a, b, windFrom, isInChannel = false, gives } = encounter;
  // Nobody sails on over one that lies at anchor.
  const past = a.away === 0 || b.away === 0 ? -ABOUT : PAST;
  const boat = (id: "a" | "b", craft: Craft) => {
    const [x, y] = placeOf(craft);
    const isGiving = shown !== null && (gives === id || gives === "both");
    const isLarge = isShip(craft, isInChannel && id === "b");
    const [nameX, nameY] = along(craft.course + 90, nameSide(encounter, id) * (isLarge ? 25 : 22));
    const [from, by, to] = turnedWay(encounter, id);
    const moves = craft.kind !== "anchored" && craft.away > 0;
    return svg`<g class="qm-rules-boat" data-boat=${id} ?data-gives=${isGiving} @click=${() => press(id)}>
      ${moves ? svg`<path class="qm-rules-way" d="M${point([x, y])}L${point(along(craft.course, past))}" />` : nothing}
      ${isGiving && moves ? svg`<path class="qm-rules-turn" marker-end="url(#qm-rules-tip)" d=${`M${point(from)}Q${point(by)} ${point(to)}`} />` : nothing}
      <circle class="qm-rules-touch" cx=${x} cy=${y} r="34" />
      <g transform="translate(${point([x, y])}) rotate(${craft.course}) scale(${SCALE})">
        <path class="qm-rules-hull" d=${isLarge ? SHIP : HULL} />${signs(craft, windFrom)}
      </g>
      <text x=${x + nameX} y=${y + nameY} dy="0.35em">${id.toUpperCase()}</text>
    </g>`;
  };
  const [[left, top], [right, bottom]] = extent(encounter);
  const wind = windFrom === undefined ? nothing : windArrow(windFrom, right + WIND_WIDTH / 2, top + 20);
  const width = right - left + (windFrom === undefined ? 0 : WIND_WIDTH);
  return html`<svg class="qm-rules-drawing" viewBox="${left} ${top} ${width} ${bottom - top}" role="img" aria-label=${words}>
    <defs>
      <marker id="qm-rules-tip" viewBox="0 0 8 8" refX="4" refY="4" markerWidth="5" markerHeight="5" orient="auto">
        <path d="M0 0L8 4L0 8z" />
      </marker>
    </defs>
    ${isInChannel ? channel(b.course) : nothing} ${wind} ${boat("a", a)} ${boat("b", b)}
  </svg>`;
}

/** Its edges with their buoys. */
function channel(course: number): unknown {
  const buoys = [-75, 0, 75].flatMap((x) => [-34, 34].map((y) => svg`<circle cx=${x} cy=${y} r="3.5" />`));
  return svg`<g class="qm-rules-channel" transform="rotate(${course - 90})"><path d="M-140-34H140V34H-140z" />${buoys}</g>`;
}

/** It stands beside the boats and points where the wind blows. */
function windArrow(windFrom: number, x: number, y: number): unknown {
  return svg`<g class="qm-rules-wind" transform="translate(${x} ${y})">
    <path transform="rotate(${windFrom})" d="M0-15V13M-5 7L0 14L5 7" />
    <text y="26">${t("rules.wind")}</text>
  </g>`;
}
