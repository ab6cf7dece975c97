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
  const reader = { isWaiting: () => true, answered: vi.fn(), ...asked } as unknown as NewsParts["reader"];
  const answers = new Map([["friend_request", async () => ({ ok })]] as const);
  const list = new NewsList({ reader, answers, targets: {} }, () => {});
  const [decline] = pressesIn(list.row(item, false));
  decline?.();
  await expect.poll(() => asked[then].mock.calls).toEqual([args]);
});
