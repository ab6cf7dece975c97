// Takes one rule of the crew after the other away, and sees a night in which it is missed.
import { afterEach, describe, expect, it, vi } from "vitest";
import { ObservationClock } from "../../src/time/observationClock.ts";
import { BoatAnchor } from "../../src/watch/anchor/boatAnchor.ts";
import { NearerSpan } from "../../src/watch/anchor/nearerSpan.ts";
import { BoatBeats } from "../../src/watch/crew/boatLive/boatBeats.ts";
import * as crewAnchors from "../../src/watch/crew/document/crewAnchors.ts";
import * as crewRights from "../../src/watch/crew/document/crewRights.ts";
import * as crewRoles from "../../src/watch/crew/document/crewRoles.ts";
import * as docParts from "../../src/watch/crew/document/docParts.ts";
import { Replica } from "../../src/watch/crew/document/replica.ts";
import { CrewEnds } from "../../src/watch/crew/joining/crewEnds.ts";
import { CallDelivery } from "../../src/watch/crew/link/calls/callDelivery.ts";
import { FrameLateness } from "../../src/watch/crew/link/frames/frameLateness.ts";
import { FrameChannel } from "../../src/watch/crew/sealing/frameChannel.ts";
import { Seen } from "../../src/watch/crew/seen.ts";
import { lastWriteWins } from "../made/lastWriteWins.ts";
import { NIGHTS, type Night } from "./crewNights.ts";
import { crewWorld } from "./crewWorld.ts";

// Proves that the simulated nights can notice a missing rule. Each row replaces one method or
// function by a version without its rule, plays the night that depends on it, and expects the
// failure which that loss causes. The spies sit on shared prototypes and modules, so they must be
// taken off after each test; otherwise the next row would run with several rules gone, and its
// failure would prove nothing about its own.
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Makes frames under an earlier key count like those under the present one. It lets the real
 * method do its work and changes only the mark in a result that has one; an empty result, or one
 * without the mark, passes through as it is. The original is taken from the prototype before the
 * spy is set, since a call by name from inside the replacement would come back to the replacement
 * without end.
 */
function earlierKeyCounts(): void {
  const { take } = FrameChannel.prototype;
  vi.spyOn(FrameChannel.prototype, "take").mockImplementation(function (this: FrameChannel, ...frame) {
    const taken = take.apply(this, frame);
    return taken && "stale" in taken ? { ...taken, stale: false } : taken;
  });
}

describe("a rule taken out is found out:", () => {
  // A row holds the rule in words, the night, what takes the rule out, the message to expect and,
  // where seed 1 does not bring the failure about, another seed. The delays come from the seed, so
  // a change in how many random numbers are drawn may call for a new one.
  it.each<[string, Night, () => void, RegExp, seed?: number]>([
    [
      "a Silence counts on every device",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(BoatAnchor.prototype, "heardSilence").mockReturnValue(),
      / goes on after the Silence /,
    ],
    [
      "and once, however often it comes",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(Seen.prototype, "fresh").mockReturnValue(true),
      /takes a Silence twice/,
    ],
    [
      "and never for an alarm that began after it",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(FrameLateness.prototype, "take").mockReturnValue(0),
      /C is quiet while the boat drags/,
    ],
    [
      "and ends once she has come back",
      "a Silence is long on its way, and she drags again",
      () => vi.spyOn(NearerSpan.prototype, "take").mockReturnValue(null),
      /A is quiet while the boat drags/,
    ],
    [
      "a crew whose record was lost ends no watch",
      "one is away, and a record of another is lost",
      () => {
        const { crewIs } = BoatAnchor.prototype;
        vi.spyOn(BoatAnchor.prototype, "crewIs").mockImplementation(function (this: BoatAnchor, c, id) {
          // Set before the real method runs, so that the device believes it knew its crew already.
          // Reflect.set reaches the field by its name, past the type checks.
          Reflect.set(this, "crewKnown", true);
          crewIs.call(this, c, id);
        });
      },
      /the watch of B ends by itself/,
    ],
    [
      "an alarm that is on goes on with another anchor that stands",
      "an anchor is dropped beside a clock that runs ahead, and one that is away drops the next",
      () => {
        const { receive } = BoatAnchor.prototype;
        vi.spyOn(BoatAnchor.prototype, "receive").mockImplementation(function (this: BoatAnchor, c, told) {
          // The override has to stand after the spread, or the value that was told would win.
          receive.call(this, c, { ...told, goesOn: false });
        });
      },
      /the watch of [AB] ends by itself/,
    ],
    [
      "GPS time is forgotten when the device slept",
      "a computer is closed for some minutes, and then she drags",
      () => vi.spyOn(ObservationClock.prototype, "step").mockReturnValue(),
      /GPS time of C is -\d+ ms wrong/,
      // Here both phones know it.
      6,
    ],
    [
      "one device publishes the boat for all",
      "the crew publishes the boat, and two of it call each other",
      () => vi.spyOn(BoatBeats.prototype, "elect").mockImplementation(({ d }) => d),
      /both publish the boat/,
    ],
    [
      "the server knows who was removed",
      "one is away, removes all others, and is closed",
      () => vi.spyOn(CrewEnds.prototype, "ended").mockReturnValue(),
      /A and C have different keys/,
    ],
    [
      "whoever hangs up tells the other one",
      "the crew publishes the boat, and two of it call each other",
      () => {
        const { send } = CallDelivery.prototype;
        vi.spyOn(CallDelivery.prototype, "send").mockImplementation(function (this: CallDelivery, ...told) {
          // Only the message that ends a call is held back; all others go their usual way, so the
          // call itself still comes about.
          if (told[4].t !== "end") send.apply(this, told);
        });
      },
      /talks to nobody/,
    ],
    [
      "who has another document is answered",
      "one is away, and a record of another is lost",
      () => {
        const { receive } = Replica.prototype;
        vi.spyOn(Replica.prototype, "receive").mockImplementation(function (this: Replica, ...heard) {
          const receipt = receive.apply(this, heard);
          // The record is still taken into the document. Only the wish to answer is removed, so
          // the sender never learns what it lacks.
          return receipt.taken ? { ...receipt, answer: false } : receipt;
        });
      },
      /different documents/,
    ],
    [
      "who was removed silences nobody",
      "one that does not know that it was removed presses Silence",
      () => {
        // One change would not be enough here: with the role check gone, the earlier key would
        // still mark the frame as stale.
        vi.spyOn(crewRoles, "wasRemoved").mockReturnValue(false);
        // Whoever was removed has the earlier key alone: its frames would have to count as well.
        earlierKeyCounts();
      },
      / is quiet while the boat drags/,
      // Not every seed carries the frame that shows it.
      2,
    ],
    [
      "a Raise ends the anchors that were known where it was pressed",
      "one is away, and raises the anchor of before",
      () => vi.spyOn(crewAnchors, "mergeAnchors").mockImplementation(lastWriteWins),
      /the watch of [AB] ends by itself/,
    ],
    [
      "all devices of an account leave together",
      "somebody leaves with all devices of the account",
      () => vi.spyOn(crewRights, "disembarkAlso").mockReturnValue([]),
      /C stays aboard when B leaves/,
    ],
    [
      "a long document is not handed over whole",
      "one joins without internet, and the crew has written much",
      () => vi.spyOn(docParts, "smallDoc").mockImplementation((doc) => doc),
      /a line of \d+ octets; 16384 may go/,
    ],
  ])(
    "%s",
    (_, name, takeOut, failure, seed = 1) => {
      // Before the world is made, so that its devices run without the rule from their first step.
      takeOut();
      // A run in which nothing breaks gives null, which matches no pattern: the test then fails,
      // as the rule was not missed.
      expect(crewWorld(seed, { plan: NIGHTS[name] }).failure).toMatch(failure);
    },
    120_000,
  );
});
