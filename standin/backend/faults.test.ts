/*
 * Plans faults in a made backend, first through `faults.set` and then through typed commands, and
 * makes real calls against them. After a fault the length of `my_blocks` tells whether the block
 * was done all the same, which the failed answer itself cannot tell.
 */
import { expect, test } from "vitest";
import { madeBackend } from "../../test/made/madeBackend.ts";
import { refused } from "./refusal.ts";

test("a call fails as it was told, so many times, and then works again", async () => {
  const { backend, ann, ben } = await madeBackend();
  const block = () => ann.rpc("block_person", { p_user: ben.id });
  const blocked = async () => (await ann.rpc("my_blocks")).body.length;
  const { faults } = backend;

  // With `times: 2` the first call leaves a count of 1 and the second removes the fault, so the
  // next one is planned afresh.
  faults.set("block_person", { kind: "refuse", times: 2, refusal: refused("day_limit") });
  expect([(await block()).body.hint, (await block()).body.hint]).toEqual(["day_limit", "day_limit"]);
  faults.set("block_person", { kind: "nonsense" });
  expect((await block()).status).toBe(200);
  expect(await blocked()).toBe(0);
  // The answer is lost but the work is done: the call rejects, and yet the list grows from 0 to 1.
  faults.set("block_person", { kind: "lose" });
  await expect(block()).rejects.toThrow();
  expect(await blocked()).toBe(1);

  expect(backend.command("fail my_blocks stall")).toBe('The next "my_blocks": stall.');
  // A stalled call never settles, so a timer of 200 ms has to win the race.
  const late = await Promise.race([
    ann.rpc("my_blocks"),
    new Promise((resolve) => setTimeout(resolve, 200, "nothing")),
  ]);
  expect(late).toBe("nothing");
  expect(await blocked()).toBe(1);
  expect([backend.command("fail x y"), backend.command("sail")]).toEqual([expect.stringContaining("fail CALL"), null]);
});
