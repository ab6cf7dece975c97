/*
 * Checks handles, news and blocks on a backend that each test makes anew, with the accounts Ann
 * and Ben. Requests go through rpc in the name of an account, while backend.perform runs the
 * notice functions directly. There, replacing `me` makes Ben the actor; without that the news come
 * from the backend itself. Steps within a test build on one another, so their order matters.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { madeBackend } from "../../../../test/made/madeBackend.ts";
import { addNotice, settleNotices } from "./notices.ts";

test("a handle belongs to one person, who may keep it", async () => {
  const { ann, ben } = await madeBackend();
  // Gives the hint of a refusal, or else the body, so that both outcomes can be compared in one
  // list.
  const set = async (who: typeof ann, p_handle: string) => {
    const { body } = await who.rpc("set_handle", { p_handle });
    return body.hint ?? body;
  };
  expect((await ann.rpc("my_handle")).body).toBeNull();
  // Too short, a capital, a digit in front, and a character that is not allowed.
  for (const wrong of ["an", "Ann", "1ann", "ann!"]) expect(await set(ann, wrong)).toBe("handle_invalid");
  expect([await set(ann, "ann-b"), await set(ben, "ann-b"), await set(ann, "ann-b")]).toEqual([
    "ann-b",
    "handle_taken",
    "ann-b",
  ]);
  expect((await ann.rpc("my_handle")).body).toBe("ann-b");
});

test("news reach their account, from nobody with whom there is a block", async () => {
  const { backend, ann, ben } = await madeBackend();
  const ref = randomUUID();
  const tell = (kind: string) => backend.perform((asked) => addNotice({ ...asked, me: ben.id }, ann.id, { kind, ref }));
  tell("friend_accepted");
  backend.perform((asked) => addNotice(asked, ann.id, { kind: "place_suggestion", ref, state: "waiting" }));
  const { body } = await ann.rpc("notices");
  expect(body).toMatchObject([
    { kind: "place_suggestion", actor: null, state: "waiting", read: false, at: expect.any(Number) },
    { kind: "friend_accepted", actor: { id: ben.id, name: "Ben" }, state: null },
  ]);
  // Ben names Ann's notice, but only rows of the caller are updated, so it is still unread at the
  // end.
  await ben.rpc("notices_read", { p_ids: [body[0].id] });
  await ann.rpc("notices_read", { p_ids: [body[1].id] });
  await ann.rpc("block_person", { p_user: ben.id });
  // Dropped before it is stored, because of the block: the list below still has two entries.
  tell("place_review");
  const told: string[] = [];
  backend.realtime.tell = (topic) => void told.push(topic);
  // Both notices share the ref, but only the suggestion is waiting. The other keeps its null
  // state, and Ann is told once.
  backend.perform((asked) => settleNotices(asked, ref, "accepted"));
  expect((await ann.rpc("notices")).body[1]).toMatchObject({ kind: "friend_accepted", actor: null });
  // Her other devices ask no more.
  expect(told).toEqual([`inbox-${ann.id}`]);
  expect((await ann.rpc("notices")).body).toMatchObject([
    { state: "accepted", read: false },
    { state: null, read: true },
  ]);
  expect([(await ben.rpc("profile_card", { p_user: ann.id })).body, (await ben.rpc("notices")).body]).toEqual([
    null,
    [],
  ]);
});

test("a block takes the question of who asked to be friends out of the news, and its end brings it back", async () => {
  const { backend, ann, ben } = await madeBackend();
  // Also from Ben and also waiting, to show that a block hides friend requests and not every open
  // question.
  const suggests = { kind: "place_suggestion", ref: randomUUID(), state: "waiting" };
  backend.perform((asked) => addNotice({ ...asked, me: ben.id }, ann.id, suggests));
  await ben.rpc("friend_request", { p_user: ann.id });
  const kinds = async () => (await ann.rpc("notices")).body.map(({ kind }: { kind: string }) => kind);
  const both = ["friend_request", "place_suggestion"];
  expect(await kinds()).toEqual(both);
  // The block counts whoever made it. The notice is left out on reading and not deleted, so it
  // returns afterwards.
  for (const [blocker, blocked] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    await blocker.rpc("block_person", { p_user: blocked.id });
    expect(await kinds()).toEqual(["place_suggestion"]);
    await blocker.rpc("unblock_person", { p_user: blocked.id });
    expect(await kinds()).toEqual(both);
  }
});
