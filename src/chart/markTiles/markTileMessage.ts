// The messages between the page and its worker for marks, names and soundings.
import type { LanguageMessage } from "../../compute/computeMessages.ts";
import type { OfficialSpot } from "../../data/charts/officialSpot.ts";
import type { Bbox, LatLon } from "../../geo.ts";
import type { Islands } from "../labels/islandName.ts";
import type { ChartedFeatures } from "../marks/chartedFeatures.ts";
import type { DecorationAnswer, DecorationRequest } from "./decoration.ts";
import type { StandingSign } from "./standingSign.ts";

export interface RgbaImage {
  readonly width: number;
  readonly height: number;
  readonly data: Uint8ClampedArray<ArrayBuffer>;
}

/** How many labels wanted to stand in a tile, how many were its own to choose, and how many it kept. */
export interface SelectionCounts {
  readonly before: number;
  readonly eligible: number;
  readonly selected: number;
}

export type MarkTileMessage =
  | { readonly type: "tile"; readonly id: number; readonly url: string }
  | { readonly type: "cancel"; readonly id: number }
  /** A picture of lettering or of a sounding, by its name. */
  | { readonly type: "lettering"; readonly id: number; readonly image: string; readonly dpr: number }
  | { readonly type: "decoration"; readonly id: number; readonly request: DecorationRequest }
  /** What is charted in a box. The page reads no tiles itself: a dense one takes too long to decode. */
  | { readonly type: "features"; readonly id: number; readonly box: Bbox; readonly zoom: number }
  /** Islands, with the shores that their names stand within. */
  | { readonly type: "islands"; readonly id: number; readonly box: Bbox; readonly zoom: number }
  /** What an official chart says of one spot. */
  | { readonly type: "official-spot"; readonly id: number; readonly at: LatLon }
  /** Whom to credit with the marks. */
  | { readonly type: "credits"; readonly id: number }
  /** From now on names make room for these. */
  | { readonly type: "signs"; readonly signs: readonly StandingSign[] }
  | LanguageMessage
  | { readonly type: "memory-short" }
  | { readonly type: "collect-garbage" }
  | { readonly type: "ping"; readonly id: number };

export type MarkTileAnswer =
  | {
      readonly type: "tile";
      readonly id: number;
      readonly ok: true;
      readonly data: ArrayBuffer;
      readonly url: string;
      readonly counts?: SelectionCounts;
      /** Some of what it is made from could not be read. */
      readonly incomplete?: true;
    }
  | { readonly type: "tile"; readonly id: number; readonly ok: false; readonly message: string }
  | { readonly type: "lettering"; readonly id: number; readonly image: RgbaImage | null }
  | { readonly type: "decoration"; readonly id: number; readonly result: DecorationAnswer | null }
  | { readonly type: "features"; readonly id: number; readonly found: ChartedFeatures | null }
  | { readonly type: "islands"; readonly id: number; readonly found: Islands | null }
  /** `spot` null: no official chart lies there. */
  | { readonly type: "official-spot"; readonly id: number; readonly ok: true; readonly spot: OfficialSpot | null }
  | { readonly type: "official-spot"; readonly id: number; readonly ok: false }
  | { readonly type: "credits"; readonly id: number; readonly names: readonly string[] }
  /** Other data is followed from now on. */
  | { readonly type: "release" }
  | { readonly type: "pong"; readonly id: number };
