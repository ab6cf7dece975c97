// The ways to put an anchor or its circle where it is known to lie, and how the chart leads to them.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { iconElement } from "../../elements/icon.ts";
import type { SpotServices } from "../../model/anchor/proposalDepth.ts";
import type { ChartMenuEntry } from "../../model/chartMenuEntry.ts";
import { MoveBar } from "../anchorPanels/moveBar.ts";
import { AnchorBearing } from "./anchorBearing.ts";
import type { FlowContext } from "./anchoringState.ts";
import { AnchorMarks } from "./anchorMarks.ts";
import { AnchorProposal } from "./anchorProposal.ts";
import { CircleMove } from "./circleMove.ts";

export interface PlacingOptions extends SpotServices {
  /** Opens the tide's card for the boat or for a place; without it the menu does not offer it. */
  readonly openTide?: (at: LatLon | "boat") => void;
}

export class PlacingByHand {
  readonly proposal: AnchorProposal;
  readonly move: CircleMove;
  private readonly marks: AnchorMarks;
  private readonly bearing: AnchorBearing;
  private readonly flow: FlowContext;
  private readonly options: PlacingOptions;
  /** Where the anchor was proposed when another way to place it was chosen. */
  private left: LatLon | null = null;

  constructor(flow: FlowContext, options: PlacingOptions) {
    this.flow = flow;
    this.options = options;
    const bar = new MoveBar({
      onConfirm: () => (this.move.isOpen ? this.move.confirm() : this.proposal.confirm()),
      onCancel: () => (this.move.isOpen ? this.move.leave() : this.proposal.leave()),
      onReset: () => this.move.reset(),
      onBearing: () => this.otherWay(() => this.bearing.enter()),
      onMarks: () => this.otherWay(() => this.marks.enter()),
    });
    this.proposal = new AnchorProposal(flow, bar, options);
    this.move = new CircleMove(flow, bar);
    const propose = this.proposal.enter.bind(this.proposal);
    const back = () => this.placeOnChart(this.left);
    this.marks = new AnchorMarks(flow, propose, back);
    this.bearing = new AnchorBearing(flow, propose, back);
  }

  private otherWay(enter: () => void): void {
    this.left = this.proposal.state?.candidate ?? null;
    enter();
  }

  /** At a place, or where the boat is, or in the middle of the chart. */
  placeOnChart(at: LatLon | null = null): void {
    const { flow } = this;
    flow.discardFolded();
    flow.source = flow.heardSource();
    const { lat, lon } = at ?? flow.boatPlace() ?? flow.camera.centre;
    this.proposal.enter({ lat, lon });
  }

  /** The chart's menu: a new anchor, or the circle of the one that is down. */
  proposeAnchorAt(at: LatLon): void {
    if (this.flow.watch.armed) this.move.enter(at);
    else if (this.proposal.isOpen) this.proposal.enter(at);
    else this.placeOnChart(at);
  }

  /** The anchor, or the circle's middle, was dragged there. */
  anchorDragged(at: LatLon, isEnd: boolean): void {
    if (this.move.isOpen) this.move.moveTo(at);
    else this.proposal.moveTo(at, isEnd);
  }

  radiusDragged(at: LatLon): void {
    this.proposal.moveHandle(at);
  }

  /** What the chart's menu offers at a point. */
  anchorMenuItems(at: LatLon, isOnBoat: boolean): readonly ChartMenuEntry[] {
    const { flow, options } = this;
    const { openTide } = options;
    const items: ChartMenuEntry[] = [];
    // While an anchor is on its way to the watch there is neither one to move nor a second one to set.
    if (flow.watch.arming === null) {
      const label = t(flow.watch.armed ? "chart.menu.moveCircle" : "chart.menu.setAnchor");
      items.push({ label, icon: iconElement("anchor"), run: () => this.proposeAnchorAt(at) });
    }
    if (openTide) {
      const label = t(isOnBoat ? "chart.menu.tideAtBoat" : "chart.menu.tideHere");
      items.push({ label, icon: iconElement("tide"), run: () => openTide(isOnBoat ? "boat" : at) });
    }
    return items;
  }
}
