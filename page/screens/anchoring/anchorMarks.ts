// The anchor found from where the boat is: as the middle of three or more places where she lay back on it, or by a
// bearing and a distance.
import { type LatLon, localDestination, wrap360, wrapLon } from "../../../src/geo.ts";
import { num, t } from "../../../src/i18n/index.ts";
import { isFiniteNumber, isPositiveNumber, round } from "../../../src/numbers.ts";
import { type AnchorMarkPlace, fitAnchorMarks, type MarksFit } from "../../../src/ops/anchoring/anchorMarksFit.ts";
import { circleRadiusM } from "../../../src/ops/anchoring/rodeReach.ts";
import { magneticDeclination } from "../../../src/ops/wmm.ts";
import { fmtLen, fmtLen0 } from "../../../src/units.ts";
import { BearingForm, type BearingRef } from "../anchorPanels/bearingForm.ts";
import { MarksBar, type MarksTone } from "../anchorPanels/marksBar.ts";
import type { ChartCircle, FlowContext } from "./anchoringState.ts";
import type { ProposalOptions } from "./anchorProposal.ts";
import { ChartBarScreen } from "./chartBarScreen.ts";

/** Puts the place on the chart, where it can be adjusted and set. */
type Propose = (at: LatLon, options: ProposalOptions) => void;

// Marks ---------------------------------------------------------------------------------------------------------------

export interface MarkState {
  readonly marks: readonly AnchorMarkPlace[];
  /** Why the last one was refused. */
  readonly error: string | null;
  readonly fit: MarksFit | null;
}

const NO_MARKS: MarkState = { marks: [], error: null, fit: null };

export class AnchorMarks extends ChartBarScreen {
  readonly name = "marks";
  private readonly marksBar: MarksBar;
  private readonly back_: () => void;
  state: MarkState = NO_MARKS;

  /** `back` leads to where the marks were chosen. */
  constructor(flow: FlowContext, propose: Propose, back: () => void) {
    const bar = new MarksBar({
      onMark: () => this.mark(),
      onUndo: () => this.undo(),
      onUse: () => this.use(propose),
      onCancel: () => this.leave(),
    });
    super(flow, bar);
    this.marksBar = bar;
    this.back_ = back;
  }

  get title(): string {
    return t("anchorTools.fromThreePoints");
  }

  enter(): void {
    this.close();
    this.state = NO_MARKS;
    this.marksBar.show();
    this.open();
    this.render();
  }

  override leave(): void {
    this.close();
    this.back_();
  }

  circle(): ChartCircle | null {
    const { fit } = this.state;
    return fit?.ok ? { centre: fit.anchor, radius: fit.radius } : null;
  }

  protected clear(): void {
    this.state = NO_MARKS;
    this.marksBar.hide();
    this.flow.overlay.setMarkViz(null);
  }

  private mark(): void {
    const { flow } = this;
    const { source } = flow;
    const answer = flow.fix();
    const fix = answer.ok ? answer.fix : null;
    if (!fix || !isPositiveNumber(fix.accuracy)) {
      this.state = { ...this.state, error: answer.ok ? this.noAccuracy() : answer.error };
      this.render();
      flow.audio.reject();
      return;
    }
    flow.logFix("mark", source, fix);
    const { lat, lon, accuracy } = fix;
    this.state = { ...this.state, error: null, marks: [...this.state.marks, { lat, lon, accuracy }] };
    flow.audio.confirm();
    this.render();
  }

  private noAccuracy(): string {
    const { source, host } = this.flow;
    if (source.kind === "self") return t("anchorSetup.ownNoAccuracy");
    return t("anchorSetup.sourceNoAccuracy", { source: host.remote.name(source) });
  }

  private undo(): void {
    this.state = { ...this.state, error: null, marks: this.state.marks.slice(0, -1) };
    this.render();
  }

  private use(propose: Propose): void {
    const { fit, marks } = this.state;
    if (!fit?.ok) return;
    const { anchor, rode } = fit;
    const source = t("anchorSetup.marksCentre", { count: marks.length });
    this.close();
    // The marks lie on the swing itself: a circle drawn through them would sound at once.
    propose(anchor, { source, radius: circleRadiusM(rode, this.flow.host.params()) });
  }

  private render(): void {
    const { flow } = this;
    const { marks, error } = this.state;
    const fromBowM = flow.fromBowM(flow.source, "set");
    const fit = marks.length < 3 ? null : fitAnchorMarks(marks, fromBowM, flow.host.params().swingBuffer);
    this.state = { ...this.state, fit };
    const circle = fit?.ok ? { ...fit.anchor, radiusM: fit.radius } : null;
    flow.overlay.setMarkViz({ marks: marks.map(({ lat, lon }) => [lon, lat] as const), circle });
    const [words, tone] = error === null ? verdict(fit) : ([error, "bad"] as const);
    this.marksBar.set(marks.length, words, tone, fit?.ok ?? false);
  }
}

function verdict(fit: MarksFit | null): readonly [words: string, tone: MarksTone] {
  if (fit === null) return [t("anchorSetup.marksNeed3"), "info"];
  if (fit.ok) return [t("anchorSetup.marksFound"), "ok"];
  if (fit.reason === "uncertain") {
    const { uncertainty, limit, arcDeg } = fit;
    const lengths = { uncertainty: fmtLen0(uncertainty), limit: fmtLen0(limit) };
    return [t("anchorSetup.marksUncertain", { ...lengths, arc: Math.round(arcDeg) }), "bad"];
  }
  if (fit.reason === "small") {
    return [t("anchorSetup.marksSmall", { radius: fmtLen(fit.radius), fromBow: fmtLen(fit.fromBowM) }), "bad"];
  }
  return [t(fit.reason === "line" ? "anchorSetup.marksLine" : "anchorSetup.marksNoAccuracy"), "bad"];
}

// Bearing and distance -----------------------------------------------------------------------------------------------------

export type BearingAnswer =
  | { readonly ok: true; readonly dest: LatLon; readonly trueBrg: number }
  | { readonly ok: false; readonly error: string };

export function bearingAnchor(
  flow: FlowContext,
  bearingDeg: number,
  ref: BearingRef,
  distM: number,
  today = new Date(),
): BearingAnswer {
  const refused = (error: string): BearingAnswer => ({ ok: false, error });
  if (!isFiniteNumber(bearingDeg) || bearingDeg < 0 || bearingDeg >= 360) return refused(t("anchorSetup.enterBearing"));
  if (!isPositiveNumber(distM)) return refused(t("anchorSetup.enterDistance"));
  const answer = flow.fix();
  if (!answer.ok) return answer;
  const { lat, lon } = answer.fix;
  let trueBrg = bearingDeg;
  if (ref === "M") {
    const variation = magneticDeclination(lat, lon, today);
    if (!variation.ok) {
      return refused(t(variation.reason === "pole" ? "anchorSetup.variationPole" : "anchorSetup.variationExpired"));
    }
    trueBrg += variation.deg;
  }
  trueBrg = wrap360(trueBrg);
  const dest = localDestination(lat, lon, distM, trueBrg);
  return { ok: true, trueBrg, dest: { lat: dest.lat, lon: wrapLon(dest.lon) } };
}

export class AnchorBearing extends ChartBarScreen {
  readonly name = "bearing";
  private readonly form: BearingForm;
  private readonly back_: () => void;

  constructor(flow: FlowContext, propose: Propose, back: () => void) {
    const form = new BearingForm({
      check: (bearing, ref, distM) => bearingAnchor(flow, bearing, ref, distM),
      onPlace: (bearing, ref, distM) => this.place(bearing, ref, distM, propose),
      onCancel: () => this.leave(),
    });
    super(flow, form);
    this.form = form;
    this.back_ = back;
  }

  get title(): string {
    return t("anchorTools.bearingAndDistance");
  }

  enter(): void {
    this.close();
    this.open();
    this.form.refresh();
  }

  override leave(): void {
    this.close();
    this.back_();
  }

  refresh(): void {
    this.form.refresh();
  }

  override setSource(chip: HTMLElement | null): void {
    const { source, host } = this.flow;
    this.form.setSource(chip, source.kind === "self" ? null : host.remote.name(source));
  }

  protected clear(): void {}

  private place(bearingDeg: number, ref: BearingRef, distM: number, propose: Propose): void {
    const answer = bearingAnchor(this.flow, bearingDeg, ref, distM);
    if (!answer.ok) return;
    const { source, host } = this.flow;
    const from = source.kind === "self" ? t("anchorTools.thisDevice") : host.remote.name(source);
    const bearing = `${num(round(bearingDeg, 1))}° ${ref}`;
    this.close();
    propose(answer.dest, { source: t("anchorSetup.bearingSource", { bearing, dist: fmtLen0(distM), source: from }) });
  }
}
