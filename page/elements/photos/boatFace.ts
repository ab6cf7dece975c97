// The round picture of a boat, or the sign of one.
import { html, nothing } from "lit-html";
import { icon } from "../icon.ts";
import "./photos.css";
import { shownPhoto } from "./shownPhoto.ts";

/** `photo`: its id. Her name stands beside it. */
export const boatFace = (photo: string | null): unknown => html`<span class="qm-face" data-large aria-hidden="true"
  >${icon("boat")}${photo === null ? nothing : html`<img alt="" draggable="false" ${shownPhoto(photo, "t")} />`}</span
>`;
