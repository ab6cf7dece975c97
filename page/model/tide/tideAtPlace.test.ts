/*
 * Checks what a tide card shows while its tide and its name are read, once they arrive, and after
 * a read fails. `placeWith` builds a `TideAtPlace` from two functions that the test supplies.
 * `open` starts both reads, and moving the fake clock lets their callbacks and retry timers run
 * before `data` and `name` are compared.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import type { NearestName } from "../search/namesNear.ts";
import { TideAtPlace } from "./tideAtPlace.ts";

const NOW = Date.UTC(2026, 5, 1, 12, 3);
const SPOT = { lat: 46.8, lon: -30 };
const MODEL: TideModel = {
  ...{ kind: "harmonic", z0: 2, datum: "LAT", origin: null, obtainedAt: NOW - 400 * 86_400_000 },
  cons: [{ name: "M2", H: 1.5, g: 0, nodal: "year" }],
};

describe("the tide at a place", () => {
  beforeEach(() => void vi.useFakeTimers({ now: NOW }));
  afterEach(() => void vi.useRealTimers());

  const placeWith = (model: () => Promise<TideModel | null>, nearest: () => Promise<NearestName>) =>
    new TideAtPlace({ boat: () => SPOT, now: Date.now, model, nearest, changed: () => {} });

  it("is a curve from three hours ago to two days ahead, and goes on with the time", async () => {
    const near = { name: "West Bay", m: 900 };
    const tide = placeWith(
      async () => MODEL,
      async () => ({ near, partial: false }),
    );
    tide.open("boat");
    expect([tide.data.kind, tide.name]).toEqual(["loading", "At the boat"]);
    await vi.advanceTimersByTimeAsync(0);
    const { data } = tide;
    if (data.kind !== "curve") throw new Error(data.kind);
    expect(tide.name).toBe("At the boat · West Bay");
    // The window starts on a ten-minute step: 12:03 less three hours is 09:03, cut to 09:00. It
    // ends 51 hours after that, at 12:00 two days ahead.
    expect(data.points[0]?.t).toBe(Date.UTC(2026, 5, 1, 9));
    expect(data.points.at(-1)?.t).toBe(Date.UTC(2026, 5, 3, 12));
    expect(data.extremes.map(({ kind }) => kind).join()).toMatch(/^(high,low,?|low,high,?)+/);
    expect(Math.round(data.staleDays)).toBe(400);
    await vi.advanceTimersByTimeAsync(600_000);
    // The window now starts at 09:10, so the curve is made anew. Within the same ten minutes
    // `refresh` would keep the old one.
    tide.refresh();
    expect(tide.data).toMatchObject({ points: { 0: { t: Date.UTC(2026, 5, 1, 9, 10) } } });
  });

  it("tries again where the tide or the names could not be read", async () => {
    const model = vi.fn(async () => MODEL).mockRejectedValueOnce(new Error("no network"));
    const nearest = vi.fn(async () => ({ near: { name: "Skerrow", m: 4000 }, partial: false }));
    nearest.mockRejectedValueOnce(new Error("no network"));
    const tide = placeWith(model, nearest);
    tide.open(SPOT);
    const position = tide.name;
    await vi.advanceTimersByTimeAsync(0);
    expect([tide.data.kind, tide.name]).toEqual(["failed", position]);
    // Tide and name have a timer of their own, both of 15 s. The name found is 4000 m off, more
    // than a nautical mile, hence "near".
    await vi.advanceTimersByTimeAsync(15_000);
    expect([tide.data.kind, tide.name]).toEqual(["curve", "near Skerrow"]);
  });

  it("keeps what it showed when it is closed while the tide is read", async () => {
    const tide = placeWith(
      async () => MODEL,
      async () => ({ near: null, partial: false }),
    );
    tide.open(SPOT);
    tide.close();
    // `close` aborts the read and its answer then counts as late, so nothing replaces `loading`.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(tide.data.kind).toBe("loading");
  });

  it.each<[string, TideModel | null]>([
    ["none", null],
    ["envelope", { kind: "uk-envelope", z0: 3 }],
  ])("says why there is no curve: %s", async (kind, model) => {
    const tide = placeWith(
      async () => model,
      async () => ({ near: null, partial: false }),
    );
    tide.open(SPOT);
    await vi.advanceTimersByTimeAsync(0);
    expect(tide.data.kind).toBe(kind);
  });
});
