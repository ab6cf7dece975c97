// The signs on buttons: thin lines on a grid of 24, in the colour of the words beside them.
import { html, render, svg } from "lit-html";

/**
 * Each value is the whole `d` of one path, so a sign of several parts starts each with its own
 * `M`. Lines are stroked 1.8 wide and never filled: one along x = 3 covers 2.1 to 3.9, and what
 * passes 0 or 24 may be cut off. A circle takes two arcs, since one cannot end where it began:
 * `clock` goes from 12, 3.5 down 17 to 12, 20.5 and back up, round the centre 12, 12. A stroke of
 * .1, as at the end of `help`, shows as a dot thanks to the round line ends.
 */
const PATHS = {
  anchor:
    "M12 7.5V21M12 3a2.2 2.2 0 110 4.5A2.2 2.2 0 0112 3zM8 10.5h8M4 13.5c.4 4.6 3.6 7.5 8 7.5s7.6-2.9 8-7.5M4 13.5l-1.5 2.5M4 13.5l3 1.5M20 13.5l1.5 2.5M20 13.5l-3 1.5",
  boat: "M3 16.5h18c-.8 2.6-2.5 4-4.5 4h-9c-2 0-3.7-1.4-4.5-4zM11 14V3.5M11 3.5c4.5 2.5 7 6 7.5 10.5H11M8.5 7.5C6.5 9.5 5.5 11.5 5 14h3.5z",
  ashore:
    "M2.5 15.5c3.5-6.5 6.5-9 9-9s4 3 5.5 3 3 2 4.5 6M2.5 19.5c1.6-1.3 3.1-1.3 4.7 0s3.2 1.3 4.8 0 3.2-1.3 4.8 0 3.1 1.3 4.7 0",
  person: "M12 4a4 4 0 110 8 4 4 0 010-8zM4.5 20.5c.6-4 3.6-6 7.5-6s6.9 2 7.5 6",
  people:
    "M9 5a3.5 3.5 0 110 7 3.5 3.5 0 010-7zM2.5 19.5c.5-3.5 3-5 6.5-5s6 1.5 6.5 5M15.5 5.3a3.5 3.5 0 010 6.4M17.5 14.8c2.2.5 3.6 2 4 4.7",
  pin: "M12 21c-2.5-4.5-7-7-7-11.5a7 7 0 0114 0c0 4.5-4.5 7-7 11.5zM12 7.5a2 2 0 110 4 2 2 0 010-4z",
  search: "M10.5 4a6.5 6.5 0 110 13 6.5 6.5 0 010-13zM15.5 15.5l5 5",
  chart: "M3.5 6L9 3.5l6 2.5 5.5-2.5V18L15 20.5 9 18l-5.5 2.5zM9 3.5V18M15 6v14.5",
  menu: "M4 6.5h16M4 12h16M4 17.5h16",
  play: "M7 4.5l12 7.5-12 7.5z",
  pause: "M8.5 5v14M15.5 5v14",
  clock: "M12 3.5a8.5 8.5 0 110 17 8.5 8.5 0 010-17zM12 7.5V12l3 2.5",
  again: "M4.5 12a7.5 7.5 0 107.5-7.5c-2.5 0-4.5 1-6 2.7M5.5 3v4.5H10",
  cross: "M6 6l12 12M18 6L6 18",
  stern: "M8 3.5c-2 4-2 8 0 11.5h8c2-3.5 2-7.5 0-11.5M9 15l-3 5M15 15l3 5M3 20.5h18",
  leave: "M13 4.5H5.5v15H13M10 12h10.5M17 8.5l3.5 3.5-3.5 3.5",
  ring: "M12 3.5a8.5 8.5 0 110 17 8.5 8.5 0 010-17zM12 11a1 1 0 110 2 1 1 0 010-2z",
  move: "M12 3v18M3 12h18M9.5 5.5L12 3l2.5 2.5M9.5 18.5L12 21l2.5-2.5M5.5 9.5L3 12l2.5 2.5M18.5 9.5L21 12l-2.5 2.5",
  code: "M4 4h6v6H4zM14 4h6v6h-6zM4 14h6v6H4zM14 14h2.5v2.5M20 14v6h-6M17.5 17.5h.1",
  heat: "M12 3.5l4 2.3v4.6l-4 2.3-4-2.3V5.8zM8 12.7l4 2.3v4.3L8 21.5l-4-2.2V15zM16 12.7l4 2.3v4.3l-4 2.2-4-2.2V15z",
  help: "M12 3.5a8.5 8.5 0 110 17 8.5 8.5 0 010-17zM9.5 9.7c.2-1.4 1.2-2.2 2.6-2.2 1.5 0 2.5.9 2.5 2.2 0 1.9-2.6 2-2.6 4M12 16.7v.1",
  tide: "M3 9c1.5-1.5 3-1.5 4.5 0s3 1.5 4.5 0 3-1.5 4.5 0 3 1.5 4.5 0M3 16c1.5-1.5 3-1.5 4.5 0s3 1.5 4.5 0 3-1.5 4.5 0 3 1.5 4.5 0",
  check: "M5 12.5l4.5 4.5L19 7",
  compass: "M12 3.5a8.5 8.5 0 110 17 8.5 8.5 0 010-17zM15.8 8.2l-2.3 5.3-5.3 2.3 2.3-5.3z",
  gauge: "M4.5 17.5a8.5 8.5 0 1115 0M12 13l3.5-5M12 12.2a.8.8 0 110 1.6.8.8 0 010-1.6z",
  bell: "M5.5 17c1.5-1.6 1.8-3 1.8-6 0-3 2-5.2 4.7-5.2s4.7 2.2 4.7 5.2c0 3 .3 4.4 1.8 6zM12 3.5v2.3M10 19.8c.6.7 1.2 1 2 1s1.4-.3 2-1",
  voice: "M4 9.5v5h3.5L12 18.5v-13L7.5 9.5zM15.5 9c1.7 1.7 1.7 4.3 0 6M18 6.5c3.2 3.1 3.2 7.9 0 11",
  ruler: "M3 8.5h18v7H3zM7 8.5v3M11 8.5v4M15 8.5v3M19 8.5v4",
  sun: "M12 8a4 4 0 110 8 4 4 0 010-8zM12 2.5v2.5M12 19v2.5M2.5 12H5M19 12h2.5M5.3 5.3L7 7M17 17l1.7 1.7M18.7 5.3L17 7M7 17l-1.7 1.7",
  more: "M5.5 11.2a.8.8 0 110 1.6.8.8 0 010-1.6zM12 11.2a.8.8 0 110 1.6.8.8 0 010-1.6zM18.5 11.2a.8.8 0 110 1.6.8.8 0 010-1.6z",
  star: "M12 3.5l2.6 5.4 5.9.8-4.3 4.1 1 5.9L12 16.9l-5.2 2.8 1-5.9-4.3-4.1 5.9-.8z",
  phone:
    "M5 3.5h3.5l1.8 4.6-2.3 1.6c1.1 2.6 3.2 4.7 5.8 5.8l1.6-2.3 4.6 1.8v3.5c0 1.1-.9 2-2 2C10 20 4 14 3.5 5.5c0-1.1.4-2 1.5-2z",
  microphone: "M12 3.5a3 3 0 013 3v5a3 3 0 01-6 0v-5a3 3 0 013-3zM5.5 11.5a6.5 6.5 0 0013 0M12 18v3M8.5 21h7",
  microphoneOff:
    "M9 9v2.5a3 3 0 005 2.2M15 11V6.5a3 3 0 00-5.8-1M5.5 11.5a6.5 6.5 0 0010.6 5M18.5 11.5c0 .9-.2 1.7-.5 2.5M12 18v3M8.5 21h7M4 4l16 16",
  news: "M4 5h13v12.5a2 2 0 002 2H6a2 2 0 01-2-2zM17 9h3.5v8.5a2 2 0 01-1.5 2M7.5 9h6M7.5 12.5h6M7.5 16h3.5",
  /** Something to say about the application: the triangle belongs to alarms. */
  report: "M4 5h16v11.5h-8.5L7 20.5v-4H4zM12 7.7v4M12 13.8v.1",
  plus: "M12 5v14M5 12h14",
  minus: "M5 12h14",
  route:
    "M6 15.8a2.2 2.2 0 110 4.4 2.2 2.2 0 010-4.4zM18 3.8a2.2 2.2 0 110 4.4 2.2 2.2 0 010-4.4zM8.2 18H15a3 3 0 000-6H9a3 3 0 010-6h6.8",
  camera: "M3.5 7.5H8l1.5-2.5h5L16 7.5h4.5V19h-17zM12 9.5a3.5 3.5 0 110 7 3.5 3.5 0 010-7z",
  send: "M4 4.5l16.5 7.5L4 19.5l2.5-7.5zM6.5 12h7",
  track: "M5 20.5c0-4 2.5-5 5.5-6.2s4.5-2.6 4.5-4.8M15 2.5l3.5 7h-7zM3.5 20.5h3",
  next: "M9.5 6l6 6-6 6",
  back: "M14.5 6l-6 6 6 6",
  down: "M6 9.5l6 6 6-6",
  up: "M6 14.5l6-6 6 6",
  pencil: "M4.5 19.5l1-4.5L16 4.5l3.5 3.5L9 18.5zM13.5 7l3.5 3.5",
  message: "M4 5h16v11.5h-8.5L7 20.5v-4H4z",
  mail: "M3.5 6h17v12.5h-17zM3.5 6.5l8.5 7 8.5-7",
  copy: "M8.5 8.5h11v11h-11zM15.5 8.5v-4h-11v11h4",
  wifi: "M3.5 9.5c5-4.7 12-4.7 17 0M6.5 13c3.3-3 7.7-3 11 0M9.5 16.3c1.6-1.4 3.4-1.4 5 0M12 19v.1",
  globe:
    "M12 3.5a8.5 8.5 0 110 17 8.5 8.5 0 010-17zM3.5 12h17M12 3.5c2.4 2.4 3.5 5.2 3.5 8.5s-1.1 6.1-3.5 8.5c-2.4-2.4-3.5-5.2-3.5-8.5S9.6 5.9 12 3.5z",
  grow: "M4 9V4h5M15 4h5v5M20 15v5h-5M9 20H4v-5",
  shrink: "M9 4v5H4M20 9h-5V4M15 20v-5h5M4 15h5v5",
  current: "M3.5 8h14M14 4.5L17.5 8 14 11.5M3.5 16h14M14 12.5l3.5 3.5-3.5 3.5",
  /** Two boats whose ways cross. */
  rules:
    "M6.5 20.5v-6l2.2-3 2.3 3v6zM8.7 11V4M6.500 6L8.700 3.500l2.300 2.500M20.500 8.500h-5l-2.500 2.200 2.500 2.300h5z",
  unheard: "M3.5 9.5c5-4.7 12-4.7 17 0M6.5 13c3.3-3 7.7-3 11 0M12 17v.1M4.5 4l15 16",
} as const;

/**
 * Taken from the keys above, so a new sign needs only a new entry there, and a key renamed or
 * removed turns up as a type error wherever its old name is still written. A name that comes in as
 * a plain string has to be checked before it can be used as one of these.
 */
export type IconName = keyof typeof PATHS;

/** Says nothing to a screen reader: the button's words do. */
export const icon = (name: IconName): unknown => html`<svg
  class="qm-icon"
  viewBox="0 0 24 24"
  fill="none"
  stroke="currentColor"
  stroke-width="1.8"
  stroke-linecap="round"
  stroke-linejoin="round"
  aria-hidden="true"
>${svg`<path d=${PATHS[name]} />`}</svg>`;

/** For one who builds elements. */
export function iconElement(name: IconName): SVGElement {
  // Made anew for each call and never put into the page. lit-html ties what it renders to its
  // container, so a shared holder would have the next call update the same sign instead of making
  // a second one, and two buttons could not both show it.
  const holder = document.createElement("div");
  // Done at once, not in a later task, so the sign can be looked up on the next line.
  render(icon(name), holder);
  // Looked up by its tag because lit-html also leaves comment nodes in the holder, so its first
  // child need not be the sign. Where nothing is found, `sign` is undefined.
  const [sign] = holder.getElementsByTagName("svg");
  // The template of `icon` has an `svg` at its root, so this is not expected to happen; the check
  // also lets the return type promise an element rather than undefined.
  if (!sign) throw new Error(`no sign ${name}`);
  // It still has the holder as its parent. Appending it elsewhere moves it out, and the holder can
  // then be forgotten; nothing renders into it again, so the caller may change the element freely.
  return sign;
}
