/*
 * Checks that the made-up plans for looking at the screens pass parsePlan unchanged or at least as
 * valid, in each variant. The last test puts such a plan into a PlanStore as its fixture, then
 * edits it through the usual put and looks at the list and the database.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { plans as words } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { parsePlan } from "../../../src/route/planRecord.ts";
import type { SyncBackend } from "../../../storage/sync/recordPull.ts";
import { layoutFollow, layoutStopPlan } from "./layoutPlan.ts";
import { openPlanDb, PlanStore } from "./planStore.ts";

useEnglish([words]);

const AT = { lat: 38.5, lon: 20.7 };

test.each(["", "long", "shallow", "wide"])("the followed plan for looking at the screens is one: %j", (variant) => {
  const { plan, readout } = layoutFollow(AT, variant, 0);
  expect(parsePlan(plan)).toEqual(plan);
  // Only the "shallow" variant gives the leg a shallow stretch, so only there may the line have
  // text.
  expect(readout.shallow !== "").toBe(variant === "shallow");
});

test.each(["", "long", "note", "fork"])("so is the one whose waypoint is shown: %j", (variant) => {
  expect(parsePlan(layoutStopPlan(AT, variant))).toBeDefined();
});

test("it is found and can be edited, but stands in no list and is never stored", async () => {
  const db = openPlanDb("fixture");
  const plans = new PlanStore({ client: {} as SyncBackend, store: db });
  const plan = layoutStopPlan(AT, "");
  plans.setFixture(plan);
  // Has the fixture's id, so the store changes the plan it holds as fixture and writes no row.
  plans.put({ ...plan, name: "Another" });
  expect(plans.plan(plan.id)?.name).toBe("Another");
  expect(plans.plans).toEqual([]);
  expect(await db.transact((rows) => ({ result: rows.size }))).toBe(0);
  plans.close();
});
