// What each picture of the anchoring's help shows.
import type { AnchoringSubject } from "../../page/screens/anchorHelp/anchoringPictures.ts";
import type { Palette } from "./palette.ts";
import {
  anchor,
  at,
  chain,
  chart,
  cross,
  DASHED,
  depths,
  hull,
  line,
  phone,
  ring,
  SURFACE,
  satellite,
  shape,
  speaker,
  tick,
  waves,
  wind,
  yacht,
} from "./shapes.ts";

/** The anchor with its circle, and the boat so far from it. */
function swing(p: Palette, colour: string, boat: string, radius = 128): string {
  // Later strings paint over earlier ones, so the boat comes last and lies above chart, circle and
  // anchor. The centre 330, 196 is fixed here; callers place boats and further rings by that same
  // point, so moving it means moving theirs too.
  return chart(p) + ring(330, 196, radius, colour, 5) + at(330, 178, anchor(p.ink), 0, 0.75) + boat;
}

const quay = (p: Palette): string =>
  shape("M-9 318H649V409H-9z", p.land, p.ink, 3) + [90, 250, 390, 550].map((x) => ring(x, 334, 5, p.ink, 5)).join("");

/**
 * The hull's place `y` also sets where the chain begins: 196 starts it at 142, 236 at 182, both
 * running up to 70. A greater `y` brings the boat nearer the quay's edge at 318. The marks that
 * callers add have fixed coordinates and do not follow `y`.
 */
const moored = (p: Palette, y: number): string =>
  chart(p) +
  quay(p) +
  chain(`M320 ${y - 54}V70`, p.ink) +
  at(320, 66, anchor(p.ink), 180, 0.8) +
  at(320, y, hull(p), 0, 1.25);

/**
 * The `Record` type makes the compiler demand a drawing for each subject and refuse a key that is
 * none.
 */
export const SUBJECTS: Readonly<Record<AnchoringSubject, (p: Palette) => string>> = {
  "set-start": (p) =>
    chart(p) +
    ring(350, 118, 16, p.accent, 4) +
    line("M350 90V146M322 118H378", p.accent, 3) +
    line("M350 236V150", p.accent, 5, DASHED) +
    at(350, 296, hull(p), 0, 1.2) +
    at(500, 90, wind(p), 0, 1.4),
  "set-drop": (p) =>
    depths(p) +
    chain("M264 158V282", p.ink) +
    at(264, 280, anchor(p.ink)) +
    at(352, SURFACE, yacht(p)) +
    line("M222 214V262M210 250L222 264 234 250", p.accent, 5),
  "set-set": (p) =>
    depths(p) +
    chain("M418 158C380 250 330 322 250 326S170 322 128 324", p.ink) +
    at(128, 322, anchor(p.ink), 78) +
    at(506, SURFACE, yacht(p)) +
    line("M556 236H606M594 224L608 236 594 248", p.accent, 5),
  // The boat is 68 right of and 66 below the centre, about 95 away, hence within the radius of
  // 128.
  circle: (p) =>
    swing(p, p.good, at(398, 262, hull(p), -46, 0.85)) + line("M258 268C290 292 350 306 392 280", p.accent, 4, DASHED),
  // Here the boat is about 186 from the centre, well outside the radius of 112.
  sounds: (p) =>
    swing(p, p.alarm, at(470, 318, hull(p, p.alarm), -48, 0.85), 112) +
    at(532, 120, phone(p, at(-8, 2, speaker(p.alarm)))) +
    at(562, 122, waves(p.alarm)),
  // At about 145 from the centre, the boat lies between the solid circle of 104 and the dashed one
  // of 168.
  silence: (p) =>
    swing(p, p.warm, at(440, 290, hull(p), -48, 0.85), 104) +
    ring(330, 196, 168, p.warm, 4, DASHED) +
    at(566, 96, phone(p, at(-10, 2, speaker(p.soft)) + at(17, 2, cross(p.alarm), 0, 0.8))),
  // The boat has the same place and turn as in `circle`, but is faded; the dashed ring is centred
  // on it, not on the anchor.
  quiet: (p) =>
    swing(p, p.soft, at(398, 262, hull(p, p.soft, 'opacity=".55"'), -46, 0.85)) +
    ring(398, 262, 62, p.warm, 4, DASHED) +
    at(
      530,
      104,
      `<text text-anchor="middle" font-family="sans-serif" font-weight="700" font-size="96" y="34" fill="${p.warm}">?</text>`,
    ),
  "gps-quiet": (p) =>
    chart(p) +
    at(452, 78, satellite(p), 24, 1.5) +
    line("M420 116L318 204", p.warm, 5, DASHED) +
    at(372, 158, cross(p.alarm), 0, 1.4) +
    at(270, 262, phone(p, ring(0, 0, 13, p.soft, 4) + ring(0, 0, 2, p.soft, 5)), 0, 1.25),
  "boat-quiet": (p) =>
    depths(p) +
    at(300, SURFACE, yacht(p)) +
    line("M380 162V132M372 132H388", p.ink, 5) +
    at(388, 126, waves(p.warm, DASHED), -40) +
    at(486, 66, cross(p.alarm), 0, 1.6),
  // Rows that mix numbers and a colour are typed as either, so `Number` and `String` only satisfy
  // the compiler.
  source: (p) =>
    chart(p) +
    at(320, 212, hull(p), 0, 3.1) +
    [
      [320, 96, p.soft],
      [344, 236, p.accent],
      [300, 318, p.soft],
    ]
      .map(([x, y, colour]) => ring(Number(x), Number(y), 9, String(colour), 8))
      .join("") +
    at(392, 232, waves(p.accent)) +
    at(540, 84, satellite(p), 20, 1.4),
  // Its circle has another centre and size than `swing` draws, so the parts are placed singly. The
  // boat is about 62 from the centre, within 84.
  remote: (p) =>
    chart(p) +
    ring(470, 250, 84, p.good, 5) +
    at(470, 236, anchor(p.ink), 0, 0.65) +
    at(512, 296, hull(p), -46, 0.7) +
    at(76, 92, phone(p, at(0, 2, tick(p.good))), 0, 1.05) +
    line("M130 112C220 110 330 130 392 192", p.accent, 5, DASHED),
  "stern-tight": (p) =>
    moored(p, 196) + line("M384 262V306M372 294L384 308 396 294M372 274L384 260 396 274", p.accent, 5),
  "stern-tied": (p) =>
    moored(p, 236) + line("M304 288L250 334M336 288L390 334", p.warm, 5) + at(470, 226, tick(p.good), 0, 2),
};
