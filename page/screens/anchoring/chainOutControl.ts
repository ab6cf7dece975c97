// The chain let out: worked out while the boat backs down, said by the user, and corrected on a fresh anchor.

import { placeFrom } from "../../../src/anchoring/anchorPlacement.ts";
import { watchedChain } from "../../../src/anchoring/chainReach.ts";
import {
  chainForRodeM,
  chainReachM,
  circleRadiusM,
  nextChainStep,
  rollerOverGroundM,
} from "../../../src/anchoring/rodeReach.ts";
import { num, t } from "../../../src/i18n/index.ts";
import { round } from "../../../src/numbers.ts";
import { type BoatParams, hullLoaM } from "../../../src/settings/boatParams.ts";
import { fmtLen, fmtLen0 } from "../../../src/units.ts";
import { isSamePlace, judgedDistanceM } from "../../../src/watch/anchor/anchorCircle.ts";
import type { AnchorChain } from "../../../src/watch/anchor/sharedAnchor.ts";
import { radiusWords } from "../anchorConsole/radiusControl.ts";
import type { ChainOutCallbacks, ChainView } from "../anchorPanels/chainOut.ts";
import type { ChainTarget, FlowContext } from "./anchoringState.ts";

/** Chains that differ by less are one. */
const SAME_CHAIN_M = 1e-6;

/**
 * Common form of a chain that is being set and one the watch holds. A waiting `ChainTarget` fits
 * it too, so `armedChain` can return that as it is.
 */
interface ShownChain {
  readonly chain: AnchorChain;
  readonly draggedM: number;
}

function chainView(flow: FlowContext): ChainView | null {
  const params = flow.host.params();
  const shown = flow.mode === "setting" ? settingChain(flow) : armedChain(flow, params);
  // Without a shown chain, or with one of zero length, there is no view at all.
  if (!shown || !(shown.chain.m > 0)) return null;
  const { m, given } = shown.chain;
  const { chainAsk: ask } = flow;
  // `m` stays null for a chain that was worked out, while `from` carries its length either way.
  return {
    m: given ? m : null,
    from: m,
    warn: warnings(shown, params),
    confirm:
      ask && flow.mode === "anchored"
        ? t("anchorSetup.chainOutsideAsk", { dist: fmtLen(ask.boatM), radius: radiusWords(ask.radius) })
        : null,
    less: nextChainStep(m, -1, params.maxRode) < m - SAME_CHAIN_M,
    more: m < params.maxRode - SAME_CHAIN_M,
    forget: flow.mode === "setting" && given,
  };
}

function settingChain(flow: FlowContext): ShownChain | null {
  const placed = flow.placeAnchor();
  return placed && { chain: placed.chain, draggedM: placed.chain.draggedM };
}

function armedChain(flow: FlowContext, params: BoatParams): ShownChain | null {
  const { mode, watch, chainAsk } = flow;
  // A tied boat has no chain to show, even with the watch armed.
  if (mode !== "anchored" || !watch.armed || watch.state.tied) return null;
  // A chain that waits for the user's yes goes before the watch's own, so the stepper shows what
  // was asked for.
  if (chainAsk) return chainAsk;
  const chain = watch.state.chain ?? assumedChain(watch.state.swingRadius, params);
  return { chain, draggedM: placedAgain(flow, chain)?.chain.draggedM ?? 0 };
}

/** Of an anchor whose chain nobody told: what its circle would be drawn for. */
function assumedChain(radius: number, params: BoatParams): AnchorChain {
  const rollerM = params.rollerHeight;
  // With a radius of 60 m, a 12 m hull and a buffer of 8 m, 40 m of reach remain. A radius of 15 m
  // would leave -5 m: the chain becomes 0 and `chainView` shows nothing.
  const reach = radius - hullLoaM(params) - params.swingBuffer;
  const m = reach > 0 ? Math.min(chainForRodeM(reach, rollerM), params.maxRode) : 0;
  return { m, given: false, depthM: null, rollerM };
}

/** The fresh anchor as it would have been set with that chain. */
function placedAgain({ review, armedFrom, host }: FlowContext, { m, given, rollerM }: AnchorChain) {
  if (!review || !armedFrom) return null;
  // The roller height kept with the chain overrides the present setting. Null leaves the length to
  // be worked out, as with `chainSet`.
  return placeFrom(armedFrom.set, { ...host.params(), rollerHeight: rollerM }, given ? m : null);
}

function warnings({ chain, draggedM }: ShownChain, params: BoatParams): string[] {
  const { m, given, depthM, rollerM } = chain;
  const lines: string[] = [];
  if (draggedM > 0) {
    const dragged = fmtLen0(draggedM);
    const isAllOut = m >= params.maxRode - SAME_CHAIN_M;
    lines.push(
      isAllOut
        ? t("anchorSetup.draggedCapped", { rode: fmtLen0(params.maxRode), dragged })
        : t("anchorSetup.dragged", { dragged }),
    );
  }
  // Rounded before it is compared, so the warning cannot name two equal figures: 24.8 m over 5 m
  // is 4.96, counts as 5 and passes a minimum of 5.
  const scope = round(m / rollerOverGroundM(depthM, rollerM), 1);
  if (given && depthM !== null && scope < params.scope) {
    lines.push(t("anchorSetup.scopeBelowMin", { scope: num(scope), min: num(params.scope) }));
  }
  return lines;
}

/** The user says how much chain is out. */
function stepChain(flow: FlowContext, metres: number): void {
  const params = flow.host.params();
  const m = Math.min(metres, params.maxRode);
  if (!(m > 0)) return;
  // Nothing goes to the watch yet: `placeAnchor` reads `chainSet` each time it places the anchor,
  // and so does Set.
  if (flow.mode === "setting" && flow.dropPoint) {
    flow.chainSet = m;
    flow.chainOut.refresh();
    return;
  }
  const base = armedChain(flow, params);
  const target = base && chainTarget(flow, { ...base.chain, m, given: true });
  if (!target) return;
  if (staysInside(flow, target)) {
    applyChain(flow, target);
    return;
  }
  flow.chainAsk = target;
  flow.touchReview();
  flow.chainOut.refresh();
}

/** Where the anchor lies and how wide its circle is, with that chain. */
export function chainTarget(flow: FlowContext, chain: AnchorChain): ChainTarget | null {
  const { anchor, judgedFix, distance } = flow.watch.state;
  if (!anchor) return null;
  // Without a judged fix the watch's own distance is used, whichever place is asked about.
  const boatM = (at: typeof anchor | ChainTarget["anchor"]) => (judgedFix ? judgedDistanceM(at, judgedFix) : distance);
  // In the review another chain may shift the anchor as well as its radius, since it is placed
  // anew from the recorded set. Otherwise the anchor stays and only the radius changes.
  if (flow.review && flow.armedFrom) {
    const placed = placedAgain(flow, chain);
    if (!placed) return null;
    const { draggedM } = placed.chain;
    const { radius } = placed;
    return { anchor: placed.anchor, radius, chain: watchedChain(placed.chain), draggedM, boatM: boatM(placed.anchor) };
  }
  const reach = chainReachM(chain.m, rollerOverGroundM(chain.depthM, chain.rollerM));
  const { lat, lon } = anchor;
  const radius = circleRadiusM(reach, flow.host.params());
  return { anchor: { lat, lon }, radius, chain: watchedChain(chain), draggedM: 0, boatM: boatM(anchor) };
}

/** Whether the alarm has nothing to sound for: a circle that the user moved or sized stays as it is. */
function staysInside({ watch }: FlowContext, { boatM, radius }: ChainTarget): boolean {
  const { circle, judgedFix, radius: present, swingRadius } = watch.state;
  const isMoved = circle?.followsAnchor === false && judgedFix !== null;
  const distM = isMoved ? judgedDistanceM(circle, judgedFix) : boatM;
  // A present radius equal to the swing radius gives way to the new one; any other is kept. With
  // both at 50 m, a target of 40 m and the boat at 45 m, the user is asked. With a present radius
  // of 60 m she is inside, and the chain is applied at once.
  return distM <= (present === swingRadius ? radius : present);
}

export function applyChain(flow: FlowContext, { anchor: to, chain, radius }: ChainTarget): void {
  const { watch, armedFrom } = flow;
  const { anchor } = watch.state;
  // Cleared first, so the question is gone even when the watch refuses the change.
  flow.chainAsk = null;
  if (!anchor) return;
  // The move comes before the chain: if it is refused, the old chain stays with the old place.
  if (!isSamePlace(to, anchor)) {
    if (!watch.resetAt(to)) {
      flow.chainOut.refresh();
      return;
    }
    // The record has to move along, or `checkArmedFrom` would take the shifted anchor for one
    // moved by somebody else and drop it.
    if (armedFrom) flow.armedFrom = { ...armedFrom, anchor: to };
  }
  if (watch.setChain(chain, radius)) flow.touchReview();
  flow.chainOut.refresh();
}

/** The stepper's presses. `flow`: the stepper is made before it. */
export function chainOutOf(flow: () => FlowContext | null): ChainOutCallbacks {
  const withFlow = (run: (flow: FlowContext) => void) => {
    const now = flow();
    if (now) run(now);
  };
  return {
    view: () => {
      const now = flow();
      return now && chainView(now);
    },
    maxRodeM: () => flow()?.host.params().maxRode ?? 0,
    onStep: (metres) => withFlow((now) => stepChain(now, metres)),
    onForget: () =>
      withFlow((now) => {
        // The next placing works the length out again.
        now.chainSet = null;
        now.chainOut.refresh();
      }),
    // The question may have been withdrawn meanwhile, for instance because the anchor was raised;
    // then a yes does nothing.
    onConfirm: () => withFlow((now) => now.chainAsk && applyChain(now, now.chainAsk)),
  };
}
