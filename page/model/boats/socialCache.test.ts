/*
 * Settles the backend's answers by hand under a clock that stands at 1, so the second read can
 * come only from the invalidation, not from time that passed.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { SocialCache } from "./socialCache.ts";

test("a change while an answer is on its way is read at the next tick", async () => {
  const answers: ((rows: readonly string[]) => void)[] = [];
  const call = () =>
    new Promise<{ data: object; problem: null }>((resolve) => {
      answers.push((rows) => resolve({ data: { shared: rows.map((vessel_id) => ({ vessel_id })) }, problem: null }));
    });
  const social = new SocialCache(call, () => 1);
  social.start(() => "", "run");
  const older = social.tick(true);
  // Ben was blocked.
  social.invalidate();
  // These rows are still taken, but dated at minus infinity, so the next tick is due.
  answers[0]?.(["ben's"]);
  await older;
  void social.tick(true);
  expect(answers).toHaveLength(2);
});
