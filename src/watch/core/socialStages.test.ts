/*
 * Sends one crew.start command through the real stages, with a publisher and crew channels that
 * note each call in a shared list. The list proves the order within the step: the control hears
 * the connection and the server's events, then the publisher steps and speaks to the channels, and
 * last the control is applied. The same news also has to produce a mail notification.
 */
import { expect, test } from "vitest";
import { MadeCrew } from "../../../test/made/madeCrew.ts";
import type { CoreHost } from "../context.ts";
import type { CrewNews } from "../crew/crewNews.ts";
import { newCoreState } from "./coreState.ts";
import type { PublishControl } from "./crewContracts.ts";
import type { BoatPublisherPart } from "./partContracts.ts";
import { type CoreParts, makeParts } from "./parts.ts";
import { runStages, stagesFor } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

const HOST: CoreHost = { kvGet: () => undefined, kvPut: () => true, random: (count) => new Uint8Array(count) };

test("the boat's publisher hears the server and the other devices, and the crew's record learns of it", () => {
  const told: unknown[] = [];
  const control: PublishControl = {
    ...{ account: "a", vessel: "v1", data: null },
    connection: (joined) => told.push(["joined", joined]),
    rejoin: () => told.push(["rejoin"]),
    event: (payload) => told.push(["event", payload]),
    view: () => ({ account: "a", vessel: "v1", start: null, viewed: false, revision: 0, publishes: false }),
  };
  const boatPublisher: BoatPublisherPart = {
    control,
    command: () => {},
    step: (c, channels, { beats, device, alone }) => {
      told.push(["step", beats, device, alone]);
      // Called from inside step, so "want" must land in the list between "step" and "apply".
      channels.boatWant(c, "v1");
    },
    due: () => 5,
  };
  const crew = new MadeCrew();
  const { boatLive } = crew.parts();
  const made = crew.parts({
    boatLive: {
      ...boatLive,
      boatWant: (_, vesselId) => told.push(["want", vesselId]),
      // Notes true only if the very same control object is handed over, not a copy of it.
      apply: (_, said) => told.push(["apply", said === control]),
    },
  });
  const core = newCoreState({}, {}, HOST);
  const parts: CoreParts = { ...makeParts({}, HOST), boatPublisher, startCrew: () => made };
  const server = (topic: "inbox" | "boat", event: string | null, payload: unknown): CrewNews => {
    return { kind: "server-event", topic, event, payload };
  };
  // An event of null leads to rejoin and "delta" to event. "notice" reaches neither, and shows up
  // only as the notify request.
  const news = [
    server("inbox", null, 0),
    server("inbox", "delta", 1),
    server("inbox", "notice", { kind: "mail", from: "Ann" }),
  ];
  crew.hear = (c) => [...news, server("boat", "beat", 3)].forEach(c.crewNews);
  const frame = newFrame({ kind: "command", cmd: { type: "crew.start" }, t: 1000, m: 10 }, parts, core);
  runStages(stagesFor(parts), parts, frame, core);
  expect(told).toEqual([
    ["joined", false],
    ["rejoin"],
    ["event", 1],
    ["step", [3], crew.now.selfId, true],
    ["want", "v1"],
    ["apply", true],
  ]);
  expect(frame.requests).toContainEqual(expect.objectContaining({ kind: "notify", key: "notice:mail:", title: "Ann" }));
  // A deadline that has passed would wake the core for ever.
  expect(core.boatPublishWake).toBeNull();
});
