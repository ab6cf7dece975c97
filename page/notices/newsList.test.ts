import "../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn } from "../../test/made/said.ts";
import { readNotice } from "../model/notices/notice.ts";
import { NewsList, type NewsParts } from "./newsList.ts";

test.each([
  ["was answered on another device is read again when its answer is refused", false, "refresh", []],
  ["was answered here is no news any more", true, "markSeen", [["n"]]],
] as const)("a question that %s", async (_, ok, then, args) => {
  const item = readNotice({ id: "n", kind: "friend_request", ref: "r", state: "waiting", at: 1 });
  if (!item) throw new Error("not read");
  const asked = { refresh: vi.fn(), markSeen: vi.fn() };
  // The item stays waiting, so its row is drawn with the two answer buttons.
  const reader = { isWaiting: () => true, answered: vi.fn(), ...asked } as unknown as NewsParts["reader"];
  const answers = new Map([["friend_request", async () => ({ ok })]] as const);
  const list = new NewsList({ reader, answers, targets: {}, follows: [] }, () => {});
  // Without targets the row itself is no button, and No stands before Yes, so the first press
  // declines.
  const [decline] = pressesIn(list.row(item, false));
  decline?.();
  // A press does not wait until the answer is sent, hence the poll.
  await expect.poll(() => asked[then].mock.calls).toEqual([args]);
});

test("lets whoever was given a boat take her into use, as long as she is put away, by the latest news of that", () => {
  const subject = { boat: { id: "duck", name: "Duck" } };
  // Newest first: "again" is the latest news of the boat and alone gets the button, which gives
  // [1, 0] below.
  const news = ["again", "first"].flatMap((id) => readNotice({ id, kind: "boat_transferred", subject }) ?? []);
  const used: string[] = [];
  const putAway = new Set(["duck"]);
  const useBoat = (id: string) => (putAway.has(id) ? () => void used.push(id) : null);
  const reader = { isWaiting: () => false, list: () => news } as unknown as NewsParts["reader"];
  const list = new NewsList({ reader, answers: new Map(), targets: { useBoat }, follows: [] }, () => {});
  const presses = () => news.map((item) => pressesIn(list.row(item, false)));
  expect(presses().map(({ length }) => length)).toEqual([1, 0]);
  presses()[0]?.[0]?.();
  // Once she is in use, useBoat gives null and the button goes from the latest row too.
  putAway.clear();
  expect([used, presses()]).toEqual([["duck"], [[], []]]);
});
