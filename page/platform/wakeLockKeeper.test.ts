/*
 * Runs a `WakeLockKeeper` against a stubbed document, window and navigator, so that each test
 * decides on visibility, refusals and releases. `beforeEach` renews the locks and the refusal, but
 * `page` and `view` last for the whole file: keepers of earlier tests still hear their events, and
 * stay quiet only because those tests end with no reason set.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { WakeLockKeeper, type WakeLockStatus } from "./wakeLockKeeper.ts";

class MadeLock extends EventTarget {
  released = false;
  /**
   * Runs to its end without awaiting, so `released` is true as soon as the call returns.
   */
  async release(): Promise<void> {
    this.released = true;
    this.dispatchEvent(new Event("release"));
  }
}

const page = Object.assign(new EventTarget(), { visibilityState: "visible" });
const view = new EventTarget();
let locks: MadeLock[];
let refuses: boolean;
/**
 * A timer comes after the promise steps that wait by now, so a request has been answered and dealt
 * with.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  locks = [];
  refuses = false;
  page.visibilityState = "visible";
  vi.stubGlobal("document", page);
  vi.stubGlobal("window", view);
  const request = async () => {
    if (refuses) throw new Error("not now");
    const lock = new MadeLock();
    locks.push(lock);
    return lock;
  };
  vi.stubGlobal("navigator", { wakeLock: { request } });
});

function made(): { keeper: WakeLockKeeper; told: WakeLockStatus[] } {
  const keeper = new WakeLockKeeper();
  const told: WakeLockStatus[] = [];
  keeper.onChange((status) => told.push(status));
  return { keeper, told };
}

const turn = async (visibilityState: string) => {
  page.visibilityState = visibilityState;
  // The page already counts as hidden here, so the keeper that hears the release stands at
  // "hidden" instead of asking again.
  if (visibilityState === "hidden") await locks.at(-1)?.release();
  page.dispatchEvent(new Event("visibilitychange"));
  await settled();
};

test("the screen stays on while one needs it, also after the page was away", async () => {
  const { keeper, told } = made();
  keeper.set("anchor-watch", true);
  // Repeating a reason changes nothing: `told` gets one "pending" from both calls.
  keeper.set("anchor-watch", true);
  await settled();
  await turn("hidden");
  await turn("visible");
  keeper.set("crew-camera", true);
  keeper.set("anchor-watch", false);
  expect(locks.map(({ released }) => released)).toEqual([true, false]);
  keeper.set("crew-camera", false);
  expect(locks.map(({ released }) => released)).toEqual([true, true]);
  expect(told).toEqual(["pending", "held", "hidden", "pending", "held", "off"]);
});

test("one that comes when nobody needs it any more is given back", async () => {
  const { keeper } = made();
  keeper.set("anchor-watch", true);
  keeper.set("anchor-watch", false);
  // The lock arrives with no reason left, and the sync after it gives it back.
  await settled();
  expect([locks[0]?.released, keeper.status]).toEqual([true, "off"]);
});

test("a refusal stands until a touch changes the browser's mind; a browser that cannot is not asked", async () => {
  const { keeper, told } = made();
  refuses = true;
  keeper.set("anchor-watch", true);
  await settled();
  refuses = false;
  view.dispatchEvent(new Event("pointerdown"));
  await settled();
  // No second "pending": a retry after a refusal keeps "denied" until it is answered.
  expect(told).toEqual(["pending", "denied", "held"]);
  vi.stubGlobal("navigator", {});
  const other = made();
  other.keeper.set("anchor-watch", true);
  expect(other.told).toEqual(["unsupported"]);
});
