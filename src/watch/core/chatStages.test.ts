/*
 * Runs the real stages on a core whose crew link, chat and calls are made ones, and checks what
 * reaches whom. The chat and the calls write what they are told into one shared list, so the tests
 * see the order across both. What the crew link heard is kept by the made crew.
 */
import { expect, test } from "vitest";
import { MadeCrew } from "../../../test/made/madeCrew.ts";
import { NO_CHAT } from "../chat/chatStateView.ts";
import type { CoreHost } from "../context.ts";
import type { CrewNews } from "../crew/crewNews.ts";
import type { CoreInput } from "../input.ts";
import { buildOutput } from "./buildOutput.ts";
import { newCoreState } from "./coreState.ts";
import type { AccountCallsPart, ChatPart } from "./crewContracts.ts";
import { makeParts } from "./parts.ts";
import { runStages, stagesFor } from "./stages.ts";
import { newFrame } from "./stepFrame.ts";

const HOST: CoreHost = { kvGet: () => undefined, kvPut: () => true, random: (count) => new Uint8Array(count) };

/** A core whose chat and calls note what they are told. The call "a1" is the account's. */
function open() {
  const told: unknown[] = [];
  // Makes a method that notes its name and its arguments without the step context, then returns
  // the given answer.
  const note =
    (name: string, answer?: unknown) =>
    (_c: unknown, ...facts: unknown[]) => {
      told.push([name, ...facts]);
      return answer as never;
    };
  const chat: ChatPart = {
    intent: note("intent"),
    frame: (_, from, { kind }) => {
      told.push([kind, from]);
      // Thrown after the note is taken, so the failed item still appears in the list.
      if (from === "torn") throw new Error("no body");
    },
    pageGone: () => told.push(["pageGone"]),
    signOut: note("signOut"),
    serverEvent: () => told.push(["serverEvent"]),
    step: note("step"),
    view: () => NO_CHAT,
    due: () => 500,
  };
  const answer = (_c: unknown, id: unknown) => id === "a1";
  const calls: AccountCallsPart = {
    ...{ answer, decline: answer, hangup: answer, ringSeen: answer },
    intent: note("calls.intent"),
    event: note("calls.event"),
    // Takes no note, which is why the expected lists hold a step of the chat but none of the
    // calls.
    step: () => {},
    view: () => ({ ring: null, events: [] }),
    due: () => 400,
  };
  const crew = new MadeCrew();
  const core = newCoreState({}, {}, HOST);
  const parts = { ...makeParts({}, HOST), startCrew: () => crew.parts({ chat, calls }) };
  const run = (input: CoreInput) => {
    const frame = newFrame({ t: 1000, m: 10, ...input }, parts, core);
    runStages(stagesFor(parts), parts, frame, core);
    return buildOutput(parts, frame, core, "test");
  };
  run({ kind: "command", cmd: { type: "crew.start" } });
  // Emptied in place: the made methods keep writing into this same array, so a new one would stay
  // empty.
  told.length = 0;
  return { crew, run, told };
}

test("chat and calls take what came over the link in the same step; an item that fails costs no other", () => {
  const { crew, run, told } = open();
  const item = { kind: "chat", body: {} } as const;
  const server = (topic: "inbox" | "calls", event: string | null): CrewNews => {
    return { kind: "server-event", topic, event, payload: 7 };
  };
  const news: CrewNews[] = [
    { kind: "chat-item", from: "torn", item },
    { kind: "chat-item", from: "ann", item },
    server("inbox", null),
    server("inbox", "delta"),
    server("calls", "ring"),
    { kind: "signed-out" },
  ];
  // The made link hands over all the news while it runs, before the chat and calls stages of the
  // same step.
  crew.hear = (c) => news.forEach(c.crewNews);
  const fetched = { kind: "fetched", id: "chat-1" };
  const { log, wakeAt } = run(fetched);
  // All news comes before the chat's own step, and the chat before the calls. The inbox event
  // without a name counts as chat; "delta" reaches nobody.
  expect(told).toEqual([
    ["chat", "torn"],
    ["chat", "ann"],
    ["serverEvent"],
    ["signOut"],
    ["step", { ...fetched, t: 1000, m: 10 }],
    ["calls.event", "ring", 7],
  ]);
  expect(log).toContainEqual({ kind: "chat-error", message: "no body" });
  // The earliest deadline wins: the chat's 500 and the calls' 400 both come after it.
  expect(wakeAt).toBe(70);
});

test("while the link rests, chat takes commands and does nothing by itself", () => {
  const { crew, run, told } = open();
  crew.resting = true;
  const cmd = { type: "chat.read" };
  // No "step" may follow the intent, since that is where the chat would act by itself.
  run({ kind: "command", cmd });
  expect(told).toEqual([["intent", cmd]]);
});

test("a call of the account never reaches the crew link", () => {
  const { crew, run } = open();
  const answer = (id: string) => run({ kind: "command", cmd: { type: "crew.call-answer", id } });
  answer("a1");
  answer("c1");
  // The first entry is the crew.start from open(). The answer to "a1" reached the link without a
  // command, hence undefined, while "c1" came through whole.
  expect(crew.heard.slice(1).map(({ cmd }) => cmd?.id)).toEqual([undefined, "c1"]);
});
