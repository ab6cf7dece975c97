// The anchor found by its bearing and distance from where the boat is.
import { type LatLon, localDestination, wrap360, wrapLon } from "../../../src/geo.ts";
import { num, t } from "../../../src/i18n/index.ts";
import { isFiniteNumber, isPositiveNumber, round } from "../../../src/numbers.ts";
import { magneticDeclination } from "../../../src/position/magnetic/wmm.ts";
import { fmtLen0 } from "../../../src/units.ts";
import { BearingForm, type BearingRef } from "../anchorPanels/bearingForm.ts";
import type { FlowContext } from "./anchoringState.ts";
import type { Propose } from "./anchorProposal.ts";
import { ChartBarScreen } from "./chartBarScreen.ts";
import { fineFix } from "./measureSource.ts";

/**
 * Either a place or words ready to be shown, never both.
 */
type BearingAnswer = { readonly ok: true; readonly at: LatLon } | { readonly ok: false; readonly error: string };

/**
 * The form's check and the placing itself both go through here, so they apply the same rules.
 * Input is judged before the position, so a wrong bearing is reported even when there is no usable
 * fix.
 */
export function bearingAnchor(flow: FlowContext, bearingDeg: number, ref: BearingRef, distM: number): BearingAnswer {
  const refused = (error: string): BearingAnswer => ({ ok: false, error });
  // North is entered as 0: 360 is refused, as is anything that is not a finite number.
  if (!isFiniteNumber(bearingDeg) || bearingDeg < 0 || bearingDeg >= 360) return refused(t("anchorSetup.enterBearing"));
  if (!isPositiveNumber(distM)) return refused(t("anchorSetup.enterDistance"));
  // A refusal from `fineFix` is handed on unchanged, so its failure shape has to fit
  // `BearingAnswer`.
  const answer = fineFix(flow.fix());
  if (!answer.ok) return answer;
  const { lat, lon } = answer.fix;
  let trueBrg = bearingDeg;
  if (ref === "M") {
    // The variation is that of the boat's place today, and it is added to get the true bearing.
    // With 350° M and a variation of 15° the sum is 365°, which `wrap360` below turns into 5°.
    // Without a variation the bearing is refused rather than taken as true.
    const variation = magneticDeclination(lat, lon, new Date());
    if (!variation.ok) {
      return refused(t(variation.reason === "pole" ? "anchorSetup.variationPole" : "anchorSetup.variationExpired"));
    }
    trueBrg += variation.deg;
  }
  const at = localDestination(lat, lon, distM, wrap360(trueBrg));
  // Keeps the longitude in its usual range when the distance leads across the 180° meridian.
  return { ok: true, at: { lat: at.lat, lon: wrapLon(at.lon) } };
}

export class AnchorBearing extends ChartBarScreen<BearingForm> {
  readonly name = "bearing";

  constructor(flow: FlowContext, propose: Propose, back: () => void) {
    // The callbacks use `this` before `super` has run. That works only as long as the form does
    // not call them while it is being constructed.
    const form = new BearingForm({
      check: (bearing, ref, distM) => bearingAnchor(flow, bearing, ref, distM),
      onPlace: (bearing, ref, distM) => this.place(bearing, ref, distM, propose),
      onCancel: () => this.leave(),
    });
    super(flow, form, back);
  }

  get title(): string {
    return t("anchorTools.bearingAndDistance");
  }

  enter(): void {
    this.close();
    this.open();
    this.bar.refresh();
  }

  refresh(): void {
    this.bar.refresh();
  }

  /**
   * The form also gets the name of a remote source; null stands for this device.
   */
  override setSource(chip: HTMLElement | null): void {
    const { source, host } = this.flow;
    this.bar.setSource(chip, source.kind === "self" ? null : host.remote.name(source));
  }

  protected clear(): void {}

  private place(bearingDeg: number, ref: BearingRef, distM: number, propose: Propose): void {
    // Worked out anew from the fix of this moment, since the boat may have moved since the form's
    // check. If it is refused now, nothing is proposed and the screen stays open.
    const answer = bearingAnchor(this.flow, bearingDeg, ref, distM);
    if (!answer.ok) return;
    const { source, host } = this.flow;
    const from = source.kind === "self" ? t("anchorTools.thisDevice") : host.remote.name(source);
    // The label keeps the bearing as it was entered, with its reference, not the true bearing used
    // for the place.
    const bearing = `${num(round(bearingDeg, 1))}° ${ref}`;
    this.close();
    propose(answer.at, { source: t("anchorSetup.bearingSource", { bearing, dist: fmtLen0(distM), source: from }) });
  }
}
