// How far something reaches in from each edge of the window, in CSS pixels.

export interface Insets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}
