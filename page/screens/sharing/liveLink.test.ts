/*
 * Runs the live link from both ends against a made backend: LiveLinkSection makes and cancels
 * links as a signed-in person, and WatchedBoat follows the boat with nothing but the link's token.
 * The setup below claims the boat for two people and saves one position with its track, and the
 * first test builds on it. Later tests use calls of their own where an answer has to fail or to
 * come at an awkward moment.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it, vi } from "vitest";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { madeCall } from "../../../test/made/madeCall.ts";
import { said } from "../../../test/made/said.ts";
import { BackendError } from "../../backend/backendError.ts";
import { WatchedBoat } from "../../model/boats/watchedBoat.ts";
import { LiveLinkSection } from "./liveLinkSection.ts";

vi.stubGlobal("matchMedia", () => ({ matches: false }));

/**
 * The backend's clock stands still at this moment, and the fixes are timed from it. The section
 * itself reads the real clock.
 */
const NOON = Date.parse("2026-05-01T12:00:00Z");
const { ann, ben, nobody } = await madeBackend({ now: () => NOON });

/**
 * The boat is the same for whoever asks; only the account and the call differ, so a difference in
 * the outcome comes from the person's rights.
 */
const sectionOf = (person: MadePerson, call = madeCall(person)) =>
  new LiveLinkSection(
    call,
    () => ({ account: person.id, vessel: "v1", name: "Gannet", start: null }),
    () => {},
  );

/**
 * The device's letter is repeated to twelve characters, so "a" and "b" make two devices on the
 * same boat.
 */
const seat = (device: string) => ({
  p_vessel: "v1",
  p_device: device.repeat(12),
  p_name: "Gannet",
  p_proof: "1".repeat(64),
});
// Ann is captain and Ben is not. The test on who may share relies on this.
await ann.rpc("claim_boat", { ...seat("a"), p_captain: true });
await ben.rpc("claim_boat", { ...seat("b"), p_captain: false });
const fix = { tier: 2, lon: -30, lat: 46.8, heading: 90, speed: 2, fixed_at: new Date(NOON).toISOString() };
/**
 * Two points, a minute before noon and at noon, the second where the fix is. They come back below
 * as -60000 and 0.
 */
const track = [
  [-30.001, 46.8, NOON - 60_000],
  [-30, 46.8, NOON],
];
// Saved before any link exists, so that a link from "all" has a track to show.
await ann.rpc("boat_live_save", { ...seat("a"), p_publish: { ...fix, track }, p_meta: null });

it("shows the boat to whoever has the link, and no longer once all links are cancelled", async () => {
  const section = sectionOf(ann);
  await section.shown();
  expect(section.active).toBeNull();
  // There is no link yet, so this only stores the choice; `turnOn` then sends it along.
  await section.startFrom("all");
  await section.turnOn();
  const token = section.active?.token ?? "";
  expect(said(section.template())).toContain("The link ends 7 days after Gannet last sends its position.");

  // Does nothing until the boat starts to listen; from then on it hands a message straight to the
  // boat, as a live channel would.
  let tell = (_message: unknown) => {};
  const kept = new Map<string, string>();
  const pages = {
    get: async (key: string) => kept.get(key) ?? null,
    put: async (key: string, text: string) => void kept.set(key, text),
    clear: async () => kept.clear(),
  };
  const boat = new WatchedBoat({
    ...{ token, call: madeCall(nobody), view: () => null, changed: () => {} },
    hear: (_, hear) => {
      tell = hear;
      return () => {};
    },
    pages,
  });
  boat.start();
  await expect.poll(() => boat.state).toBe("valid");
  // Newer than the saved fix, so it becomes the boat's position and adds a third point, at 5000.
  tell({ v: 1, fix: { lat: 46.9, lon: -30, time: NOON + 5000, heading: null, speed: null } });
  // A latitude of 200 cannot be, so this message must change nothing, although it is the newest.
  tell({ v: 1, fix: { lat: 200, lon: -30, time: NOON + 9000 } });
  expect([boat.name, boat.fix?.lat, boat.points.map(([, , at]) => at - NOON)]).toEqual([
    ...["Gannet", 46.9, [-60_000, 0, 5000]],
  ]);

  // Another device made one, too.
  await ann.rpc("live_share_create", { p_vessel: "v1", p_start: null, p_from: "trip", p_since: null });
  // Cancels the link from the other device as well, because the section reads the list anew before
  // it cancels. The empty list below proves it.
  await section.turnOff();
  expect(said(section.template())).toContain("Link cancelled.");
  expect((await ann.rpc("live_share_list", { p_vessel: "v1" })).body).toEqual([]);
  // Asking again brings the news that the link is gone. The position, the track and what was kept
  // on the device must go with it, and a message that still arrives must not bring the boat back.
  await boat.ask();
  tell({ v: 1, fix: { lat: 47, lon: -30, time: NOON + 10_000 } });
  expect([boat.state, boat.fix, boat.points, kept.size]).toEqual(["revoked", null, [], 0]);
});

// An empty token, one far too long and one of the wrong form: all three must end as `invalid`, so
// that the viewer is not left waiting for a connection.
it.each(["", "x".repeat(200), "nothing-like-it"])(
  "a link that was cut short or mistyped is no lost connection: %s",
  async (token) => {
    const pages = { get: async () => null, put: async () => {}, clear: async () => {} };
    const parts = { call: madeCall(nobody), view: () => null, changed: () => {}, hear: () => () => {}, pages };
    const boat = new WatchedBoat({ ...parts, token });
    await boat.ask();
    expect(boat.state).toBe("invalid");
  },
);

// An empty name is still a valid answer. The message that follows has to move the boat from 46 to
// 46.9, as it would a boat with a name.
it("follows a boat without a name, too, between two answers", async () => {
  let tell = (_message: unknown) => {};
  const answer = { state: "valid", boat: { name: "" }, fix: { lat: 46, lon: -30, fixed_at: NOON } };
  const boat = new WatchedBoat({
    ...{ token: "t", view: () => null, changed: () => {}, call: async () => ({ data: answer, problem: null }) },
    hear: (_, hear) => {
      tell = hear;
      return () => {};
    },
    pages: { get: async () => null, put: async () => {}, clear: async () => {} },
  });
  boat.start();
  await expect.poll(() => boat.state).toBe("valid");
  tell({ v: 1, fix: { lat: 46.9, lon: -30, time: NOON + 5000 } });
  expect(boat.fix?.lat).toBe(46.9);
});

it("says who may share, that a day has not begun, and what to try again", async () => {
  // The refusal comes from the backend when Ben's section asks for the list, so he reads it
  // without having pressed anything.
  const bens = sectionOf(ben);
  await bens.shown();
  expect(said(bens.template())).toContain("Only Gannet’s owner or captain can share a live link.");

  const asked: string[] = [];
  // The list goes well and is empty, and making a link fails as a lost connection does, so the
  // message must offer a retry.
  const section = sectionOf(ann, async (name) => {
    asked.push(name);
    return name === "live_share_list" ? { data: [], problem: null } : { data: null, problem: new BackendError("gone") };
  });
  await section.shown();
  await section.turnOn();
  expect(said(section.template())).toMatch(/No connection right now\. .*Retry/);
  // Without a link this only stores the day and the choice. `turnOn` then stops before it calls,
  // which is why `asked` holds just one `live_share_create`, from the attempt before.
  section.chooseDay("2999-01-01");
  await section.turnOn();
  expect(said(section.template())).toContain("Choose a day that has begun.");
  expect(asked).toEqual(["live_share_list", "live_share_create"]);
});

it("offers no second try for another boat than the one that it failed for", async () => {
  let vessel = "v1";
  const section = new LiveLinkSection(
    async (name) => {
      if (name === "live_share_list") return { data: [], problem: null };
      // The boat changes while its link is still being made. When the failure arrives, the section
      // shows v2, and a retry would make a link for that one.
      vessel = "v2";
      await section.shown();
      return { data: null, problem: new BackendError("gone") };
    },
    () => ({ account: ann.id, vessel, name: vessel, start: null }),
    () => {},
  );
  await section.shown();
  await section.turnOn();
  expect(said(section.template())).not.toContain("Retry");
});
