/*
 * Plays the map to a TileRetry: events are handed straight to the listeners it registered, and
 * fake timers let its waiting retry run. What it reports about the source is gathered after each
 * answer.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { TileRetry } from "./tileRetry.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // The constructor listens for "online" on window, which a bare EventTarget can serve.
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("navigator", { onLine: true });
  vi.spyOn(console, "error").mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("a source fails from its first lost tile until all of them have come", () => {
  const hearers = new Map<string, (event: object) => void>();
  const tiles = new Map<string, { state: string }>();
  const source = { getTileByID: (key: string) => tiles.get(key), _removeTile: (key: string) => tiles.delete(key) };
  const map = {
    on: (name: string, hear: (event: object) => void) => hearers.set(name, hear),
    style: { tileManagers: { imagery: source } },
    // The retry has removed the errored tile by now; this puts it back as one under way.
    _update: () => void tiles.set("a", { state: "loading" }),
  };
  const told: boolean[] = [];
  new TileRetry(map as unknown as MapRenderer, {
    isReady: () => true,
    failing: (_, isFailing) => told.push(isFailing),
  });
  const answer = (state: "errored" | "loaded") => {
    tiles.set("a", { state });
    const tile = { tileID: { key: "a" } };
    if (state === "errored") hearers.get("error")?.({ error: new Error("no answer"), sourceId: "imagery", tile });
    else hearers.get("sourcedata")?.({ sourceId: "imagery", tile });
    // A minute is the cap that TileRetry gives to backoffMs.
    vi.advanceTimersByTime(state === "errored" ? 60_000 : 0);
    // Emptying the list leaves each answer with only its own reports, so the second failure yields
    // none.
    return told.splice(0);
  };
  expect([answer("errored"), answer("errored"), answer("loaded")]).toEqual([[true], [], [false]]);
});
