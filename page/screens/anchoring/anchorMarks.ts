// The anchor found as the middle of three or more places where the boat lay back on it.

import { type AnchorMarkPlace, fitAnchorMarks, type MarksFit } from "../../../src/anchoring/anchorMarksFit.ts";
import { circleRadiusM } from "../../../src/anchoring/rodeReach.ts";
import { t } from "../../../src/i18n/index.ts";
import { isPositiveNumber } from "../../../src/numbers.ts";
import { fmtLen } from "../../../src/units.ts";
import type { ChartCircle } from "../../model/anchor/placingPicture.ts";
import { MarksBar, type MarksTone } from "../anchorPanels/marksBar.ts";
import type { FlowContext } from "./anchoringState.ts";
import type { Propose } from "./anchorProposal.ts";
import { ChartBarScreen } from "./chartBarScreen.ts";

/**
 * Replaced as a whole at each change, never altered in place, which lets all screens start from
 * the one `NO_MARKS`.
 */
interface MarkState {
  readonly marks: readonly AnchorMarkPlace[];
  /** Why the last one was refused. */
  readonly error: string | null;
  /**
   * Derived from the marks by `render`; null while there are fewer than three.
   */
  readonly fit: MarksFit | null;
}

const NO_MARKS: MarkState = { marks: [], error: null, fit: null };

export class AnchorMarks extends ChartBarScreen<MarksBar> {
  readonly name = "marks";
  private state: MarkState = NO_MARKS;

  /** `back` leads to where the marks were chosen. */
  constructor(flow: FlowContext, propose: Propose, back: () => void) {
    // These arrows use `this` before `super` has run, so the bar may call them only after
    // construction.
    const bar = new MarksBar({
      onMark: () => this.mark(),
      onUndo: () => this.undo(),
      onUse: () => this.use(propose),
      onCancel: () => this.leave(),
    });
    super(flow, bar, back);
  }

  get title(): string {
    return t("anchorTools.fromThreePoints");
  }

  /**
   * Each entry starts without marks. The state is emptied before `render`, which brings bar and
   * overlay in line with it.
   */
  enter(): void {
    this.close();
    this.state = NO_MARKS;
    this.bar.show();
    this.open();
    this.render();
  }

  /**
   * The circle fitted to the marks, or null without a good fit. Its radius is not the one that
   * `use` proposes.
   */
  circle(): ChartCircle | null {
    const { fit } = this.state;
    return fit?.ok ? { centre: fit.anchor, radius: fit.radius } : null;
  }

  protected clear(): void {
    this.state = NO_MARKS;
    this.bar.hide();
    this.flow.overlay.setMarkViz(null);
  }

  /**
   * Takes the position of this moment as a further mark. A refusal keeps the earlier marks and
   * stores only the reason, so a fit that was good stays usable while the error is shown.
   */
  private mark(): void {
    const { flow } = this;
    const { source } = flow;
    const answer = flow.fix();
    const fix = answer.ok ? answer.fix : null;
    // An accuracy that is missing or zero is refused here, because each mark carries its accuracy
    // into the fit.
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

  /**
   * Also clears the error of a refused mark. With no marks left, `slice` gives an empty list
   * again.
   */
  private undo(): void {
    this.state = { ...this.state, error: null, marks: this.state.marks.slice(0, -1) };
    this.render();
  }

  private use(propose: Propose): void {
    const { fit, marks } = this.state;
    if (!fit?.ok) return;
    // Read out before closing, since `clear` puts `NO_MARKS` back.
    const { anchor, rode } = fit;
    const source = t("anchorSetup.marksCentre", { count: marks.length });
    this.close();
    // The marks lie on the swing itself: a circle drawn through them would sound at once.
    propose(anchor, { source, radius: circleRadiusM(rode, this.flow.host.params()) });
  }

  /**
   * Every change of the state ends here. The fit is made anew from all marks, with the bow
   * distance and swing buffer of the moment, and stored for `circle` and `use`. Overlay and bar
   * are then set from that same fit, so they agree.
   */
  private render(): void {
    const { flow } = this;
    const { marks, error } = this.state;
    const fromBowM = flow.fromBowM(flow.source, "set");
    const fit = marks.length < 3 ? null : fitAnchorMarks(marks, fromBowM, flow.host.params().swingBuffer);
    this.state = { ...this.state, fit };
    const circle = fit?.ok ? { ...fit.anchor, radiusM: fit.radius } : null;
    // The overlay takes longitude first, unlike the marks, which name both.
    flow.overlay.setMarkViz({ marks: marks.map(({ lat, lon }) => [lon, lat] as const), circle });
    // An error hides the verdict, but the button to place the anchor still goes by the fit.
    const [words, tone] = error === null ? verdict(fit) : ([error, "bad"] as const);
    this.bar.set(marks.length, words, tone, fit?.ok ?? false);
  }
}

/**
 * Puts the result of the fit into words. No fit yet is information, not a failure. The last line
 * gives every reason but "line" the words for missing accuracy, so a new reason needs its own
 * branch above it.
 */
function verdict(fit: MarksFit | null): readonly [words: string, tone: MarksTone] {
  if (fit === null) return [t("anchorSetup.marksNeed3"), "info"];
  if (fit.ok) return [t("anchorSetup.marksFound"), "ok"];
  if (fit.reason === "uncertain") {
    const { uncertainty, limit, arcDeg } = fit;
    const lengths = { uncertainty: fmtLen(uncertainty), limit: fmtLen(limit) };
    return [t("anchorSetup.marksUncertain", { ...lengths, arc: Math.round(arcDeg) }), "bad"];
  }
  if (fit.reason === "small") {
    return [t("anchorSetup.marksSmall", { radius: fmtLen(fit.radius), fromBow: fmtLen(fit.fromBowM) }), "bad"];
  }
  return [t(fit.reason === "line" ? "anchorSetup.marksLine" : "anchorSetup.marksNoAccuracy"), "bad"];
}
