// The line on the chart from the circle's middle to the position that the watch judged, and what is written on it.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import type { AnchorSource } from "../../../src/watch/anchor/anchorSource.ts";
import type { DragView } from "../../../src/watch/anchor/anchorView.ts";
import { isOutside } from "../../../src/watch/anchor/anchorWatchLine.ts";
import { clockHere } from "../timeHere.ts";

export interface SourceFixMark {
  readonly anchor: LatLon;
  readonly at: LatLon;
  readonly label: string;
  /** Nothing has come from the source for a while. */
  readonly silent: boolean;
  readonly isOutside: boolean;
  /** The crew device that it is. */
  readonly device: string | null;
}

/** `isNamed`: whether the source's name is written where nothing is wrong. */
export function sourceFixMark(
  view: DragView,
  nameOf: (source: AnchorSource) => string,
  isNamed = (named: AnchorSource) => named.kind !== "self",
): SourceFixMark | null {
  const { circle, anchor, judgedFix, judgedFixHeld, judgedFixQuiet, source } = view;
  const centre = circle ?? anchor;
  if (!centre || !judgedFix) return null;
  const facts = () => ({ name: nameOf(source), since: clockHere(judgedFix.time) });
  let label = "";
  if (judgedFixHeld) label = t("anchorConsole.gpsStuck", facts());
  else if (judgedFixQuiet) label = t("anchorConsole.noPositionSince", facts());
  else if (isNamed(source)) label = nameOf(source);
  const device = source.kind === "device" ? source.id : null;
  return { anchor: centre, at: judgedFix, label, silent: judgedFixQuiet === true, isOutside: isOutside(view), device };
}
