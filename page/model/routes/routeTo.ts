// The plan from the boat to a place: one that nobody touched since is made anew instead of another one beside it.
import type { LatLon } from "../../../src/geo.ts";
import { wrapLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import { SHALLOW_ID } from "../../../src/route/activePath.ts";
import { linearGraph } from "../../../src/route/planEdits.ts";
import { cutText, PLAN_NAME_MAX, type Plan } from "../../../src/route/planRecord.ts";
import type { DeviceTexts } from "../../platform/deviceTexts.ts";
import { timeId } from "../../run/timeId.ts";
import type { NamedSpot } from "../chartMenuEntry.ts";
import type { RoutesController } from "./routesController.ts";

const LAST_KEY = "quillomarn:last-route-to";

type Routes = Pick<RoutesController, "editing" | "endEdit"> & {
  readonly store: Pick<RoutesController["store"], "plan" | "put">;
  readonly following: Pick<RoutesController["following"], "plan">;
};

export function planRouteTo(
  routes: Routes,
  texts: DeviceTexts,
  boat: LatLon,
  { name, lat, lon }: NamedSpot,
): Plan | undefined {
  // Looked up before `put`, which gives the plan a new `updatedAt` that the old note would not
  // match.
  const before = untouched(routes, texts);
  // The new graph has new stop ids, so an editing that went on would hold on to stops that are
  // gone.
  if (before && routes.editing?.planId === before.id) routes.endEdit();
  const now = Date.now();
  const stop = (at: LatLon) => ({ id: timeId(), name: "", lat: at.lat, lon: wrapLon(at.lon) });
  const plan = routes.store.put({
    id: before?.id ?? timeId(),
    name: cutText(t("plans.toName", { name }), PLAN_NAME_MAX),
    graph: linearGraph([stop(boat), stop({ lat, lon })]),
    notes: "",
    source: "user",
    createdAt: before?.createdAt ?? now,
    updatedAt: now,
  });
  if (plan) noteRouteTo(texts, plan);
  return plan;
}

/** Its way was found. Whoever moved or named something meanwhile has made it their own. */
export function noteFoundWay(texts: DeviceTexts, made: Plan, plan: Plan | undefined): void {
  // Stops whose id begins with SHALLOW_ID are left out, so a way through a, such a stop and b
  // still equals a and b. Of the graph only the stops count, with their order, ids, names and
  // places.
  const ownOf = ({ name, notes, graph }: Plan) =>
    JSON.stringify([name, notes, graph.stops.filter(({ id }) => !id.startsWith(SHALLOW_ID))]);
  if (plan && ownOf(plan) === ownOf(made)) noteRouteTo(texts, plan);
}

/** As it stands now it is still the app's own. */
function noteRouteTo(texts: DeviceTexts, { id, updatedAt }: Plan): void {
  // There is one note, so a newer route takes the place of the older and the older plan is not
  // made anew again.
  texts.setItem(LAST_KEY, JSON.stringify({ id, updatedAt }));
}

function untouched({ store, following }: Routes, texts: DeviceTexts): Plan | undefined {
  const last = parseJson(texts.getItem(LAST_KEY) ?? "");
  if (!isRecord(last) || typeof last.id !== "string") return undefined;
  const plan = store.plan(last.id);
  // An edit shows as another `updatedAt`. The followed plan is spared, so that she is not suddenly
  // led elsewhere. If the plan was removed, the result is undefined whichever way the comparison
  // goes.
  return plan?.updatedAt === last.updatedAt && plan !== following.plan ? plan : undefined;
}
