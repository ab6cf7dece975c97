/*
 * Plays friendships, links and follows through between people on one made backend. Every person
 * gets services of their own over a small client, so one side learns what the other did only by
 * reading again. The backend is shared by all the tests and keeps its state, so what one test
 * leaves behind is there for the next. Several checks come before the awaited answer, to catch
 * what shows at once.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../../../test/made/madeBackend.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { SocialCache } from "../boats/socialCache.ts";
import { FollowsService } from "./followsService.ts";
import type { FriendsClient } from "./friendsClient.ts";
import { FriendsService } from "./friendsService.ts";

const { backend, ann, ben } = await madeBackend();

/**
 * Gives a made person's calls the shape that the services expect. A status of 300 or more comes
 * back as an error inside the answer and is not thrown.
 */
function clientOf(person: MadePerson): FriendsClient {
  const read = async (asked: ReturnType<MadePerson["rpc"]>): Promise<BackendAnswer> => {
    const { status, body: data } = await asked;
    return { data, status, error: status < 300 ? null : BackendError.ofAnswer(status, data) };
  };
  return {
    rpc: (name, args) => read(person.rpc(name, args)),
    select: (table, selection) => read(person.select(table, selection)),
    remove: (table, where) =>
      read(person.send("DELETE", `rest/v1/${table}?q=${encodeURIComponent(JSON.stringify({ where }))}`)),
  };
}

/**
 * Each call makes a separate service that has read once, so two for the same person behave like
 * two devices.
 */
async function friendsOf(person: MadePerson): Promise<FriendsService> {
  const friends = new FriendsService(clientOf(person));
  friends.start(person.id);
  await friends.refresh();
  return friends;
}

test("two become friends by a question, end it, and are friends again by a link that works once", async () => {
  const [anns, bens] = [await friendsOf(ann), await friendsOf(ben)];
  // Not awaited yet: the relation must read "asked" while the call is still under way.
  const asking = anns.request(ben.id, "Ben");
  expect(anns.relation(ben.id)).toBe("asked");
  expect(await asking).toEqual({ ok: true, friends: false });
  await bens.refresh();
  expect(bens.relation(ann.id)).toBe("asking");
  // Whoever asks back says yes.
  expect(await bens.request(ann.id, "Ann")).toEqual({ ok: true, friends: true });
  expect(bens.list).toMatchObject([{ userId: ann.id, name: "Ann" }]);

  // Ben's yes reached the backend only, so Ann has to read before she has a friend to remove.
  await anns.refresh();
  expect(await anns.removeFriend(ben.id)).toMatchObject({ ok: true });
  await bens.refresh();
  expect([anns.relation(ben.id), bens.relation(ann.id)]).toEqual(["none", "none"]);

  const { invite } = await anns.links.create();
  const token = invite?.token ?? "";
  // Replaces the row that `create` put in the list with the backend's own, and both must parse to
  // the same invite.
  await anns.refresh();
  expect(anns.links.list).toEqual([invite]);
  expect(await anns.links.check(token)).toMatchObject({ status: "own" });
  expect(await bens.links.check(token)).toEqual({ status: "valid", name: "Ann" });
  // Through the service and not through `links`, so that the relation changes without another
  // read.
  expect(await bens.acceptLink(token)).toEqual({ status: "accepted", name: "Ann" });
  expect(bens.relation(ann.id)).toBe("friend");
  // Also of one crew, where they go on seeing each other.
  for (const [i, { rpc }] of [ann, ben].entries()) {
    // Both take a seat on the same boat with different devices, and only the first, Ann, as
    // captain.
    const seat = { p_vessel: "duck", p_device: `0a0a0a0a0a0${i}`, p_name: "Duck", p_proof: "1".repeat(64) };
    expect((await rpc("claim_boat", { ...seat, p_captain: i === 0 })).body).toBe(true);
  }
  await ann.rpc("block_person", { p_user: ben.id });
  await Promise.all([anns.refresh(), bens.refresh()]);
  // Blocking empties both lists, but the friendship is only hidden: it is back after the
  // unblocking, with no new request.
  expect([anns.list, bens.list]).toEqual([[], []]);
  await ann.rpc("unblock_person", { p_user: ben.id });
  await Promise.all([anns.refresh(), bens.refresh()]);
  expect([anns.list, bens.list]).toMatchObject([[{ name: "Ben" }], [{ name: "Ann" }]]);
  // Ben's acceptance used the link up, so there is nothing left to cancel.
  expect(await anns.links.revoke(token)).toEqual({ ok: false, message: "That link was already used or cancelled." });
  expect(anns.links.list).toEqual([]);
  // Ends the friendship, because the next test has Ann ask Ben again.
  await bens.removeFriend(ann.id);
});

test("a question that was taken back stays away, and one that was declined reads as not now", async () => {
  const [anns, bens] = [await friendsOf(ann), await friendsOf(ben)];
  await anns.request(ben.id, "Ben");
  await bens.refresh();
  await anns.cancelRequest(ben.id);
  // Ben's list still shows the request that Ann took back. His yes fails, and the stale entry must
  // go with it.
  expect(await bens.answer(ann.id, true)).toEqual({ ok: false, message: "That friend request has ended." });
  expect(bens.requestsIn).toEqual([]);

  await anns.request(ben.id, "Ben");
  await bens.refresh();
  await bens.answer(ann.id, false);
  await anns.refresh();
  // The refusal does not say that Ben declined, and the request that was shown in advance is
  // withdrawn again.
  expect(await anns.request(ben.id, "Ben")).toEqual({ ok: false, message: "Ben cannot be asked now." });
  expect(anns.requestsOut).toEqual([]);
  expect(await anns.removeFriend("x")).toEqual({ ok: false, message: "Could not remove that friend." });
});

test("a yes that comes after the yes of another device is one", async () => {
  // A new person, since Ann and Ben already have a declined request between them.
  const eve = await madePerson(backend, "Eve");
  const eves = await friendsOf(eve);
  await eves.request(ben.id, "Ben");
  // Both read while the request is open, so the tablet still shows it after the phone has
  // answered.
  const [phone, tablet] = [await friendsOf(ben), await friendsOf(ben)];
  await phone.answer(eve.id, true);
  expect(await tablet.answer(eve.id, true)).toEqual({ ok: true, friends: true });
  expect(tablet.relation(eve.id)).toBe("friend");
});

test("following shows at once, and stays although an older answer was under way", async () => {
  const { rpc } = clientOf(ann);
  const social = new SocialCache(async (name, args) => {
    const { data, error } = await rpc(name, args);
    return { data, problem: error };
  });
  social.start(() => "phone", crypto.randomUUID());
  const follows = new FollowsService({ rpc }, social);
  follows.start(ann.id);
  // Starts before the follow and so may answer without it. `set` must not settle for that answer,
  // or Ben would seem unfollowed once the pending choice is gone.
  const older = social.tick(true);
  const setting = follows.set(ben.id, true, "Ben");
  // True through the pending choice alone, as no answer has come yet.
  expect([follows.following(ben.id), follows.count]).toEqual([true, 1]);
  expect(await setting).toEqual({ ok: true });
  await older;
  // The choice is settled by now, so this comes from the cache.
  expect([follows.following(ben.id), social.follows]).toEqual([true, [ben.id]]);
  await follows.readPeople();
  expect(follows.people).toMatchObject([{ id: ben.id, name: "Ben", aboard: null }]);

  const leaving = follows.set(ben.id, false);
  // Ben is hidden while the call is still out, though his row is still in the list.
  expect(follows.people).toEqual([]);
  await leaving;
  expect([follows.following(ben.id), follows.people]).toEqual([false, []]);
  // Nobody can follow themselves. The name passed in goes into the message, and the choice that
  // showed at once is taken back.
  expect(await follows.set(ann.id, true, "Ann")).toEqual({ ok: false, message: "Ann cannot be followed now." });
  expect(follows.following(ann.id)).toBe(false);
});
