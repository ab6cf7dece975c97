// The pictures of the anchoring's help, one for each look of the chart by day and by night.

export const ANCHORING_SUBJECTS = [
  "set-start",
  "set-drop",
  "set-set",
  "circle",
  "source",
  "sounds",
  "silence",
  "quiet",
  "gps-quiet",
  "boat-quiet",
  "remote",
  "stern-tight",
  "stern-tied",
] as const;

export type AnchoringSubject = (typeof ANCHORING_SUBJECTS)[number];

const FILES = import.meta.glob<string>("./pictures/*.webp", { eager: true, query: "?url", import: "default" });

/** Its address. */
export function anchoringPicture(
  subject: AnchoringSubject,
  look: "standard" | "traditional",
  theme: "day" | "night",
): string {
  return FILES[`./pictures/${subject}-${look}-${theme}.webp`] ?? "";
}
