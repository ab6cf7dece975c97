/*
 * Checks what a shown plan turns into on the map, and how a long name is cut. One made plan, a way
 * a, b, c with a detour from b over m, is fed to routeFeatures, and drawn strips the result down
 * to the properties, so the expectations read as rows of values. Order counts in those rows: legs
 * and stops come out in the order of the plan's own lists.
 */
import { expect, test } from "vitest";
import { plans } from "../../../src/i18n/en/plans.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { linearGraph } from "../../../src/route/planEdits.ts";
import { type RouteStop, staleLeg } from "../../../src/route/planRecord.ts";
import { madePlan } from "../../../test/made/madePlan.ts";
import type { RouteView } from "../../model/routes/routeView.ts";
import { routeFeatures } from "./routeFeatures.ts";
import { cutToWidth } from "./routeImages.ts";

useEnglish([plans]);

const stop = (id: string, lon: number, name = ""): RouteStop => ({ id, name, lat: 38, lon });
const STOPS = [stop("a", 20), stop("b", 20.1, "Kastos"), stop("c", 20.2), stop("m", 20.15, "Kioni")];
/**
 * m stays out of the line, so it has no number on the way and its index is -1.
 */
const LINE = linearGraph(STOPS.slice(0, 3));
/** From b there is another way to c, over m. */
const PLAN = madePlan({
  ...{ ...LINE, stops: STOPS },
  legs: [staleLeg("a", "b"), { from: "b", to: "c" }, { from: "b", to: "m" }, { from: "m", to: "c" }],
});
/**
 * Target 2 is the index of c: a and b are passed, and the leg that ends at 2 is the next one.
 */
const VIEW: RouteView = { route: PLAN, target: 2, editing: false, selectedId: "a" };

const drawn = (view: RouteView, touching?: string) =>
  routeFeatures(view, "day", touching).map(({ properties }) => properties ?? {});

test("a followed plan tells what is done, what comes next, and what stands beside the way", () => {
  const all = drawn(VIEW);
  const legs = all.filter(({ kind }) => kind === "leg");
  expect(legs.map(({ from, to, i, done, alternate, unchecked }) => [from, to, i, done, alternate, unchecked])).toEqual([
    ["a", "b", 1, true, false, true],
    ["b", "c", 2, false, false, false],
    ["b", "m", -1, false, true, false],
    ["m", "c", -1, false, true, false],
  ]);
  // Two legs are alternates but one label stands: b to m leaves the way, while m to c starts
  // beside it.
  expect(all.filter(({ kind }) => kind === "alternate")).toHaveLength(1);
  expect(all.filter(({ kind }) => kind === "active")).toHaveLength(1);
  const points = all.filter(({ kind }) => kind === "wpt");
  expect(points.map(({ img, nameImg, passed }) => [img, nameImg, passed])).toEqual([
    ["route-img|dot|day|picked|1|", undefined, true],
    ["route-img|dot|day|plain|2|fork", "route-img|name|day|Kastos", true],
    ["route-img|dot|day|target|3|", undefined, false],
    ["route-img|dot|day|plain||", `route-img|name|day|${encodeURIComponent("Alternate · Kioni")}`, false],
  ]);
});

test("a dragged waypoint draws its own legs alone, and every feature has an id of its own", () => {
  // Without a target there is no highlight, so just the leg a to b and the stop a remain.
  const touched = drawn({ ...VIEW, target: null }, "a");
  expect(touched.map(({ kind, preview }) => [kind, preview])).toEqual([
    ["leg", true],
    ["wpt", undefined],
  ]);
  const ids = routeFeatures(VIEW, "day").map(({ id }) => id);
  expect(new Set(ids).size).toBe(ids.length);
});

test("a name too wide loses whole characters", () => {
  const width = (text: string) => [...text].length * 10;
  expect(cutToWidth("Kastos", 60, width)).toBe("Kastos");
  // Seven characters measure 70. With the "…" six still measure 70 and five measure 60, which
  // fits.
  expect(cutToWidth("⛵⛵🏝🏝🏝⛵⛵", 60, width)).toBe("⛵⛵🏝🏝🏝…");
});
