import { expect, test } from "vitest";
import { madeBackend, madePerson } from "../../test/made/madeBackend.ts";
import { CALLS } from "./features.ts";

test("without a sign-in only open calls answer", async () => {
  const { nobody } = await madeBackend();
  for (const [name, { isOpen }] of CALLS) {
    if (!isOpen) expect([name, (await nobody.rpc(name)).status]).toEqual([name, 401]);
  }
});

/** What each caller gets: a status, or the number of rows in the answer. Ann is the author; Ben is blocked by her. */
const CASES: readonly (readonly [
  what: string,
  args: (annId: string) => object,
  Record<"ann" | "ben" | "cara", number>,
])[] = [["block_person", (p_user) => ({ p_user }), { ann: 403, ben: 200, cara: 200 }]];

test("each caller may do what the rules say", async () => {
  const { backend, ann, ben } = await madeBackend();
  const callers = { ann, ben, cara: await madePerson(backend, "Cara") };
  await ann.rpc("block_person", { p_user: ben.id });
  for (const [name, args, wanted] of CASES) {
    for (const [who, status] of Object.entries(wanted)) {
      const answer = await callers[who as keyof typeof callers].rpc(name, args(ann.id));
      expect([name, who, answer.status]).toEqual([name, who, status]);
    }
  }
});

test("two people of whom one blocked the other do not see each other", async () => {
  const { ann, ben } = await madeBackend();
  const seenBy = async ({ select }: typeof ann) =>
    (await select("profiles", { columns: ["display_name"] })).body.length;
  expect([await seenBy(ann), await seenBy(ben)]).toEqual([2, 2]);
  await ben.rpc("block_person", { p_user: ann.id });
  expect([await seenBy(ann), await seenBy(ben)]).toEqual([1, 1]);
  expect((await ben.rpc("blocked_people")).body).toEqual([{ id: ann.id, name: "Ann" }]);
  await ben.rpc("unblock_person", { p_user: ann.id });
  expect(await seenBy(ann)).toBe(2);
});
