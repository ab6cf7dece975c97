// Joins the search for ways through charted depth: its worker, the boat that it is for, and the chart that shows it.

import { manifestVersion } from "../../../src/data/bathymetry/registryVersion.ts";
import { hullBeamM } from "../../../src/hullBeam.ts";
import { ASSUMED_LOA_M, keelDraftM } from "../../../src/settings/boatParams.ts";
import { tideForStay } from "../../../src/tide/tideFacts.ts";
import { publishForDebugging } from "../../chart/map/debugChip.ts";
import type { RouteLayer } from "../../chart/routes/routeLayer.ts";
import { AutoRouteClient } from "../../model/routes/autoRouteClient.ts";
import { type Datum, PlanRouting, type RoutingBoat } from "../../model/routes/planRouting.ts";
import type { RoutesController } from "../../model/routes/routesController.ts";
import { workerName } from "../../start/earlyChart.ts";
import type { ChartScreen } from "../pageParts.ts";

/**
 * Builds the search for routes out of a worker client, the boat as the settings describe it and a
 * lookup of the tide at a place, and hands back the PlanRouting that holds them together. The
 * worker gets its chart data through a message port that is passed on to the compute worker, so
 * the two are linked without the page in between. Changed settings and changed charts both make
 * the routing look again.
 */
const CLIENT = "route";
const NO_TIDE: Datum = { z0: 0, datum: null };

export function joinRouting(screen: ChartScreen, routes: RoutesController, layer: RouteLayer): PlanRouting {
  const { workers, settings, compute } = screen;
  const client = new AutoRouteClient({
    start: () =>
      new Worker(new URL("../../../workers/autoRoute/autoRouteWorker.ts", import.meta.url), {
        type: "module",
        name: workerName("auto route"),
      }),
    // The port stands in the transfer list as well, so it moves to the compute worker and is of no
    // use on this side afterwards. A call without a port ends the link, under the same client name
    // that began it.
    data: (port) => {
      if (port) workers.compute.post({ type: "chart-data-port", port, client: CLIENT }, [port]);
      else workers.compute.post({ type: "chart-data-port-end", client: CLIENT });
    },
  });
  // A restarted compute worker holds none of the ports that its forerunner was given, so the
  // client must hear that its link is gone.
  workers.compute.onRestart(() => client.lose());
  publishForDebugging({ routeStats: () => client.stats() });
  // A function and not a value: each call reads the settings as they are then. The beam is derived
  // from the length, so where no length is set both rest on the assumed one. Only a draft of null
  // marks the boat as assumed; a draft of 0 does not.
  const boat = (): RoutingBoat => {
    const { draft, alarmUkc, waterLevel, loa } = settings.params;
    const length = loa ?? ASSUMED_LOA_M;
    return {
      ...{ draft: keelDraftM(settings.params), ukc: alarmUkc, level: waterLevel, loa: length, beam: hullBeamM(length) },
      ...(draft === null && { assumed: true }),
    };
  };
  const routing = new PlanRouting({
    ...{ routes, client, boat },
    // Without a tide model the place counts as tideless and gets a z0 of 0 with no datum. A model
    // whose tide is still unknown throws instead, so that a missing answer is never taken for that
    // 0.
    datumAt: async ({ lon, lat }, signal) => {
      const model = await compute.tides.modelAt(lon, lat, signal);
      const tide = model ? tideForStay(model, Date.now(), 1) : null;
      if (tide?.state === "unknown") throw new Error("the tide is not known");
      return tide?.state === "known" ? { z0: tide.z0, datum: tide.datum } : NO_TIDE;
    },
    release: () => compute.charts && manifestVersion(compute.charts),
    preview: (shown) => layer.setPreview(shown),
  });
  settings.onChange(() => routing.look());
  compute.chartsChanged.add(() => routing.look());
  return routing;
}
