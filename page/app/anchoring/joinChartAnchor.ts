// Joins the anchoring with the chart: what it draws there, what is dragged there, and what the chart says of the water.
import type { LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { anchorPictureOf } from "../../chart/anchor/anchorOverlay.ts";
import { DropPreview } from "../../chart/anchor/dropPreview.ts";
import { SwingHeatChoice } from "../../chart/anchor/swingHeatChoice.ts";
import { chartDepthProbe } from "../../chart/compute/depthProbes.ts";
import { heatTool } from "../../chart/compute/heatTool.ts";
import { project } from "../../chart/map/project.ts";
import { iconElement } from "../../elements/icon.ts";
import { reworded } from "../../elements/view.ts";
import { sourceFixMark } from "../../model/anchor/sourceFixMark.ts";
import { crewFixes, sourceName } from "../../model/position/sourceChoices.ts";
import { newTideLookup } from "../../model/tide/newTideLookup.ts";
import { tideTimeOf } from "../../model/tide/tideTime.ts";
import { joinSpot } from "../chart/joinSpot.ts";
import type { ChartScreen } from "../pageParts.ts";
import { joinAnchoring } from "./joinAnchoring.ts";

/**
 * Builds the swing heat, the tide lookup and the anchoring, and connects them to the chart's
 * drags, taps, frame steps and menus. The callbacks handed to the heat and the tide use `flow`,
 * `placing` and `console`, which exist only once joinAnchoring has returned, so none of them may
 * run before that. From then on the watch's state flows out to the anchor's picture and the heat,
 * while drags and taps flow back to placing or to the stern-to tool.
 */
export function joinChartAnchor(screen: ChartScreen): void {
  const { anchor, boat, chart, compute, positions, settings } = screen;
  const { core } = screen.watch;
  const heat = new SwingHeatChoice({
    anchor,
    command: (command) => core.command(command),
    offer: (sources) => console.show({ heat: sources }),
    // The boat's GPS has no substitute: an answer that is not ok gives null. A mate whom crewFixes
    // does not list falls through to this device's own position, and `device` is then null instead
    // of the mate's id.
    placeOf: ({ key, by }, now) => {
      if (key === "boat") {
        const answer = flow.host.boatGps(now);
        return answer.ok ? { ...answer.fix, device: null } : null;
      }
      const mate = crewFixes(positions, now).find(({ id }) => id === by);
      if (mate) return { lat: mate.lat, lon: mate.lon, time: mate.fixAt, device: by };
      const own = positions.own();
      return own && { lat: own.lat, lon: own.lon, time: own.time, device: null };
    },
  });
  const tide = newTideLookup(compute.tides, () => placing.proposal.requestDepth());
  const { watch, placing, flow, console, sternTo } = joinAnchoring(screen, {
    overlay: anchor,
    spot: {
      tide,
      tideMs: tideTimeOf(core),
      probe: (at, state, answer) => compute.probeAnchor(at, state, answer, () => placing.proposal.requestDepth()),
      cancelProbe: () => compute.cancelAnchorProbe(),
    },
    chartDepthM: () => boat.chartDepthM,
    openTide: (at) => screen.tide.open(at),
    endHostTask: () => {
      if (screen.chartTools.measure?.mode) screen.chartTools.measure.close();
      screen.chartTools.spot?.hide();
    },
    chartDepthAt: (at, hear) => chartDepthProbe(compute.probes, "drop", at, null, hear),
    swingHeat: heat.callbacks,
  });
  // Every handle but "radius" moves the anchor, and only the anchor is told whether the drag has
  // ended.
  anchor.drags.add(({ handle, at, isEnd }) => {
    if (handle === "radius") placing.radiusDragged(at);
    else placing.anchorDragged(at, isEnd);
  });

  const show = () => {
    anchor.setAnchorViz(anchorPictureOf(watch.state, watch.track));
    anchor.setSourceMark(sourceFixMark(watch.state, (source) => sourceName(positions, source)));
  };
  // `show` reads the watch afresh on each call, so these three triggers may come in any order.
  watch.onChange(show);
  reworded.add(show);
  chart.onReady(show);

  screen.layout.mount(
    "rail",
    heatTool(settings, compute.requests, () => watch.armed),
    "anchorages",
  );

  core.onWatchState(({ swing }) => heat.take(swing ?? null));
  screen.frameSteps.push(heat);
  // The comparison is strict: a quietAt of 5000 is the next change at 4000, but at 5000 it gives
  // infinity, so a moment already reached is not announced again.
  screen.nextChanges.push((now) => (heat.quietAt > now ? heat.quietAt : Number.POSITIVE_INFINITY));

  const isAnchoring = () => flow.isPlacing || flow.mode === "anchoring" || flow.mode === "setting";
  screen.occupied.push(isAnchoring);
  const nothing = () => {};
  // Whoever places the anchor or a mark drags pins: a tap beside them opens nothing.
  chart.tapOrder.add("work", ({ at }) => {
    // Asked before placing, so the stern-to tool gets its taps even while an anchor is being
    // placed.
    if (sternTo.takesTaps) return () => sternTo.tap(at);
    return flow.isPlacing ? nothing : null;
  });
  chart.tapOrder.add("anchor", ({ point }) => (anchor.isAt(point) ? nothing : null));
  joinSpot(screen, () => screen.form.isOpen || isAnchoring());

  // Narrower than isAnchoring: there is no preview in the mode "setting", nor while the anchor is
  // being placed.
  const isWanted = () => flow.mode === "anchoring" && !flow.isPlacing;
  screen.frameSteps.push(
    new DropPreview({
      ...{ chart, boat, isWanted },
      tell: (facts) => console.show(facts),
      params: () => settings.params,
      // A drop depth from any other source counts as none here, so that it can't pass for a
      // sounded one.
      soundedM: (at) => {
        const depth = flow.host.dropDepth(at);
        return depth?.from === "sounder" ? depth.depthM : null;
      },
    }),
  );
  // The test is made in the chart's projected points, and `project` takes the longitude first.
  const isOnBoat = (at: LatLon) => screen.vessel.isAt(project(chart.map, at.lon, at.lat));
  screen.menuEntries.push((at) => placing.anchorMenuItems(at, isOnBoat(at)));
  const openTide = (at: LatLon) => screen.tide.open(isOnBoat(at) ? "boat" : at);
  screen.spotActions.push((at) => [{ label: t("readout.tide"), icon: iconElement("tide"), run: () => openTide(at) }]);
}
