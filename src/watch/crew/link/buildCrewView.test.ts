/*
 * Checks the view that `buildView` makes of a link, and the plain lines that `crewViewText` makes
 * of that view. The hook prepares a link without a crew: vault and clock are real, while
 * transport, relays and camera are stubs with fixed answers. `inCrew` then founds a crew with this
 * device as captain, adds Ben as a member and records what was heard from him. Tests that need
 * another state change the link after `inCrew` and before the view is built, since the view is
 * worked out from the link at that moment.
 */
import { beforeEach, expect, it } from "vitest";
import { MadeStep, madeLink } from "../../../../test/made/madeLink.ts";
import { madeServer } from "../../../../test/made/madeServer.ts";
import { NO_CONTACTS } from "../../../contacts.ts";
import { ObservationClock } from "../../../time/observationClock.ts";
import type { CrewView } from "../crewView.ts";
import { crewViewText } from "../crewViewText.ts";
import { Replica } from "../document/replica.ts";
import { Vault } from "../identity/vault.ts";
import { boatProof } from "../sealing/crewKeys.ts";
import { buildView } from "./buildCrewView.ts";
import type { Link, PeerRecord } from "./linkState.ts";

const BEN = "0b0b0b0b0b0b";
const stamp = { observedAt: 0, uncertaintyMs: 1000 };

let c: MadeStep;
let link: Link;
beforeEach(() => {
  c = new MadeStep();
  const vault = new Vault(c);
  vault.update(c, { name: "Ann", kind: "iPad" });
  // One answer for every peer, so path, quiet time and liveness in Ben's view come from here.
  const ways = { path: "lan", quietMs: 400, live: true };
  link = madeLink({
    ...{ vault, clock: new ObservationClock(), core: { watchFromCrew: () => true } as never },
    transport: {
      ...{ ...madeServer(c.t), link: () => ways, reachable: true, problem: "no sign-in", sessionRefused: null },
      internet: { internetPath: "wifi", localWifiOffline: false, relaying: true, relayNeeded: true },
    } as never,
    ...{ pairing: { view: { phase: "idle" } } as never, camera: { view: { on: false } } as never },
    instRelay: { quiet: (id: string) => id === BEN, screenOff: () => false } as never,
    relayNow: { chosen: new Map([["depth", BEN]]) } as never,
    ...{ otherFormats: () => [{ from: BEN }], callView: () => null },
  }).link;
  // Gives the clock its tie to wall time. Without it no stamp gets an age, which the test with a
  // fresh clock relies on.
  link.clock.discipline(c.t, c.m, 0);
});

const inCrew = () => {
  const { self, devicePub } = link.vault;
  const vessel = { id: "v1", name: "Wild Duck" };
  const replica = Replica.mint(c, self, devicePub, { from: null, farewellMs: 0, vessel });
  link.replica = replica;
  // Label, device kind and track sharing are left out on purpose of the expectations below: the
  // first two show as empty text, and sharing counts as on until it is switched off.
  replica?.update(c, (joinedAt) => ({
    t: "member",
    id: BEN,
    joinedAt,
    name: "Ben",
    alarm: { off: true },
    account: "b",
  }));
  // Fix and depth share this stamp, so they must come out with the same age. The heading lies a
  // minute ahead and is expected to be dropped, as is the attitude that is 20 seconds old.
  const old = { ...stamp, observedAt: c.t - 3000 };
  const peer: Partial<PeerRecord> = {
    fix: { ...old, lat: 1, lon: 2, acc: 5, sog: 3, cog: 90 },
    inst: {
      readings: { depth: { ...old, belowTransducerM: 4 }, heading: { ...stamp, observedAt: c.t + 60_000 } },
      attitudeHistory: [500, 20_000].map((ageMs) => ({ ...stamp, time: 0, observedAt: c.t - ageMs })) as never,
    },
    skewMs: -70_000,
  };
  link.peers.set(BEN, peer as PeerRecord);
};

it("shows who is aboard, what they share, and what this device may do", () => {
  inCrew();
  const view = buildView(link, c);
  expect(view.crew).toMatchObject({
    ...{ captainId: link.vault.selfId, anyPathUp: true, watchFromCrew: true, mayDisband: true, disembarks: [] },
    ...{ boatProof: boatProof(link.replica?.key ?? ""), anchor: null, otherFormats: [{ from: BEN }] },
    vessel: { id: "v1", name: "Wild Duck", editable: true, owned: false },
    captainSettings: { values: { vesselId: "v1" }, by: link.vault.selfId, at: c.t },
  });
  // This device is not in the list. Course and speed of the fix appear as `hdg` and `spd`.
  expect(view.members).toEqual([
    {
      ...{ id: BEN, name: "Ben", label: "", kind: "", contacts: NO_CONTACTS, captain: false, account: "b" },
      ...{ removable: true, alarm: { off: true }, trackShare: true, camera: null, quiet: true, skewMs: -70_000 },
      ...{ path: "lan", quietMs: 400, live: true },
      fix: { lat: 1, lon: 2, hdg: 90, spd: 3, acc: 5, ageMs: expect.any(Number), fixAt: expect.any(Number) },
    },
  ]);
  const { fix } = view.members[0] as CrewView["members"][number];
  // Both are derived from one age, so they add up to the moment of the view, whatever that age is.
  expect((fix?.fixAt ?? 0) + (fix?.ageMs ?? 0)).toBe(view.at);
  expect(view.instruments).toEqual([
    {
      ...{ from: BEN, name: expect.any(String), use: ["depth"] },
      readings: { depth: { ...stamp, observedAt: c.t - 3000, belowTransducerM: 4, ageMs: fix?.ageMs } },
      attitudeHistory: [expect.objectContaining({ observedAt: c.t - 500 })],
    },
  ]);
  // The vault has no problem of its own here, so the transport's is shown.
  expect([view.self, view.problem, view.session?.refreshToken]).toMatchObject([
    { name: "Ann", captain: true, account: "ann" },
    "no sign-in",
    "r",
  ]);
});

it("shows neither positions nor readings that nobody can date", () => {
  inCrew();
  // A clock that was never disciplined. Ben's instruments stay listed with no readings, and his
  // fix is null rather than shown without an age.
  Object.assign(link, { clock: new ObservationClock() });
  const view = buildView(link, c);
  expect([view.clock, view.members[0]?.fix, view.instruments[0]?.readings]).toEqual([undefined, null, {}]);
});

it("shows no crew while this device leaves it, and keeps what is its own", () => {
  inCrew();
  // The replica is still on the link. It is `crewOf` that withholds it while leaving, and with it
  // everything that is built from the crew.
  link.leaving = { untilM: 5000, again: [] };
  const view = buildView(link, c);
  expect([view.crew, view.members, view.instruments, view.self.captain]).toEqual([null, [], [], false]);
});

it("is told in plain lines", () => {
  inCrew();
  link.notices = [{ id: "n", kind: "refused", command: "crew.remove", why: "Only the owner." }];
  // The view's members hold only Ben, so the count of two includes this device. The alarm line
  // follows from `watchFromCrew`, and the one about a format from `otherFormats`.
  expect(crewViewText(buildView(link, c)).split("\n")).toEqual([
    "crew of Wild Duck: 2 aboard, this device is captain",
    "  Ben’s device: heard over lan, quiet, position of now, alarm off",
    "no anchor",
    "the alarm here rests on the crew",
    "fetching the format of another version",
    "refused crew.remove: Only the owner.",
    "no sign-in",
  ]);
});
