// A thing's symbol on the chart as a small picture of its own.
import type { ScreenPoint } from "../map/chartHost.ts";

/** CSS pixels, degrees clockwise on the screen, and opacities from 0 to 1. */
export type IconPart =
  | {
      readonly kind: "icon";
      /** By its name on the map. */
      readonly image: string;
      readonly size: number;
      readonly rotate: number;
      readonly opacity: number;
    }
  | {
      readonly kind: "circle";
      readonly r: number;
      readonly color: string;
      readonly opacity: number;
      readonly stroke: string;
      readonly strokeWidth: number;
      readonly strokeOpacity: number;
    }
  /** A vessel's shape about its middle. */
  | {
      readonly kind: "hull";
      readonly outline: readonly ScreenPoint[];
      readonly core: string;
      readonly casing: string;
      readonly casingWidth: number;
      readonly opacity: number;
    };
