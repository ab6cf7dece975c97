/*
 * Runs the social calls against a made backend, the way Ann, Ben, Cara and at times a caller
 * without an account would send them. Small helpers put boats on the chart, make friends and read
 * back what somebody sees. Each test is one story: its expectations rest on the calls before them,
 * so steps cannot be moved about freely. Where a test moves time it changes a clock object that
 * the backend reads through threePeople. A boat's position does not follow that clock by itself,
 * so setOut has to send a new one.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { type MadeBackend, type MadePerson, madeBackend, madePerson } from "../../../../test/made/madeBackend.ts";

const DAY_MS = 86_400_000;
/**
 * A fixed noon in UTC, so a step of whole days never depends on the hour or the zone in which the
 * tests run.
 */
const T0 = Date.parse("2026-05-01T12:00:00Z");

/** Their boats lie side by side and tell where they are. */
async function setOut(
  who: MadePerson,
  vessel: string,
  now: number,
  at: readonly [lon: number, lat: number] = [-30, 46.8],
): Promise<void> {
  // Everybody uses the same device id here, and `sync` sends it too.
  const seat = { p_vessel: vessel, p_device: "0a0a0a0a0a0a" };
  // Claimed on each call, so a boat can set out again later in a test without any other
  // preparation.
  await who.rpc("claim_boat", { ...seat, p_name: `Boat ${vessel}`, p_proof: "1".repeat(64), p_captain: true });
  // The time comes from the caller. After a move of the clock `now` must be clock.now, or the boat
  // would send an old fix.
  const fix = { tier: 2, lon: at[0], lat: at[1], heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
  const p_publish = { ...fix, track: null, settled: false, takeover: false };
  const { body } = await who.rpc("boat_live_save", { ...seat, p_publish, p_meta: { crew: null, start: null } });
  // Checked here so that a boat which never got onto the chart fails at this step, and not later
  // as a puzzling empty list.
  expect(body).toMatchObject({ status: "ok", held: true });
}

/**
 * West, south, east, north: two degrees by one around the place where setOut puts boats by
 * default.
 */
const BOX = [-31, 46, -29, 47];
const sync = async (who: MadePerson) =>
  (await who.rpc("social_sync", { p_device: "0a0a0a0a0a0a", p_run: randomUUID(), p_chart: BOX, p_near: null })).body;
/** The boats of others on this one's chart, and through which scope. */
async function charted(who: MadePerson): Promise<Record<string, readonly string[]>> {
  // Rows marked `mine` are left out. The three lists stay apart, as the tests ask by which way a
  // boat is seen and not just whether she is.
  const { shared, chart, follow } = await sync(who);
  const ids = (rows: readonly { vessel_id: string; mine?: boolean }[]) =>
    rows.filter(({ mine }) => !mine).map(({ vessel_id }) => vessel_id);
  return { shared: ids(shared), chart: ids(chart), follow: ids(follow) };
}

async function befriend(ann: MadePerson, ben: MadePerson): Promise<void> {
  // Takes the way of the invite, which needs two calls and leaves no request waiting.
  const { token } = (await ann.rpc("create_friend_invite")).body;
  expect((await ben.rpc("accept_friend_invite", { invite_token: token })).body).toMatchObject({ status: "accepted" });
}

async function threePeople(clock: { now: number }): Promise<MadeBackend & { cara: MadePerson }> {
  // The clock goes in as a function, so a later change of clock.now reaches the backend. Tokens
  // live for 100 days because the longest story moves on by 40, and nobody should be signed out
  // halfway.
  const made = await madeBackend({ now: () => clock.now, tokenLifeS: 100 * 86_400 });
  // Ann and Ben come with the made backend. Cara is added as somebody who starts with no tie to
  // either.
  return { ...made, cara: await madePerson(made.backend, "Cara") };
}

it("makes friends by asking, and by a link that works once", async () => {
  const { ann, ben, cara } = await threePeople({ now: T0 });
  const ask = async (who: MadePerson, whom: MadePerson) => {
    // A refusal carries its word in `hint`, and an accepted request answers with the word itself,
    // so both can be compared in one list.
    const { body } = await who.rpc("friend_request", { p_user: whom.id });
    return body.hint ?? body;
  };
  // Asking the same person twice is no error and leaves one request, as Ben's list shows next.
  expect([await ask(ann, ann), await ask(ann, ben), await ask(ann, ben)]).toEqual(["self", "waiting", "waiting"]);
  expect((await ben.rpc("friend_requests")).body).toMatchObject({ in: [{ user_id: ann.id, name: "Ann" }], out: [] });
  expect((await ben.rpc("friend_request_answer", { p_user: ann.id, p_accept: false })).body).toBe("declined");
  // A decline is never told: she cannot ask again, and her request is not taken back.
  expect([await ask(ann, ben), await ask(ben, ann)]).toEqual(["not_visible", "waiting"]);
  // Ann accepts the request that Ben sent after he had declined hers. That is why the row below
  // has him as the requester, although she asked first.
  expect((await ann.rpc("friend_request_answer", { p_user: ben.id, p_accept: true })).body).toBe("accepted");
  expect((await ann.select("friendships", { columns: ["requester_id", "addressee_id"] })).body).toEqual([
    { requester_id: ben.id, addressee_id: ann.id },
  ]);

  const { token: invite_token } = (await ann.rpc("create_friend_invite")).body;
  const preview = async (who: MadePerson) => (await who.rpc("preview_friend_invite", { invite_token })).body.status;
  // Looking at the link does not use it up: after three previews Cara can still accept it.
  expect([await preview(ann), await preview(ben), await preview(cara)]).toEqual(["own", "friends", "valid"]);
  expect((await cara.rpc("accept_friend_invite", { invite_token })).body).toEqual({ status: "accepted", name: "Ann" });
  // The link has been used by now, so there is nothing to take back. Cara and Ann, who made it,
  // both get false and no error. `dan` holds Cara's answer.
  const dan = await cara.rpc("revoke_friend_invite", { invite_token });
  expect([dan.body, (await ann.rpc("revoke_friend_invite", { invite_token })).body]).toEqual([false, false]);
});

it("shows a boat to whom her owner chose, and to nobody who is blocked", async () => {
  const clock = { now: T0 };
  const { ann, ben, cara } = await threePeople(clock);
  await setOut(ann, "a", T0);
  // Half a degree of longitude at this latitude is about 38 kilometres. Cara's boat below lies
  // less than two from Ann's.
  await setOut(ben, "b", T0, [-30.5, 46.8]);
  await setOut(cara, "c", T0, [-30.01, 46.81]);
  const share = (p_share: string) => ann.rpc("set_boat_sharing", { p_vessel: "a", p_share });
  // For Ben and then Cara, the lists that hold boat "a", joined by commas. An empty string means
  // that the boat is in none of them.
  const seen = async () => {
    const [bens, caras] = [await charted(ben), await charted(cara)];
    return [bens, caras].map((rows) =>
      Object.keys(rows)
        .filter((scope) => rows[scope]?.includes("a"))
        .join(),
    );
  };
  await befriend(ann, ben);
  // Cara lies within five kilometres, Ben does not.
  expect(await seen()).toEqual(["shared", "chart"]);
  // Each choice replaces the one before. "friends" takes the boat from Cara, near as she is, and
  // "everyone" puts her on Ben's chart too, in spite of the distance.
  for (const [choice, who] of [
    ["crew", ["", ""]],
    ["friends", ["shared", ""]],
    ["everyone", ["shared,chart", "chart"]],
  ] as const) {
    expect((await share(choice)).body).toMatchObject({ share: choice, editor: true, live: true });
    expect([choice, ...(await seen())]).toEqual([choice, ...who]);
  }
  // Being a friend lets Ben see the boat, not decide who else does.
  expect((await ben.rpc("set_boat_sharing", { p_vessel: "a", p_share: "crew" })).status).toBe(403);
  await cara.rpc("follow_person", { p_user: ann.id });
  // Following adds a list for Cara and changes nothing for Ben.
  expect(await seen()).toEqual(["shared,chart", "chart,follow"]);
  expect((await cara.rpc("followed_people")).body).toMatchObject([
    { id: ann.id, aboard: { vessel_id: "a", live: true } },
  ]);
  await ann.rpc("block_person", { p_user: cara.id });
  // The block takes away the chart as well as the following, although the boat is still open to
  // everyone.
  expect(await seen()).toEqual(["shared,chart", ""]);
  expect((await cara.rpc("boat_profile", { p_vessel: "a" })).body).toBeNull();
  clock.now += 29 * DAY_MS;
  // No new fix came in 29 days, so the boat drops out for Ben too, whose rights have not changed.
  expect(await seen()).toEqual(["", ""]);
});

it("shows boats to one another that lie on both sides of 180 degrees", async () => {
  const { ann, ben } = await threePeople({ now: T0 });
  // The two boats are 0.02 degrees apart across the line, some two kilometres. A plain difference
  // of the longitudes would make it 359.98.
  await setOut(ann, "a", T0, [179.99, -17]);
  await setOut(ben, "b", T0, [-179.99, -17]);
  // The box runs from 179 east over the line to 179 west, so its west is the larger number.
  const args = { p_device: "0a0a0a0a0a0a", p_run: "", p_chart: [179, -18, -179, -16], p_near: null };
  const { chart } = (await ben.rpc("social_sync", args)).body;
  // Reads the raw answer without the filter of `charted`, so Ben's own boat is in it. Sorted,
  // since the order is not what is tested.
  expect(chart.map(({ vessel_id }: { vessel_id: string }) => vessel_id).sort()).toEqual(["a", "b"]);
});

it("counts as friends who sees a boat those of everybody aboard, and tells followers the name of a boat they do not see", async () => {
  const clock = { now: T0 };
  const { ann, ben, cara } = await threePeople(clock);
  await setOut(ann, "a", T0);
  // Ben joins as crew from a device of his own, not as captain.
  const seat = { p_vessel: "a", p_device: "0b0b0b0b0b0b", p_name: "Boat a", p_proof: "1".repeat(64), p_captain: false };
  await ben.rpc("claim_boat", seat);
  // Cara is a friend of Ben's and not of Ann's. She is the one friend counted below, and Ben, who
  // is aboard, counts as crew and not a second time as Ann's friend.
  await befriend(ben, cara);
  await befriend(ann, ben);
  const status = async () => (await ann.rpc("boat_sharing", { p_vessel: "a" })).body;
  expect(await status()).toMatchObject({ audience: { crew: 1, friends: 1 }, live: true });

  const trip = { id: "t1", start_ms: T0 - DAY_MS, end_ms: T0, vessel_id: "a", sketch: [[46, -30]] };
  await ann.insert("trips", { ...trip, updated_at: new Date(T0).toISOString() });
  await ann.rpc("set_boat_sharing", { p_vessel: "a", p_share: "crew" });
  await cara.rpc("follow_person", { p_user: ann.id });
  // Cara follows nobody but Ann, so the first row is hers.
  const aboard = async () => (await cara.rpc("followed_people")).body[0].aboard;
  clock.now += 2 * DAY_MS;
  await setOut(ann, "a", clock.now, [-30.5, 46.8]);
  // With "crew" chosen Cara follows Ann but learns nothing of the boat, not even the name.
  expect(await aboard()).toBeNull();
  // All sailors see her from the next time on that she is heard, and until then read whose boat she is.
  clock.now += 1000;
  await ann.rpc("set_boat_sharing", { p_vessel: "a", p_share: "everyone" });
  // The wider choice opens the name at once, while `shown` stays false because no position has
  // been sent since.
  expect(await aboard()).toEqual({ vessel_id: "a", name: "Boat a", shown: false });
  expect([(await status()).seen_at, (await charted(cara)).chart]).toEqual([null, []]);
  // The clock stands still here. What puts the boat on Cara's chart is the new position, not the
  // passing of time.
  await setOut(ann, "a", clock.now, [-30.5, 46.8]);
  expect((await charted(cara)).chart).toEqual(["a"]);
});

it("follows a boat by a live link without an account, until the link is cancelled", async () => {
  const clock = { now: T0 };
  const { ann, ben, nobody } = await threePeople(clock);
  await setOut(ann, "a", T0);
  const make = { p_vessel: "a", p_start: null, p_from: "all", p_since: null };
  // Ben is not aboard, so he cannot hand out a link to her.
  expect((await ben.rpc("live_share_create", make)).body.code).toBe("42501");
  const { id, token } = (await ann.rpc("live_share_create", make)).body;
  // Asked without an account, as whoever opens the link would. The token is all that is sent to
  // prove anything.
  const view = async () => (await nobody.rpc("live_view", { p_token: token, p_request: { mode: "overview" } })).body;
  const seen = await view();
  expect(seen).toMatchObject({ state: "valid", boat: { name: "Boat a" }, fix: { lon: -30, fixed_at: T0 } });
  // One position has been sent, so the track is a single point of longitude, latitude and time,
  // and both its beginnings fall on T0.
  expect(seen.track).toEqual({ start: T0, since: T0, overview: [[-30, 46.8, T0]] });
  // The answer is searched as text, so the name would be found in whatever field it stood.
  expect(JSON.stringify(seen)).not.toContain("Ann");
  const { links, viewed_until } = (await ann.rpc("boat_projection", { p_vessel: "a", p_device: "0a0a0a0a0a0a" })).body;
  // The view took place at T0, and the boat is told that somebody is watching until a minute
  // later.
  expect([links, viewed_until]).toEqual([[expect.stringMatching(/^[0-9a-f]{64}$/)], T0 + 60_000]);
  clock.now += 8 * DAY_MS;
  expect((await view()).state).toBe("expired");
  // Whoever had it last summer does not see her this summer.
  await setOut(ann, "a", clock.now);
  // A new position does not bring an expired link back to life.
  expect((await view()).state).toBe("expired");
  expect((await ann.rpc("live_share_revoke", { p_id: id })).body).toBe(true);
  // Taking the link back still works after its end, and "revoked" then goes before "expired".
  expect([(await view()).state, (await ann.rpc("live_share_list", { p_vessel: "a" })).body]).toEqual(["revoked", []]);
});

it("keeps a post up for a week after its last comment, and tells the core who was told", async () => {
  const clock = { now: T0 };
  const { ann, ben } = await threePeople(clock);
  const p_id = randomUUID();
  const post = { p_id, p_kind: "warning", p_lon: -30, p_lat: 46.8, p_title: "Nets", p_body: "x".repeat(300) };
  // The same post is sent twice, as by a device that got no answer. Both succeed, and the list
  // below has one row.
  for (const _ of [1, 2]) expect((await ann.rpc("map_post_add", post)).status).toBe(200);
  // Lies at 20 degrees east, outside the box that `near` asks for, so it must not turn up there.
  const shoal = { ...post, p_id: randomUUID(), p_lon: 20, p_title: "Shoal, only 1 m deep at low water" };
  expect((await ann.rpc("map_post_add", shoal)).status).toBe(200);
  const near = async (who: MadePerson) => (await who.rpc("map_posts", { p_w: -31, p_s: 46, p_e: -29, p_n: 47 })).body;
  expect(await near(ben)).toMatchObject([{ id: p_id, mine: false, seen: false, told: false, live: true, comments: 0 }]);
  // The list cuts the 300 characters of the body down to 120.
  expect((await near(ben))[0].body).toHaveLength(120);
  // Only told so far. `seen` comes from opening the post with map_post in the next step.
  await ben.rpc("map_post_told", { p_id });
  expect((await ben.rpc("map_post", { p_id })).body).toMatchObject({ seen: true, told: true, author: { name: "Ann" } });
  clock.now += 6 * DAY_MS;
  const comment = {
    id: randomUUID(),
    thread: `p:${p_id}`,
    sender: ben.id,
    body: "Still there",
    sent_at: new Date(clock.now),
  };
  // The comment comes on day 6, one day before the post would have ended, and moves its end to day
  // 13.
  expect((await ben.rpc("chat_put", { p_msgs: [comment] })).body.stored).toHaveLength(1);
  expect((await ann.rpc("chat_since", { p_after: new Date(T0), p_after_id: null, p_n: 9 })).body.messages).toHaveLength(
    1,
  );
  clock.now += 6 * DAY_MS;
  // Day 12: without the comment the post would be over since day 7.
  expect(await near(ben)).toMatchObject([{ live: true, comments: 1 }]);
  // Day 14, one day past the end that the comment gave.
  clock.now += 2 * DAY_MS;
  // Who wrote a comment still finds it; its end is told.
  expect(await near(ben)).toMatchObject([{ live: false }]);
  const late = { ...comment, id: randomUUID() };
  // The late comment is refused by itself in `refused`, while the call as a whole still answers.
  expect((await ben.rpc("chat_put", { p_msgs: [late] })).body.refused).toMatchObject([{ code: "post_ended" }]);
});

it("shows a log entry's spot to others a day later, and a tag after a yes", async () => {
  const clock = { now: T0 };
  const { ann, ben, cara, nobody } = await threePeople(clock);
  await befriend(ann, ben);
  const [p_id, photo] = [randomUUID(), randomUUID()];
  await ann.rpc("photo_begin", { p_id: photo, p_kind: "log" });
  // Both sizes have to be uploaded between photo_begin and photo_done.
  for (const size of ["f", "t"]) {
    await ann.send("POST", `storage/v1/object/social/${photo}/${size}.jpg`, new Uint8Array([0xff, 0xd8, 0xff, 1]));
  }
  await ann.rpc("photo_done", { p_id: photo });
  const entry = {
    p_id,
    p_aboard: null,
    p_title: "A good day",
    p_body: null,
    p_lon: -30,
    p_lat: 46.8,
    p_photos: [photo],
  };
  expect((await ann.rpc("log_entry_add", entry)).status).toBe(200);
  const read = async (who: MadePerson) => (await who.rpc("log_entries", { p_user: ann.id })).body;
  // Ann reads her own spot at once. Cara gets the entry and its photo, but in place of the spot
  // the time from which it will be shown.
  expect([await read(ann), await read(cara)]).toMatchObject([
    [{ mine: true, lon: -30 }],
    [{ mine: false, lon: null, spot_from: T0 + DAY_MS, photos: [photo] }],
  ]);
  // Exactly the day that `spot_from` named, so this also tests that the spot opens at that moment
  // and not after it.
  clock.now += DAY_MS;
  expect((await cara.rpc("log_near", { p_lon: -30.01, p_lat: 46.8, p_nm: 5 })).body).toMatchObject([
    { id: p_id, lon: -30 },
  ]);
  // Whoever moves an old entry to where they are now tells nobody of it today.
  await ann.rpc("log_entry_edit", { ...entry, p_lon: -29.9 });
  // The edit starts the day anew from now, and the spot which Cara could already read is closed
  // again.
  expect(await read(cara)).toMatchObject([{ lon: null, spot_from: clock.now + DAY_MS }]);
  expect((await cara.rpc("log_near", { p_lon: -29.9, p_lat: 46.8, p_nm: 5 })).body).toEqual([]);

  // Gives the number of comments stored: 1 when it was taken, 0 when it was refused.
  const write = async (who: MadePerson) => {
    const comment = {
      id: randomUUID(),
      thread: `p:${p_id}`,
      sender: who.id,
      body: "Lovely",
      sent_at: new Date(clock.now),
    };
    return (await who.rpc("chat_put", { p_msgs: [comment] })).body.stored.length;
  };
  const heard = async (who: MadePerson) =>
    (await who.rpc("chat_since", { p_after: new Date(T0), p_after_id: null, p_n: 9 })).body.messages.length;
  // The calls run in the order of the list, so both comments are in before anybody listens. Ann
  // wrote the entry and Cara a comment, so they hear both. Ben did neither and hears none, friend
  // or not.
  expect([await write(cara), await write(ann), await heard(ann), await heard(cara), await heard(ben)]).toEqual([
    ...[1, 1, 2, 2, 0],
  ]);
  expect(await read(cara)).toMatchObject([{ comments: 2 }]);
  await ann.rpc("profile_shown", { p_all: false });
  // With Ann's page closed Cara cannot write, and no longer hears even her own comment.
  expect([await write(cara), await heard(cara)]).toEqual([0, 0]);
  await ann.rpc("profile_shown", { p_all: true });

  const tag = async (whom: MadePerson) => {
    const { body } = await ann.rpc("photo_tag_add", { p_photo: photo, p_person: whom.id, p_boat: null });
    return body?.hint ?? body;
  };
  // Commenting made Cara no mate of Ann's. Null for Ben means that the tag was taken, not yet that
  // it shows.
  expect([await tag(cara), await tag(ben)]).toEqual(["not_mates", null]);
  const photosOf = async () => (await cara.rpc("photos_of", { p_person: ben.id, p_boat: null })).body;
  expect(await photosOf()).toEqual([]);
  const [takenBack] = (await ben.rpc("notices")).body;
  // The notice's `ref` is the id of the tag, which is how Ann's removal can name it.
  await ann.rpc("photo_tag_remove", { p_id: takenBack.ref });
  expect((await ben.rpc("notices")).body).not.toContainEqual(takenBack);
  // The tag taken back left no row behind, so the same one can be made again and asks Ben anew.
  await tag(ben);
  const [notice] = (await ben.rpc("notices")).body;
  expect(notice).toMatchObject({ kind: "photo_tag", state: "waiting", subject: { photo, entry: p_id } });
  await ben.rpc("photo_tag_answer", { p_id: notice.ref, p_show: true });
  expect(await photosOf()).toEqual([{ tag: notice.ref, photo, entry: p_id, boat: null }]);
  // A public page is found by its handle, so Ben needs one before anybody without an account can
  // open it.
  await ben.rpc("set_handle", { p_handle: "ben" });
  const tagged = async () => (await nobody.rpc("public_profile", { p_handle: "ben" })).body.tagged;
  expect(await tagged()).toEqual([expect.stringContaining(photo)]);

  await ben.rpc("profile_shown", { p_all: false });
  // Cara looks at photos of Ben, so closing his page empties the list although the photo is Ann's
  // and still open.
  expect(await photosOf()).toEqual([]);
  await ben.rpc("profile_shown", { p_all: true });

  const feed = (await ben.rpc("following_page", { p_before: null, p_before_id: null })).body;
  expect(feed).toMatchObject({ items: [{ post_kind: "log", id: p_id }], more: false, anyone: true });
  await ann.rpc("profile_shown", { p_all: false });
  // Now Ann closes hers. Ben still reads the entry as a friend, Cara loses both the entry and the
  // tagged photo, and below the photo leaves Ben's public page, which itself stays open.
  expect([(await read(cara)).length, (await read(ben)).length, await photosOf()]).toEqual([0, 1, []]);
  expect(await tagged()).toEqual([]);
});

it("shows a person's voyages to whom the person and the boat show themselves, once she has sailed on", async () => {
  const clock = { now: T0 };
  const { ann, ben, cara, nobody } = await threePeople(clock);
  await befriend(ann, ben);
  await ann.rpc("set_handle", { p_handle: "ann" });
  // Three places on one latitude: where the voyage began, where it ended, and one some 15
  // kilometres beyond.
  const [start, berth, away] = [
    [-30.4, 46.8],
    [-30, 46.8],
    [-29.8, 46.8],
  ] as const;
  await setOut(ann, "a", T0, berth);
  // Over at T0, so in each step below the voyage lies in the past. What changes is where the boat
  // is now.
  const trip = { id: "t1", start_ms: T0 - DAY_MS, end_ms: T0, vessel_id: "a", sketch: [start, berth] };
  await ann.insert("trips", { ...trip, updated_at: new Date(T0).toISOString() });
  // Null stands for a page that is closed, 0 for an open one with no voyage to show.
  const trips = async (who: MadePerson) =>
    (await who.rpc("person_trips", { p_user: ann.id })).body?.trips.length ?? null;
  const shown = async () => (await nobody.rpc("public_profile", { p_handle: "ann" })).body;
  // In the order Ann, Ben, Cara and somebody without an account. The rows of numbers below are
  // read that way.
  const seen = async () => [await trips(ann), await trips(ben), await trips(cara), (await shown())?.trips.length];
  const share = (p_share: string) => ann.rpc("set_boat_sharing", { p_vessel: "a", p_share });
  const sail = async (to: readonly [number, number]) => {
    clock.now += 10 * DAY_MS;
    await setOut(ann, "a", clock.now, to);
  };
  await share("everyone");
  await sail(berth);
  // Ten days later the boat is heard at the berth where the voyage ended. Showing it would tell
  // where she lies, so Ann alone has it.
  expect(await seen()).toEqual([1, 0, 0, 0]);
  await sail(away);
  expect(await seen()).toEqual([1, 1, 1, 1]);
  expect((await cara.rpc("trip", { p_trip: "t1" })).body).toMatchObject({ name: "Boat a", crew: [{ name: "Ann" }] });
  // `to_ms` is null because Ann still has her seat in this boat.
  expect((await cara.rpc("person_boats", { p_user: ann.id })).body).toMatchObject([{ vessel: "a", to_ms: null }]);
  expect(await shown()).toMatchObject({ name: "Ann", trips: [{ boat: "Boat a" }] });
  // Back where she came from.
  await sail(start);
  // The beginning of the voyage counts like its end: back there, the boat hides it once more.
  expect(await seen()).toEqual([1, 0, 0, 0]);
  await sail(away);
  // Stays at `away`, so that the boat's place hides nothing and the choice alone decides. "nearby"
  // gives the same as "friends" here.
  for (const [choice, to] of [
    ["crew", [1, 0, 0, 0]],
    ["friends", [1, 1, 0, 0]],
    ["nearby", [1, 1, 0, 0]],
    ["everyone", [1, 1, 1, 1]],
  ] as const) {
    await share(choice);
    expect([choice, await seen()]).toEqual([choice, to]);
  }
  await ann.rpc("profile_hide", { p_trip: "t1", p_hidden: true });
  // Hidden by Ann, the voyage is gone for the others, but her own list keeps it.
  expect(await seen()).toEqual([1, 0, 0, 0]);
  await ann.rpc("profile_shown", { p_all: false });
  // Null and not 0: the whole page is closed now, no longer just this voyage.
  expect([await trips(cara), await shown()]).toEqual([null, null]);
});

it("hands a boat over to another account, and gives her readings to those who see her", async () => {
  const { ann, ben, cara } = await threePeople({ now: T0 });
  await setOut(ann, "a", T0);
  // Only what she read since they are friends.
  const early = { sample_at: new Date(T0 - 60_000).toISOString(), depth_below_transducer_m: 3 };
  const p_samples = [{ sample_at: new Date(T0).toISOString(), depth_below_transducer_m: 4 }, early];
  const publish = { p_vessel: "a", p_device: "0a0a0a0a0a0a", p_samples };
  // The same two readings are sent twice. Both times the answer is 2, and the history below still
  // has each one once.
  for (const _ of [1, 2]) expect((await ann.rpc("publish_boat_instrument_samples", publish)).body).toBe(2);
  await befriend(ann, ben);
  const history = { p_vessel: "a", p_from: T0 - DAY_MS, p_to: T0 };
  // Ben asks for a whole day back and gets the reading of T0 alone. The earlier one is older than
  // the friendship.
  expect((await ben.rpc("boat_instrument_history", history)).body).toEqual([{ ...p_samples[0], vessel_id: "a" }]);
  expect((await cara.rpc("boat_instrument_history", history)).status).toBe(403);
  expect((await sync(ben)).shared).toMatchObject([
    { vessel_id: "a", friend_ids: [ann.id], crew: ["Ann"], sample: p_samples[0] },
  ]);

  const give = async (who: MadePerson, p_to: string) =>
    (await who.rpc("vessel_hand_over", { p_vessel: "a", p_to })).body?.hint;
  // The order matters: the two refusals must leave the boat with Ann for the last call to succeed.
  // Success has no `hint`, hence undefined.
  expect([await give(ben, ben.id), await give(ann, "nobody@boats.example"), await give(ann, ben.email)]).toEqual([
    "not_owner",
    "no_account",
    undefined,
  ]);
  expect((await ben.rpc("boat_sharing", { p_vessel: "a" })).body).toMatchObject({
    owner: { name: "Ben" },
    editor: true,
  });
  // An old device of hers had been aboard.
  expect((await ann.rpc("relay_ticket", { p_topic: "boat-a" })).status).toBe(403);
});

it("takes a boat off the charts with the last account that looked after her", async () => {
  const { ann, ben } = await threePeople({ now: T0 });
  await setOut(ann, "a", T0);
  await setOut(ben, "b", T0);
  expect((await charted(ben)).chart).toEqual(["a", "b"]);
  // Ann was the one account aboard "a", so nobody is left to look after that boat. Ben's boat
  // beside her is untouched.
  await ann.rpc("delete_my_account");
  expect((await charted(ben)).chart).toEqual(["b"]);
});
