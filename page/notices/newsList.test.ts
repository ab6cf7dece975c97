import "../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn } from "../../test/made/said.ts";
import { readNotice } from "../model/notices/notice.ts";
import { NewsList, type NewsParts } from "./newsList.ts";

test("a question that was answered on another device is read again when its answer is refused", async () => {
  const item = readNotice({ id: "n", kind: "friend_request", ref: "r", state: "waiting", at: 1, read: true });
  if (!item) throw new Error("not read");
  const refresh = vi.fn();
  const reader = { isWaiting: () => true, refresh } as unknown as NewsParts["reader"];
  const answers = new Map([["friend_request", async () => ({ ok: false, message: "It has ended." })]] as const);
  const list = new NewsList({ reader, answers, targets: {} }, () => {});
  const [decline] = pressesIn(list.row(item, false));
  decline?.();
  await expect.poll(() => refresh).toHaveBeenCalledOnce();
});
