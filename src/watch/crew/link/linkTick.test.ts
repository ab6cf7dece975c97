/*
 * These tests run one tick of a crew link, its next deadline, its resting rule and its exchange
 * with the boat's publisher against a link whose parts only record what is called. Each test
 * states a few facts, from which the link is built, and compares the recorded calls or the
 * returned value. The tick's own decisions run for real: a faked seat or end answer goes in, and
 * the recorded call shows which way it went.
 */
import { describe, expect, it, test } from "vitest";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { MadeStep, madeLink } from "../../../../test/made/madeLink.ts";
import { b64url, utf8 } from "../../../bytes.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import type { Replica } from "../document/replica.ts";
import type { Seat } from "../joining/seatReader.ts";
import { linkDue } from "./linkDue.ts";
import { isResting, type TickLink, tick } from "./linkTick.ts";
import { applyControl, controlFacts } from "./publishingFacts.ts";

const KEY = "A".repeat(43);

interface Given {
  readonly doc?: CrewDoc | null;
  readonly account?: string;
  readonly sure?: boolean;
  readonly seat?: Seat;
  readonly unclaimed?: boolean;
  readonly end?: "ended" | "removed";
}

/** A link whose pieces and folders all note what they are asked. */
function linked({ doc = madeCrewDoc("me", "ben"), account, sure = false, seat, unclaimed = false, end }: Given) {
  // A doc of null gives a link without a crew, while a doc left out falls back to the crew of two,
  // because a default replaces only undefined.
  const replica: Partial<Replica> | null = doc && {
    ...{ doc, key: KEY, crewId: doc.crewId, account: account ?? null, accountSure: sure },
    // False ends the dropping of old keys here, so the tick never asks for epochKeys, which this
    // partial replica lacks.
    dropPrevious: () => false,
    // The list is declared further down, which works because this runs only once a tick is under
    // way.
    setAccount: (_, to, isSure) => calls.push(["setAccount", to, isSure]),
  };
  const piece = (name: string, answers: object = {}): never =>
    new Proxy(answers, {
      get: (known, op: string) => {
        // Object answers are read as plain properties, such as the open channels or the server
        // with its session. Any other name becomes a function that records its call.
        if (typeof Reflect.get(known, op) === "object") return Reflect.get(known, op);
        // Arguments are ignored, so callbacks handed to a piece, like hearsOwner, never run in
        // these tests.
        return () => {
          calls.push([`${name}.${op}`]);
          return Reflect.get(known, op) ?? null;
        };
      },
    }) as never;
  // The session belongs to account "A": a replica of "A" can be confirmed or left over its seat,
  // one of "B" cannot.
  const session = { accessToken: `.${b64url(utf8(JSON.stringify({ sub: "A" })))}.` };
  const { link, calls } = madeLink({
    replica: replica as Replica,
    vault: { selfId: "me", self: { trackShare: true } } as never,
    channel: piece("channel", { open: [] }),
    transport: piece("transport", { server: { session } }),
    pairing: piece("pairing", { channels: [] }),
    ends: piece("ends", { step: end }),
    hist: piece("hist"),
    camera: piece("camera"),
  });
  const readers = {
    answerer: piece("answerer"),
    seats: piece("seats", { step: seat, unclaimed }),
    people: piece("people"),
  };
  const c = new MadeStep();
  // Reading the names also empties the list, so a second tick is compared without the calls of the
  // first.
  return { c, calls, link: Object.assign(link, readers) as TickLink, ops: () => calls.splice(0).map(([op]) => op) };
}

describe("a tick", () => {
  it("keeps its order, and asks nothing of a crew where there is none", () => {
    const before = ["alignGrid", "channel.tick", "pairing.tick", "tableStep", "partingStep", "answerer.step"];
    const server = ["people.step", "seats.step", "ends.step"];
    const after = ["pressStep", "callTick", "camera.sync", "transport.bridgeTick", "transport.route"];
    const { link, c, ops } = linked({});
    tick(link, c, null);
    expect(ops()).toEqual([
      ...[...before, "people.step", "seats.step", "seats.unclaimed", "ends.step"],
      ...["shareStep", "clockStep", "digestStep"],
      ...[...after, "gridStep", "beat", "flushDue"],
    ]);
    // Without a replica the server readers are still stepped, but the unclaimed question, the
    // sharing steps and the grid and beat steps drop out.
    link.replica = null;
    tick(link, c, null);
    expect(ops()).toEqual([...before, ...server, ...after, "flushDue"]);
  });

  const anchored = written(
    madeCrewDoc("me", "ben"),
    { t: "anchor", anchor: { lat: 1, lon: 2, radiusM: 30, setAt: 5 } as never },
    5,
  );
  it.each<[what: string, Given, does: string | undefined]>([
    ["a seat of this account makes it sure", { account: "A", seat: "mine" }, "setAccount"],
    ["a seat that nobody has does too", { account: "A", seat: "none" }, "setAccount"],
    ["the seat is another's", { account: "A", seat: "other" }, "leave"],
    ["it was sure before", { account: "A", sure: true, seat: "other" }, undefined],
    ["this device is of the crew as somebody else", { account: "B", seat: "other" }, undefined],
    ["the seat stayed nobody's", { unclaimed: true }, "leave"],
    ["it did, and nobody else is aboard", { unclaimed: true, doc: madeCrewDoc("me") }, undefined],
    ["it did, and she lies at anchor", { unclaimed: true, doc: anchored }, undefined],
    ["the server says that the crew ended", { end: "ended" }, "disbanded"],
    ["the server says that this device was removed", { end: "removed" }, "dropCrew"],
  ])("%s", (_, given, does) => {
    const { link, c, ops } = linked(given);
    tick(link, c, null);
    const did = ops().filter((op) => /^(setAccount|leave|disbanded|dropCrew)$/.test(op));
    expect(did).toEqual(does ? [does] : []);
    // Nobody else tells the user.
    expect(link.notices.map(({ kind }) => kind)).toEqual(given.unclaimed && does ? ["removed"] : []);
  });
});

// Deadlines not later than lastM, 1000 here, do not count, nor do null and infinity. The earliest
// of the rest is rounded up: 1000.2 gives 1001.
test.each([
  [[null, 999, 1000], null],
  [[1000.2, Number.POSITIVE_INFINITY], 1001],
  [[5000, 1500, 1000], 1500],
])("of %j the next deadline is %d", (due, next) => {
  const { link } = linked({});
  Object.assign(link, { lastM: 1000, folders: [{ ops: {} }, { ops: {}, due: () => due }] });
  expect(linkDue(link)).toBe(next);
});

test("a device without a crew rests while its app is closed", () => {
  const { link } = linked({ doc: null });
  // The changes pile up on one link: in the third case the app is still closed, so the pairing
  // channel alone keeps it from resting.
  const resting = (more: object) => isResting(Object.assign(link, more));
  expect([resting({}), resting({ appOpen: false }), resting({ pairing: { channels: [{}] } })]).toEqual([
    ...[false, true, false],
  ]);
});

test("the boat's publisher hears of the crew, and the crew of her owner", () => {
  let doc = wrote(madeCrewDoc("ann", "me", "ben"), "ben", { trackShare: false, deviceKind: "iPad" }, 9);
  doc = written(doc, { t: "captain-settings", values: { vesselId: "v1" } }, 10, "ann");
  const { link, c, calls } = linked({ doc });
  // The devices come as ann, ben, me, although the crew was made as ann, me, ben.
  expect(controlFacts(link)).toEqual({
    ...{ vessel: "v1", crewId: doc.crewId, consent: true, optedOut: ["ben"] },
    devices: [
      { id: "ann", name: "ann", kind: "" },
      { id: "ben", name: "ben", kind: "iPad" },
      { id: "me", name: "me", kind: "" },
    ],
  });
  const word = { account: "A", vessel: "v1", data: { owner: "A", requests: [] } } as never;
  // Only the unchanged word is taken; another account, another vessel or missing data each leave
  // no call behind.
  for (const other of [{}, { account: "B" }, { vessel: "v2" }, { data: null }]) {
    applyControl(link, c, Object.assign({}, word, other));
  }
  expect(calls).toEqual([
    ["hearBoat", { vessel: "v1", account: "A" }, { owner: "A", requests: [] }],
    ["answerer.step"],
  ]);
});
