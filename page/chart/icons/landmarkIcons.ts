// Landmarks ashore, standing on the place that they mark.
import { circle, type Drawing, type DrawnPath, line, shape } from "./drawing.ts";

/**
 * `more` goes to the line of ink only, so a fill never reaches the casing beneath. That differs
 * from `inked` among the hazards, which gives it to both.
 */
const outlined = (path: string, width = 1.1, more: Partial<DrawnPath> = {}): Drawing => [
  { path, stroke: "casing", width: width + 1.8 },
  { path, stroke: "ink", width, ...more },
];
const solid = { fill: "ink" } as const;

/**
 * A filled tower with an open cross above it; the spire uses the same drawing.
 */
const CHURCH: Drawing = [
  ...outlined(shape([9.5, 11.5], [14.5, 11.5], [14.5, 19], [9.5, 19]), 1.1, solid),
  ...outlined(line([12, 5], [12, 10]) + line([10, 7], [14, 7])),
];
const MONUMENT = line([10, 19], [14, 19]) + line([10.7, 19], [11.2, 9], [12, 7.5], [12.8, 9], [13.3, 19]);

/**
 * Every one of these stands on y 19. Keep that foot for a new landmark, or it will seem to float
 * above its place or sink below it.
 */
const LANDMARKS: Readonly<Record<string, Drawing>> = {
  church: CHURCH,
  spire: CHURCH,
  windmill: [
    ...outlined(line([12, 19], [12, 12]) + line([7.5, 7.5], [16.5, 16.5]) + line([16.5, 7.5], [7.5, 16.5])),
    { path: circle(12, 12, 1.5), fill: "ink" },
  ],
  chimney: [
    ...outlined(shape([10.5, 19], [11, 8], [13, 8], [13.5, 19]), 1.1, solid),
    ...outlined("M12 6.5C13.5 5 11 4 12.5 2.5", 0.9),
  ],
  monument: outlined(MONUMENT),
  castle: outlined(shape([8.5, 19], [8.5, 10], [10.5, 10], [10.5, 12], [13.5, 12], [13.5, 10], [15.5, 10], [15.5, 19])),
  mast: outlined(line([12, 19], [12, 8.8]) + circle(12, 7, 1.8), 1),
  tower: outlined(
    shape([10, 19], [10.6, 9], [13.4, 9], [14, 19]) + line([9.6, 9], [9.6, 7], [14.4, 7], [14.4, 9], [9.6, 9]),
  ),
  dome: outlined("M8 19L16 19L16 14A4 4 0 0 0 8 14ZM12 10L12 7.6"),
};

/**
 * A post with a ball, on the same foot as the others.
 */
const OTHER: Drawing = [
  ...outlined(line([12, 19], [12, 12.5])),
  { path: circle(12, 10.5, 2.4), fill: "ink", stroke: "casing", width: 0.8 },
];

/** "landmark" or "landmark-church": one of a kind that nobody drew is a plain one. */
export function landmarkDrawing(id: string): Drawing | null {
  if (id === "landmark") return OTHER;
  // Null means that the id belongs to another family, and `markDrawing` goes on to `topmarkAlone`.
  const kind = id.startsWith("landmark-") ? id.slice("landmark-".length) : null;
  if (kind === null) return null;
  // From here on the id is surely a landmark, so an unknown kind gets the plain sign and not null:
  // an unlisted "landmark-barn" is drawn as `OTHER`.
  return Object.hasOwn(LANDMARKS, kind) ? (LANDMARKS[kind] ?? OTHER) : OTHER;
}
