// Words for a boat's window that is missing, old or incomplete, and for a tide that is not known.
import { t } from "../../i18n/index.ts";
import type { TideState } from "../../tide/tideModel.ts";
import type { BoatWindow, WindowFailure } from "./boatWindow.ts";

type UnknownTide = Extract<TideState, { state: "unknown" }>["why"];

export const tideWords = (why: UnknownTide): string =>
  t(why === "pending" ? "compute.tide.loading" : "compute.tide.unavailable");

/** The anchor is "here", any other boat "the boat". */
export const isHere = (boat: string | undefined): boolean => boat === undefined || boat === "anchor";

/** Why a boat has no window to answer from; nothing when none of these is the reason. */
interface MissingWindow {
  readonly boat?: string;
  /** Of a read near the place. */
  readonly failed?: WindowFailure | null;
  readonly chartUpdated?: boolean;
  readonly newParams?: boolean;
}

export function missingWindowWords({ boat, failed, chartUpdated, newParams }: MissingWindow): string {
  const here = isHere(boat);
  if (failed) {
    return t(here ? "compute.depth.unavailableHere" : "compute.depth.unavailableBoat", { why: failed.message });
  }
  if (chartUpdated) return t("compute.depth.updated");
  if (newParams) return t(here ? "compute.depth.recomputingHere" : "compute.depth.recomputingBoat");
  if (boat === undefined) return t("compute.depth.noAnalysis");
  return t(here ? "compute.depth.loadingHere" : "compute.depth.loadingBoat");
}

/** The warning beside them, while the read is tried again. */
export const retryingWords = (boat: string, { message }: WindowFailure): string =>
  t(isHere(boat) ? "compute.depth.retryingHere" : "compute.depth.retryingBoat", { why: message.replace(/\.$/, "") });

/** Nothing when the window lacks nothing that is not on its way. */
export function boatWindowWarning(win: BoatWindow): string | undefined {
  const parts: string[] = [];
  if (win.olderTiles.length > 0) parts.push(t("compute.boat.olderChart"));
  if (win.failures.length > 0) parts.push(t("compute.boat.failed", { what: win.failures.join("; ") }));
  if (win.sigmaFailures.length > 0) parts.push(t("compute.boat.sigmaFailed", { what: win.sigmaFailures.join("; ") }));
  const { hazardNote } = win;
  const isHazardPart = !win.hazardsOk && hazardNote !== undefined && hazardNote !== t("compute.hazards.checking");
  if (isHazardPart) parts.push(t("compute.boat.hazards", { note: hazardNote }));
  if (parts.length === 0) return undefined;
  const isFinal = win.holesOnly && !isHazardPart;
  return t(isFinal ? "compute.boat.warning" : "compute.boat.warningRetrying", { what: parts.join(". ") });
}
