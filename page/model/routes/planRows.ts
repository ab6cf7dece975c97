// Plans as this device keeps them and as the account's table holds them.
import { stableStringify } from "../../../src/canonicalText.ts";
import { t } from "../../../src/i18n/index.ts";
import { isRecord, parseJson } from "../../../src/json.ts";
import { SHALLOW_ID } from "../../../src/route/activePath.ts";
import { migratePlan } from "../../../src/route/legacyPlan.ts";
import { emptyGraph, PLAN_NAME_MAX, type Plan, type RouteStop } from "../../../src/route/planRecord.ts";
import type { SyncedRecord } from "../../../src/sync/recordMerge.ts";
import type { RecordKind } from "../../../storage/sync/recordSync.ts";
import { otherVersion } from "../records/otherVersion.ts";
import { timeOfServer } from "../records/storedRow.ts";

export interface PlanRow extends Plan, SyncedRecord {}

function planOfServer(row: unknown): PlanRow | undefined {
  if (!isRecord(row)) return undefined;
  const { id, name, notes, source } = row;
  const updatedAt = timeOfServer(row.updated_at);
  const createdAt = timeOfServer(row.created_at) ?? updatedAt;
  const deleted = row.deleted === true;
  // Of a deleted plan only its id counts: what it held must not keep it alive here.
  const graph = deleted ? emptyGraph() : typeof row.graph === "string" ? parseJson(row.graph) : row.graph;
  const given = { id, name: name ?? "", notes: notes ?? "", source: source ?? "user", createdAt, updatedAt };
  const old = isRecord(graph) && Array.isArray(graph.points) ? { points: graph.points, legs: graph.legs } : { graph };
  const plan = migratePlan({ ...given, ...old });
  return plan && { ...plan, deleted, dirty: false, owner: null, base: null };
}

const isOwnAlternate = (stopId: string): boolean => stopId.startsWith(SHALLOW_ID);

/**
 * What the user made of it. The ways of its legs, and alternates over the shallows, each device finds for itself: two that
 * did so at once have not changed the plan.
 */
function contentOf({ name, notes, source, graph: { start, stops, legs, choices } }: PlanRow): string {
  const worded = ({ name: named, note, arrive, depart }: RouteStop) =>
    named !== t("plans.shallowWay") || note || arrive || depart ? [{ named, note, arrive, depart }] : [];
  return stableStringify({
    ...{ name, notes, source, start },
    stops: stops.filter(({ id }) => !isOwnAlternate(id)),
    alternates: stops.filter(({ id }) => isOwnAlternate(id)).flatMap(worded),
    legs: legs.filter(({ from, to }) => ![from, to].some(isOwnAlternate)).map(({ from, to }) => [from, to]),
    choices: Object.entries(choices)
      .filter(([from]) => !isOwnAlternate(from))
      .map(([from, to]) => [from, isOwnAlternate(to) ? SHALLOW_ID : to])
      .sort(),
  });
}

export const PLAN_RECORDS: RecordKind<PlanRow> = {
  table: "plans",
  columns: ["id", "name", "graph", "notes", "source", "created_at", "updated_at", "deleted", "server_updated_at"],
  fromRow: planOfServer,
  toRow: ({ id, name, graph, notes, source, createdAt, updatedAt, deleted }, user_id) => ({
    ...{ id, user_id, name, graph, notes, source, deleted },
    created_at: new Date(createdAt).toISOString(),
    updated_at: new Date(updatedAt).toISOString(),
  }),
  isSame: (a, b) => contentOf(a) === contentOf(b),
  copy: (row) =>
    otherVersion(row, row.name || t("plans.unnamedPlan"), (name) => t("plans.otherVersion", { name }), PLAN_NAME_MAX),
};
