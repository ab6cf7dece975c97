// A chart of plain water on which the anchoring draws with a few lines: what the overlay and the camera of a real chart do.
import { html, render, svg } from "lit-html";
import type { AnchoringCamera } from "../../../page/model/anchor/anchoringCamera.ts";
import type { AnchoringOverlay, MovePicture } from "../../../page/model/anchor/placingPicture.ts";
import { type LatLon, localOffsetM, offsetMetres } from "../../../src/geo.ts";

/**
 * Plays both the camera and the overlay of a chart, with a flat projection of two pixels to the
 * metre about a movable centre. The setters keep what the anchoring asked for in plain fields,
 * where a test can read it, and draw makes the whole picture anew from these fields. project and
 * placeAt are each other's inverse and have to change together.
 */
const PX_PER_M = 2;

type Marks = Parameters<AnchoringOverlay["setMarkViz"]>[0];

export class MadeAnchorChart implements AnchoringCamera, AnchoringOverlay {
  readonly zoom = 17;
  centre: LatLon;
  boat: LatLon;
  /** What the anchoring asked the overlay to show. */
  picture: MovePicture | null = null;
  handle: string | null = null;
  marks: Marks = null;
  moving: "anchor" | "circle" | null = null;
  anchor: { readonly centre: LatLon; readonly radiusM: number } | null = null;

  constructor(centre: LatLon) {
    this.centre = centre;
    this.boat = centre;
  }

  project(at: LatLon): { readonly x: number; readonly y: number } {
    const { east, north } = localOffsetM(this.centre, at);
    // Screen y grows downwards, so north is subtracted; the centre lies at two fifths of the
    // height. In a window of 800 by 500, a place 10 m east and 20 m north comes to x 420, y 160.
    return { x: innerWidth / 2 + east * PX_PER_M, y: innerHeight * 0.4 - north * PX_PER_M };
  }

  placeAt(x: number, y: number): LatLon {
    return offsetMetres(this.centre, (x - innerWidth / 2) / PX_PER_M, (innerHeight * 0.4 - y) / PX_PER_M);
  }

  metresPerPx(): number {
    return 1 / PX_PER_M;
  }

  /**
   * Answers true and leaves the centre where it is.
   */
  fit(): boolean {
    return true;
  }

  easeTo({ centre }: { readonly centre?: LatLon }): void {
    if (centre) this.centre = centre;
    this.draw();
  }

  panBy(): void {}

  setAnchorMoving(on: boolean, mode: "anchor" | "circle" = "anchor"): void {
    this.moving = on ? mode : null;
  }

  setAnchorMoveViz(picture: MovePicture | null): void {
    this.picture = picture;
    this.draw();
  }

  setMoveTrack(): void {}

  setRadiusHandle(_at: LatLon | null, words = ""): void {
    // The place is ignored. Without words the handle is an empty string, which still differs from
    // the null of a hidden one.
    this.handle = words;
  }

  hideRadiusHandle(): void {
    this.handle = null;
  }

  setMarkViz(marks: Marks): void {
    this.marks = marks;
    this.draw();
  }

  draw(): void {
    const map = document.getElementById("map");
    if (!map) return;
    const circle = (at: LatLon, radiusM: number, colour: string) => {
      const { x, y } = this.project(at);
      return svg`<circle cx=${x} cy=${y} r=${radiusM * PX_PER_M} fill="none" stroke=${colour} stroke-width="2.5" />`;
    };
    const { picture, anchor, marks } = this;
    // Parts that are absent come out as null or undefined, for which lit-html draws nothing. Radii
    // are in metres, so the candidate's dot of 3 has 6 pixels. The boat comes last and lies on
    // top.
    const lines = [
      anchor && circle(anchor.centre, anchor.radiusM, "#2f7d55"),
      picture?.candidate && circle(picture.candidate, picture.radiusM, "#c98a1b"),
      picture?.candidate && circle(picture.candidate, 3, "#c98a1b"),
      ...(marks?.marks ?? []).map(([lon, lat]) => circle({ lat, lon }, 2, "#c98a1b")),
      marks?.circle && circle(marks.circle, marks.circle.radiusM, "#c98a1b"),
      circle(this.boat, 4, "#0a5877"),
    ];
    render(html`<svg width="100%" height="100%">${lines}</svg>`, map);
  }
}
