// How a text is engraved: its face, its size and how far its letters stand apart.

export interface LetteringStyle {
  /** "sloped" are slanted roman capitals, as for water. */
  readonly face: "roman" | "italic" | "sloped";
  readonly bold?: boolean;
  /** The height of a capital letter, in CSS pixels. */
  readonly cap: number;
  /** Air between letters, as a fraction of the capital height. */
  readonly track: number;
}
