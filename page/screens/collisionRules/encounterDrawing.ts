// Two boats whose ways cross, drawn as one sees them from above.
import { html, nothing, svg } from "lit-html";
import type { Craft, Encounter, Giver } from "../../../src/collisionRules/encounters.ts";
import { t } from "../../../src/i18n/index.ts";

const HALF = 100;
/** The boats are drawn much larger than the water about them. */
const REACH = 88;
/** Against the size at which they are drawn below. */
const SCALE = 1.45;

const rad = (deg: number): number => (deg * Math.PI) / 180;
const along = (deg: number, px: number): readonly [x: number, y: number] => [
  px * Math.sin(rad(deg)),
  -px * Math.cos(rad(deg)),
];
const point = ([x, y]: readonly [number, number]): string => `${x.toFixed(1)} ${y.toFixed(1)}`;

const HULL = "M0-15C5-9 6.5-2 6.5 4L5 13H-5L-6.5 4C-6.5-2-5-9 0-15z";
const SHIP = "M0-24C6-17 8-11 8-4V20H-8V-4C-8-11-6-17 0-24z";

/** What tells her kind, on her deck or about her; her bow is up. */
function signs({ kind, course }: Craft, windFrom: number | undefined): unknown {
  if (kind === "sail") {
    // The sail lies away from the wind, the further the more it comes from astern.
    const wind = (((((windFrom ?? 0) - course + 180) % 360) + 360) % 360) - 180;
    const boom = (wind < 0 ? 1 : -1) * Math.min(85, Math.max(12, Math.abs(wind) / 2));
    return svg`<path class="qm-rules-sail" transform="rotate(${boom * -1} 0 -5)" d="M0-5Q${boom > 0 ? 5 : -5} 6 0 19" />`;
  }
  if (kind === "fishing") return svg`<path class="qm-rules-net" d="M-5 14L-13 44H13L5 14M-9 29H9M0 14V44" />`;
  if (kind === "anchored") return svg`<path class="qm-rules-chain" d="M0-15V-40M-5-38Q0-30 5-38" />`;
  if (kind === "restricted")
    return svg`<circle r="3.2" cy="-9" /><path d="M0-4.500L4 0L0 4.500L-4 0z" /><circle r="3.2" cy="9" />`;
  if (kind === "notCommand") return svg`<circle r="3.4" cy="-5" /><circle r="3.4" cy="5" />`;
  if (kind === "draught") return svg`<path d="M-3-7H3V7H-3z" />`;
  return svg`<path class="qm-rules-cabin" d="M-3.500-4H3.500V6H-3.500z" />`;
}

const isShip = ({ kind }: Craft, inChannel: boolean): boolean =>
  inChannel || kind === "draught" || kind === "restricted" || kind === "notCommand";

/** The way that she takes, past where the other one goes. */
function turnedWay({ course, away }: Craft, turn: number): string {
  const [x, y] = along(course + 180, away * REACH);
  const [midX, midY] = along(course, 32);
  const [dx, dy] = along(course + turn, 40);
  return `M${point([x, y])}Q${point([x + midX, y + midY])} ${point([x + midX + dx, y + midY + dy])}`;
}

export interface DrawingPress {
  /** Null until somebody has answered. */
  readonly shown: Giver | null;
  readonly press: (boat: "a" | "b") => void;
}

/** `words`: the same for whoever can't see it. */
export function encounterDrawing(encounter: Encounter, words: string, { shown, press }: DrawingPress): unknown {
  const { a, b, windFrom, isInChannel = false, turn, gives } = encounter;
  const boat = (id: "a" | "b", craft: Craft) => {
    const [x, y] = along(craft.course + 180, craft.away * REACH);
    const isGiving = shown !== null && (gives === id || gives === "both");
    const isLarge = isShip(craft, isInChannel && id === "b");
    const [nameX, nameY] = along(craft.course + 90, isLarge ? 26 : 23);
    const moves = craft.kind !== "anchored" && craft.away > 0;
    return svg`<g class="qm-rules-boat" data-boat=${id} ?data-gives=${isGiving} @click=${() => press(id)}>
      ${moves ? svg`<path class="qm-rules-way" d="M${point([x, y])}L${point(along(craft.course, 30))}" />` : nothing}
      ${isGiving && moves ? svg`<path class="qm-rules-turn" marker-end="url(#qm-rules-tip)" d=${turnedWay(craft, turn)} />` : nothing}
      <circle class="qm-rules-touch" cx=${x} cy=${y} r="34" />
      <g transform="translate(${point([x, y])}) rotate(${craft.course}) scale(${SCALE})">
        <path class="qm-rules-hull" d=${isLarge ? SHIP : HULL} />${signs(craft, windFrom)}
      </g>
      <text x=${x + nameX} y=${y + nameY} dy="0.35em">${id.toUpperCase()}</text>
    </g>`;
  };
  const wind = windFrom === undefined ? nothing : windArrow(windFrom);
  return html`<svg class="qm-rules-drawing" viewBox="${-HALF - 12} ${-HALF - 12} ${2 * HALF + 24} ${2 * HALF + 24}" role="img" aria-label=${words}>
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
  const buoys = [-75, 0, 75].flatMap((x) => [-26, 26].map((y) => svg`<circle cx=${x} cy=${y} r="3.5" />`));
  return svg`<g class="qm-rules-channel" transform="rotate(${course - 90})"><path d="M-140-26H140V26H-140z" />${buoys}</g>`;
}

/** It stands in the corner from which no boat comes most often, and points where the wind blows. */
function windArrow(windFrom: number): unknown {
  return svg`<g class="qm-rules-wind" transform="translate(86 -86)">
    <path transform="rotate(${windFrom})" d="M0-15V13M-5 7L0 14L5 7" />
    <text y="26">${t("rules.wind")}</text>
  </g>`;
}
