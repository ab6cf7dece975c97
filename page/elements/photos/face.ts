// The round picture of a person, or the first letters of the name.
import { html, nothing } from "lit-html";
import "./photos.css";
import { shownPhoto } from "./shownPhoto.ts";

/** The first letters of the first and the last word. */
export function initials(name: string): string {
  const words = name.trim().split(/\s+/u);
  const ends = words.length > 1 ? [words[0], words.at(-1)] : [words[0]];
  return ends
    .map((word) => [...(word ?? "")][0] ?? "")
    .join("")
    .toLocaleUpperCase();
}

/** `photo`: its id. It says nothing to a screen reader: the name stands beside it. */
export const face = (photo: string | null, name: string, { large = false } = {}): unknown => html`<span
  class="qm-face"
  ?data-large=${large}
  aria-hidden="true"
  ><span>${initials(name)}</span>${photo === null ? nothing : html`<img alt="" draggable="false" ${shownPhoto(photo, "t")} />`}</span
>`;

/** A large one, which opens the photos where there are any. `words`: what a screen reader says of it. */
export function photosFace(photo: string | null, name: string, words: string, open: () => void): unknown {
  const picture = face(photo, name, { large: true });
  if (photo === null) return picture;
  return html`<button type="button" class="qm-face-button" aria-label=${words} @click=${open}>${picture}</button>`;
}
