/*
 * Checks who may call what on the backend, and what its answers give away to whom. The largest
 * test builds a small world of seven people around Ann and her boat v1, then runs the tables SEES
 * and MAY against it: a case is tried as each person, undone again, and the names of those who got
 * through are compared with the table. Another test holds both tables and the list OWN against
 * CALLS, so that a new call that needs a sign-in must be put somewhere. The rest send requests,
 * and deal with blocking, tracks, signed photo links and positions that jump. Where time matters,
 * a test moves its own clock.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { isRecord, recordOf } from "../../src/json.ts";
import { type MadePerson, madeBackend, madePerson } from "../../test/made/madeBackend.ts";
import { Refusal } from "./refusal.ts";
import type { BackendServer } from "./server.ts";
import { CALLS } from "./subjects.ts";

// The calls are made without arguments, so the 401 has to come before a call looks at what it was
// given. Name and status are compared as a pair, so that a failure says which call answered.
test("without a sign-in only open calls answer", async () => {
  const { nobody } = await madeBackend();
  for (const [name, { isOpen }] of CALLS) {
    if (!isOpen) expect([name, (await nobody.rpc(name)).status]).toEqual([name, 401]);
  }
});

// Ben alone blocks, yet both lose sight of the other. The count of visible profiles shows it: two
// are one's own and the other's, one is just one's own.
test("two people of whom one blocked the other do not see each other", async () => {
  const { backend, ann, ben } = await madeBackend();
  const told: string[] = [];
  // Takes the place of the real notifier and keeps the topics in the order in which they were
  // told. It must be set before the block, whose two messages are compared below.
  backend.realtime.tell = (topic) => void told.push(topic);
  const seenBy = async ({ select }: typeof ann) =>
    (await select("profiles", { columns: ["display_name"] })).body.length;
  expect([await seenBy(ann), await seenBy(ben)]).toEqual([2, 2]);
  await ben.rpc("block_person", { p_user: ann.id });
  expect([await seenBy(ann), await seenBy(ben)]).toEqual([1, 1]);
  // The list still gives Ann's name, although Ben can no longer read her profile. Without it he
  // could not tell whom to unblock.
  expect((await ben.rpc("blocked_people")).body).toEqual([{ id: ann.id, name: "Ann" }]);
  // What their open pages show is read anew.
  expect(told).toEqual([`inbox-${ben.id}`, `inbox-${ann.id}`]);
  await ben.rpc("unblock_person", { p_user: ann.id });
  expect(await seenBy(ann)).toBe(2);
});

const DEVICE = "0a0a0a0a0a0a";
const OTHER_DEVICE = "0b0b0b0b0b0b";
/**
 * Ann and Eve both show this one for v1. The claim_boat case comes with another and gets through
 * for Ann alone.
 */
const PROOF = "1".repeat(64);
/**
 * Ann's place, post and log entry lie here, and her boat's fix repeats the numbers. It is inside
 * BOX, as -30 is between -31 and -29 and 46.8 between 46 and 47, so map_posts has something to
 * find.
 */
const SPOT = { p_lon: -30, p_lat: 46.8 };
const BOX = { p_w: -31, p_s: 46, p_e: -29, p_n: 47 };
const DAY_MS = 86_400_000;
/**
 * Far ahead of the clock, so that a page of messages before it also takes in what the test has
 * just written.
 */
const LATER = "2040-01-01T00:00:00Z";
const PAGE = { p_before: LATER, p_n: 5 };

/** What Ann has: a boat that her friends see, in a flotilla, and one of everything that people write. */
async function annsThings(ann: MadePerson, ben: MadePerson, flo: MadePerson, backend: BackendServer) {
  // The ids are chosen here and not by the backend, so that later steps and the cases can name a
  // thing without reading it back.
  const [place, waiting, list, post] = [randomUUID(), randomUUID(), randomUUID(), randomUUID()];
  const [entry, photo, review, trip] = [randomUUID(), randomUUID(), randomUUID(), randomUUID()];
  // Makes a call as Ann and insists on 200, with the name beside the status. A step that failed
  // quietly would leave a thing missing, and the cases would then find it hidden for the wrong
  // reason.
  const did = async (name: string, args: object) => {
    const { status, body } = await ann.rpc(name, args);
    expect([name, status]).toEqual([name, 200]);
    return body;
  };
  const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date().toISOString() };
  await did("boat_live_save", { p_vessel: "v1", p_device: DEVICE, p_publish: fix, p_meta: null });
  await did("set_boat_sharing", { p_vessel: "v1", p_share: "friends" });
  const p_samples = [{ sample_at: fix.fixed_at, depth_below_transducer_m: 4 }];
  await did("publish_boat_instrument_samples", { p_vessel: "v1", p_device: DEVICE, p_samples });
  const link = await did("live_share_create", { p_vessel: "v1", p_start: null, p_from: "all", p_since: null });
  await did("place_add", { p_id: place, p_kind: "harbour", p_name: "Quay", ...SPOT });
  // Has to run before the second place is added. That one stays unapproved, which is why
  // place_detail shows it to Ann alone while the first is there for everybody.
  backend.command("approve 1");
  await ben.rpc("review_put", { p_id: review, p_place: place, p_rating: 5 });
  await ben.rpc("place_suggest", { p_place: place, p_fields: { description: "Deep" } });
  // Ann's own change comes after Ben's suggestion, which is left unanswered for suggestion_answer.
  // It also gives place_put_back an earlier state to return to.
  await did("place_edit", { p_id: place, p_fields: { description: "Shallow" } });
  await ann.rpc("request_crew_join", { p_vessel: "v1", p_device: OTHER_DEVICE, p_key: "k".repeat(87) });
  await did("place_add", { p_id: waiting, p_kind: "shop", p_name: "Bakery", ...SPOT });
  await did("list_create", { p_id: list, p_name: "Summer" });
  await did("map_post_add", { p_id: post, p_kind: "question", p_title: "Anybody here?", ...SPOT });
  // The photo comes before the log entry that lists it, and the tag after both. The cases on
  // photos, entries and tags all lead back to this one photo.
  await did("photo_begin", { p_id: photo, p_kind: "log" });
  await did("log_entry_add", { p_id: entry, p_aboard: "v1", p_title: "Out", p_photos: [photo], ...SPOT });
  await did("photo_tag_add", { p_photo: photo, p_person: ann.id, p_boat: null });
  await did("profile_shown", { p_all: false });
  // The trip is over and in the past: it ended two days ago and began a day before that, so three
  // days ago. Its update time is the end, not the present.
  const end_ms = Date.now() - 2 * DAY_MS;
  const times = { start_ms: end_ms - DAY_MS, end_ms, updated_at: new Date(end_ms).toISOString() };
  await ann.insert("trips", { id: trip, vessel_id: "v1", sketch: [[-30, 46]], ...times });
  const { db } = backend;
  // Marks the photo as finished straight in the database, which spares the upload of its files.
  // The test of signed links below goes the long way, with uploads and photo_done.
  db.run("UPDATE photos SET is_done = TRUE");
  // Its spot may be told by now.
  db.run("UPDATE log_entries SET posted_at = posted_at - :ago", { ago: 2 * DAY_MS });
  // For ids that the calls above did not take from the test. It reads one row without an order, so
  // it relies on the table holding just the one that was made for this test.
  const idOf = (table: string) => db.get<{ id: string }>(`SELECT id FROM ${table}`)?.id ?? "";
  const [tag, flotilla, suggestion] = [idOf("photo_tags"), idOf("flotillas"), idOf("place_suggestions")];
  const made = { place, waiting, list, post, entry, photo, review, suggestion, trip, tag, flotilla };
  return { ...made, link: String(link.id), ann: ann.id, ben: ben.id, flo: flo.id };
}

/**
 * Taken from what annsThings returns, so a thing added there can be used in the cases at once, and
 * a misspelt one does not compile.
 */
type Things = Awaited<ReturnType<typeof annsThings>>;
/** `part`: what of the answer counts. */
type Case = readonly [name: string, args: (things: Things) => object, who: string, part?: string];

/**
 * The id is new at each call, so no caller repeats the message of another. The sender is given
 * apart from the caller: in the chat_put case it is Ann's id throughout, and Eve's attempt counts
 * as stored too.
 */
const line = (sender: string) => ({ id: randomUUID(), thread: "c:v1", sender, body: "Hello", sent_at: LATER });
const boat = () => ({ p_vessel: "v1" });
/**
 * Ann's device, whoever calls. Eve came aboard with another one, and still gets through with this
 * one in vessel_watch_upload.
 */
const seat = () => ({ p_vessel: "v1", p_device: DEVICE });
const ann = ({ ann: p_user }: Things) => ({ p_user });
/**
 * Names stand in the order of the keys of callers in the test below, parted by one space. The
 * found names are joined in that order and compared as text, so "ben ann" would fail where "ann
 * ben" is right.
 */
const NOT_BLOCKED = "ann ben cara eve flo gil";
/** What is published is there for those too whom its author blocked. */
const EVERYBODY = "ann ben cara dan eve flo gil";
/**
 * Ann herself, her friend, her crew and her flotilla. Gil, who merely follows her, and Cara, who
 * has no tie to her, are left out, as is Dan.
 */
const MATES = "ann ben eve flo";

/** For whom there is something to see. Ben is a friend, Eve of the crew, Flo of the flotilla, Gil follows; Dan is blocked. */
const SEES: readonly Case[] = [
  ["profile_card", ann, NOT_BLOCKED],
  ["person_boats", ann, MATES],
  ["person_trips", ann, MATES],
  ["trip", ({ trip }) => ({ p_trip: trip }), MATES],
  ["log_entries", ann, MATES],
  ["log_entry", ({ entry }) => ({ p_id: entry }), MATES],
  ["log_near", () => ({ ...SPOT, p_nm: 5 }), MATES],
  ["photo_tags", ({ photo }) => ({ p_photo: photo }), MATES],
  ["photos_of", ({ ann: p_person }) => ({ p_person }), MATES],
  ["map_posts", () => BOX, NOT_BLOCKED],
  ["map_post", ({ post }) => ({ p_id: post }), NOT_BLOCKED],
  ["place_detail", ({ place }) => ({ p_id: place }), EVERYBODY],
  ["place_detail", ({ waiting }) => ({ p_id: waiting }), "ann"],
  ["place_reviews", ({ place }) => ({ p_id: place }), EVERYBODY],
  ["place_history", ({ place }) => ({ p_id: place }), EVERYBODY],
  ["list_read", ({ list }) => ({ p_id: list }), "ann"],
  ["boat_profile", boat, MATES],
  ["boat_sharing", boat, "ann eve"],
  // All sailors would have to see the boat.
  ["boat_journey", boat, ""],
  ["public_boat_track", () => ({ p_vessel: "v1", p_request: { mode: "overview" } }), ""],
  ["boat_projection", seat, "ann"],
  ["boat_instrument_history", () => ({ p_vessel: "v1", p_from: 0, p_to: 1e15 }), MATES],
  ["live_share_list", boat, "ann"],
  ["my_boat_settings", () => ({ p_vessels: ["v1"] }), "ann eve"],
  ["social_sync", () => ({ p_device: DEVICE, p_chart: [-31, 46, -29, 47], p_near: null }), MATES, "shared"],
  ["chat_put", ({ ann }) => ({ p_msgs: [line(ann)] }), "ann eve", "stored"],
  ["following_page", () => ({}), "ben eve gil", "items"],
  ["followed_people", () => ({}), "gil"],
  ["relay_ticket", () => ({ p_topic: "boat-v1" }), "ann eve"],
];

/** Who is not refused. */
const MAY: readonly Case[] = [
  ["block_person", ann, "ben cara dan eve flo gil"],
  ["follow_person", ann, "ben cara eve flo gil"],
  ["friend_request", ann, "ben cara eve flo gil"],
  [
    "chat_send",
    ({ ann: p_to }) => ({ p_id: randomUUID(), p_to, p_body: "Hello", p_sent_at: LATER }),
    "ben cara eve flo gil",
  ],
  ["call_signal", ({ ann: p_to }) => ({ p_to, p_call_id: "0a0a0a0a0a0a-abcd-12345678", p_event: "ring" }), "ben eve"],
  ["like", ({ entry }) => ({ p_kind: "log", p_id: entry, p_on: true }), MATES],
  ["map_post_close", ({ post }) => ({ p_id: post }), "ann"],
  ["log_entry_edit", ({ entry }) => ({ p_id: entry, p_aboard: null, p_title: "In", p_photos: [] }), "ann"],
  ["log_entry_delete", ({ entry }) => ({ p_id: entry }), "ann"],
  ["log_entry_add", () => ({ p_id: randomUUID(), p_aboard: "v1", p_title: "In", p_photos: [] }), "ann eve"],
  ["photo_tag_answer", ({ tag }) => ({ p_id: tag, p_show: false }), "ann"],
  ["photo_tag_add", ({ photo }) => ({ p_photo: photo, p_boat: "v1" }), "ann"],
  ["photo_tag_remove", ({ tag }) => ({ p_id: tag }), "ann"],
  ["photo_delete", ({ photo }) => ({ p_id: photo }), "ann"],
  ["photo_order", ({ photo }) => ({ p_ids: [photo] }), "ann"],
  ["photo_begin", () => ({ p_id: randomUUID(), p_kind: "boat", p_vessel: "v1" }), "ann"],
  ["place_edit", ({ place }) => ({ p_id: place, p_fields: { description: "New" } }), "ann"],
  ["place_remove", ({ waiting }) => ({ p_id: waiting }), "ann"],
  [
    "place_suggest",
    ({ place }) => ({ p_place: place, p_id: randomUUID(), p_fields: { description: "New" } }),
    "ben cara dan eve flo gil",
  ],
  ["place_put_back", ({ place }) => ({ p_place: place, p_rev: 1 }), "ann"],
  ["suggestion_answer", ({ suggestion }) => ({ p_id: suggestion, p_accept: true }), "ann"],
  ["review_delete", ({ review }) => ({ p_id: review }), "ben"],
  ["review_put", ({ place }) => ({ p_id: randomUUID(), p_place: place, p_rating: 4 }), "ben cara dan eve flo gil"],
  ["list_item_add", ({ list, place }) => ({ p_list: list, p_place: place }), "ann"],
  ["list_change", ({ list }) => ({ p_id: list, p_name: "Winter" }), "ann"],
  ["list_share", ({ list, ann: p_user }) => ({ p_list: list, p_user, p_role: null }), "ann"],
  ["set_boat_sharing", () => ({ p_vessel: "v1", p_share: "friends" }), "ann"],
  ["set_boat_about", () => ({ p_vessel: "v1", p_about: "" }), "ann"],
  ["set_boat_settings", () => ({ p_vessel: "v1", p_base: null, p_values: { name: "Duck" } }), "ann"],
  ["boat_live_save", () => ({ ...seat(), p_publish: null, p_meta: null }), "ann"],
  ["place_boat", () => ({ p_vessel: "v1", ...SPOT }), "ann"],
  ["claim_boat", () => ({ ...seat(), p_name: "Duck", p_proof: "2".repeat(64), p_captain: false }), "ann"],
  ["crew_people", () => ({ ...seat(), p_crew: "c1", p_proof: PROOF, p_people: [] }), "ann"],
  ["vessel_hand_over", () => ({ p_vessel: "v1", p_to: "flo@boats.example" }), "ann"],
  ["live_share_create", () => ({ p_vessel: "v1", p_from: "all" }), "ann"],
  ["live_share_set_from", ({ link }) => ({ p_link: link, p_from: "all" }), "ann"],
  ["live_share_revoke", ({ link }) => ({ p_id: link }), "ann"],
  ["publish_boat_instrument_samples", () => ({ ...seat(), p_samples: [] }), "ann"],
  ["answer_crew_join", ({ ann: asker }) => ({ ...seat(), p_for: OTHER_DEVICE, p_from: asker, p_answer: "{}" }), "ann"],
  ["vessel_watch_upload", () => ({ ...seat(), p_spans: [] }), "ann eve"],
  ["flotilla_leave", ({ flotilla }) => ({ p_id: flotilla }), "flo"],
  ["flotilla_transfer", ({ flotilla, flo }) => ({ p_id: flotilla, p_captain: flo }), "ann"],
  ["flotilla_disband", ({ flotilla }) => ({ p_id: flotilla }), "ann"],
  ["track_link_create", ({ trip }) => ({ p_trip: trip }), "ann"],
  ["chat_history", () => ({ p_thread: "c:v1", ...PAGE }), "ann eve"],
  ["chat_history", ({ post }) => ({ p_thread: `p:${post}`, ...PAGE }), NOT_BLOCKED],
  ["chat_history", ({ flotilla }) => ({ p_thread: `f:${flotilla}`, ...PAGE }), "ann eve flo"],
  ["chat_read", () => ({ p_thread: "c:v1", p_ids: [] }), "ann eve"],
];

/**
 * Thrown on purpose once an answer is there, so that perform gives up and takes back the changes.
 * A class of its own keeps it apart from real errors, which must not be swallowed.
 */
class Undone extends Error {}

/** Calls it as somebody, and takes back what it did. Refused: undefined. */
function tried(
  backend: BackendServer,
  me: string,
  name: string,
  args: object,
): { readonly answer: unknown } | undefined {
  // Stays undefined if the call throws a refusal, since it is set only after the answer has come
  // back. That is how the caller tells a refusal from an answer that is itself undefined or null.
  let done: { readonly answer: unknown } | undefined;
  try {
    backend.perform((asked) => {
      // The call is run directly with the person's id put in as the one who asks, without a
      // request or a token. The other fields of the context stay as perform made them.
      done = { answer: CALLS.get(name)?.answer(args, { ...asked, me }) };
      throw new Undone();
    });
  } catch (error) {
    // Undone and refusals are the two expected ways out. Anything else is a breakdown and fails
    // the test, instead of passing for a person who may not.
    if (!(error instanceof Undone) && !(error instanceof Refusal)) throw error;
    // A refusal with this one code is not taken as a no either. It ends the test, where other
    // refusals leave the result undefined.
    if (error instanceof Refusal && error.code === "22023") throw error;
  }
  return done;
}

/** Some calls answer what they refuse. */
const isRefused = (answer: unknown): boolean =>
  answer === false ||
  answer === "not_allowed" ||
  (isRecord(answer) && (shows(answer.refused) || answer.status === "refused"));

/** Null and empty lists show nothing. */
const shows = (answer: unknown): boolean =>
  typeof answer === "object" ? Object.values(answer ?? {}).some(shows) : answer !== undefined;

test("each caller sees and does what the rules say", async () => {
  const { backend, ann: owner, ben } = await madeBackend();
  // The people are made at the same time, but Promise.all returns them in the order of the names,
  // so that the next line can hand them out by position.
  const others = await Promise.all(["Cara", "Dan", "Eve", "Flo", "Gil"].map((name) => madePerson(backend, name)));
  const [cara, dan, eve, flo, gil] = others as [MadePerson, MadePerson, MadePerson, MadePerson, MadePerson];
  // The order of these keys is the order of names in the tables. Whoever is added here must be put
  // in the same place there.
  const callers = { ann: owner, ben, cara, dan, eve, flo, gil };
  const aboard = (p_vessel: string, p_device: string, p_captain: boolean) => ({
    ...{ p_vessel, p_device, p_captain, p_name: "Wild Duck", p_proof: PROOF },
  });
  // Ann claims the boat as captain and Eve as one of the crew, with the same proof but from
  // different devices. Flo takes a boat of her own, so that she shares the flotilla with Ann and
  // not the crew.
  await owner.rpc("claim_boat", aboard("v1", DEVICE, true));
  await eve.rpc("claim_boat", aboard("v1", "0e0e0e0e0e0e", false));
  await flo.rpc("claim_boat", aboard("v2", "0f0f0f0f0f0f", true));
  await owner.rpc("flotilla_create", { p_id: randomUUID(), p_name: "Summer" });
  // The flotilla's id also serves as the code with which Flo joins. It must exist before
  // annsThings runs, which reads it from the table.
  const [{ id }] = (await owner.rpc("my_flotillas")).body;
  await flo.rpc("flotilla_join", { p_code: id });
  const { token } = (await owner.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token: token });
  await gil.rpc("follow_person", { p_user: owner.id });
  const things = await annsThings(owner, ben, flo, backend);
  // The block comes last, when Ann's things are already there, so the cases show that it also
  // covers what was written before it.
  await owner.rpc("block_person", { p_user: dan.id });
  const found: [string, string][] = [];
  // Two tests of an answer. In SEES something must show: an empty list nested in a record does
  // not, but a plain 0 or false does, since any value other than undefined counts. In MAY it is
  // enough that the answer is not one of the forms of refusal.
  for (const [cases, isYes] of [
    [SEES, shows],
    [MAY, (answer: unknown) => !isRefused(answer)],
  ] as const) {
    for (const [name, args, , part] of cases) {
      const yes = Object.entries(callers).filter(([, { id: me }]) => {
        // The arguments are built anew for each person, with fresh random ids. As tried takes back
        // what was done, the order of cases does not matter: Ann's photo_delete leaves the photo
        // there for photo_order.
        const done = tried(backend, me, name, args(things));
        // With a part named, just that field of the answer is judged. Otherwise a record with
        // other fields filled would count as seen, even if the field in question were empty.
        return done !== undefined && isYes(part === undefined ? done.answer : recordOf(done.answer)[part]);
      });
      found.push([name, yes.map(([who]) => who).join(" ")]);
    }
  }
  // Compared as a whole at the end, so that one run shows all the differing cases. Where nobody
  // got through, the joined names are an empty text, as in the boat_journey case.
  expect(found).toEqual([...SEES, ...MAY].map(([name, , who]) => [name, who]));
});

/** What these answer and change is the caller's own, or what every sailor may; the rest has a case above. */
const OWN = `
  accept_friend_invite ais_photos blocked_people call_rings_open cancel_crew_join chat_left chat_since
  chat_threads create_friend_invite crew_device_seat crew_join_status delete_account_vessel
  delete_my_account diary_wanted end_crew flotilla_create flotilla_join friend_request_answer
  friend_request_cancel friend_requests list_create map_post_add map_post_told my_blocks my_contributions
  my_flotillas my_handle my_lists my_posts my_seats notices notices_read photo_done place_add place_claim
  place_flag places_index preview_friend_invite profile_hide profile_shown push_prefs push_prefs_set
  push_register push_unregister release_boat release_boat_lease report_content request_crew_join
  revoke_friend_invite set_contributor_since set_handle set_my_contacts track_have track_link_stop
  track_links track_put unblock_person unfollow_person`;

test("no call is left out", () => {
  // A set, because place_detail and chat_history have several cases under one name.
  const tried = new Set([...SEES, ...MAY].map(([name]) => name));
  const left = [...CALLS].filter(([name, { isOpen }]) => !isOpen && !tried.has(name)).map(([name]) => name);
  // Equality works both ways. A call without a case must be in OWN, and a name in OWN fails once
  // its call is gone, is open or has got a case. Both sides are sorted, so the order in the list
  // is free.
  expect(left.sort()).toEqual(OWN.trim().split(/\s+/).sort());
});

test("no answer to a question tells what the answers themselves leave out", async () => {
  let now = Date.parse("2026-05-01T12:00:00Z");
  // The token lasts 24 hours because the clock jumps by 12 below. A shorter life could end the
  // sign-ins in the middle of the test.
  const { backend, ann, ben } = await madeBackend({ now: () => now, tokenLifeS: 86_400 });
  const cara = await madePerson(backend, "Cara");
  const seat = { p_vessel: "v1", p_device: DEVICE };
  await ann.rpc("claim_boat", { ...seat, p_name: "Duck", p_proof: PROOF, p_captain: true });
  const sail = (lon: number, track: readonly (readonly number[])[]) => {
    const fix = { tier: 2, lon, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString(), track };
    return ann.rpc("boat_live_save", { ...seat, p_publish: fix, p_meta: null });
  };
  // A point from before the friendship. It is sent again with the later track, and Ben must not
  // get it.
  const early = [-30, 46.8, now];
  await sail(-30, [early]);
  now += DAY_MS / 2;
  const { token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token: token });
  await sail(-29.9, [early, [-29.9, 46.8, now]]);
  const tracks = (where: readonly unknown[], order: readonly unknown[] = []) =>
    ben.select("boat_tracks", { columns: ["vessel_id", "track"], where, order });
  // Ann sent two points, and Ben gets the second alone. It bears the very time at which he became
  // a friend, so a point of that same moment is already his to see.
  expect((await tracks([["vessel_id", "eq", "v1"]])).body).toEqual([{ vessel_id: "v1", track: [[-29.9, 46.8, now]] }]);
  // Which text is greater would tell the rest of it, letter by letter.
  expect([(await tracks([["track", "gte", "[[-30"]])).status, (await tracks([], [["track", "asc"]])).status]).toEqual([
    ...[400, 400],
  ]);

  // Gives the boat watch data before a stranger asks to delete her. Cara's answer may not carry a
  // reason, which would tell her something about a boat that is not hers.
  const p_spans = [[null, now, null, null]];
  await ann.rpc("vessel_watch_upload", { ...seat, p_spans });
  expect((await cara.rpc("delete_account_vessel", { p_vessel: "v1" })).body).not.toHaveProperty("reason");

  const photo = randomUUID();
  await ann.rpc("photo_begin", { p_id: photo, p_kind: "person" });
  const paths = ["f", "t"].map((size) => `${photo}/${size}.jpg`);
  // Both sizes are uploaded before photo_done is called.
  for (const path of paths)
    await ann.send("POST", `storage/v1/object/social/${path}`, new Uint8Array([0xff, 0xd8, 0xff]));
  await ann.rpc("photo_done", { p_id: photo });
  const [{ signedUrl }] = (await cara.send("POST", "storage/v1/sign/social", { paths, seconds: 3600 })).body;
  expect((await fetch(signedUrl)).status).toBe(200);
  await ann.rpc("block_person", { p_user: cara.id });
  // The link was signed for an hour and the clock has not moved since, so it is the block that
  // turns 200 into 403. Cara's own list stays empty: nothing there tells her that she was blocked.
  expect([(await fetch(signedUrl)).status, (await cara.rpc("my_blocks")).body]).toEqual([403, []]);
});

test("who seems to be everywhere sees no boats nearby and is seen by none", async () => {
  let now = Date.parse("2026-05-01T12:00:00Z");
  const { ann, ben } = await madeBackend({ now: () => now });
  // Claims the boat and reports her at the present time of the test's clock. Two calls without a
  // change of the clock therefore put a person in two places at one moment.
  const sail = async (who: MadePerson, p_vessel: string, lon: number) => {
    const seat = { p_vessel, p_device: DEVICE };
    await who.rpc("claim_boat", { ...seat, p_name: p_vessel, p_proof: PROOF, p_captain: true });
    const fix = { tier: 2, lon, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
    await who.rpc("boat_live_save", { ...seat, p_publish: fix, p_meta: null });
  };
  const met = async () => {
    const near = { p_device: "", p_chart: [-31, 46, -28, 47], p_near: null };
    // Ann asks first and Ben second, and the answers keep that order. The chart reaches from -31
    // to -28, wide enough for both boats wherever they are put.
    const answers = await Promise.all([ann, ben].map((who) => who.rpc("social_sync", near)));
    return answers.map(({ body }) =>
      body.chart
        .map((row: { vessel_id: string }) => row.vessel_id)
        .sort()
        .join(" "),
    );
  };
  await sail(ann, "duck", -30);
  await sail(ben, "gannet", -28.5);
  // The boats are 1.5 degrees of longitude apart, about 62 nautical miles at this latitude, and
  // each person gets just their own.
  expect(await met()).toEqual(["duck", "gannet"]);
  await sail(ben, "gannet", -30);
  // Ben has crossed that distance in no time. He now gets nothing, not even his own boat, and Ann
  // does not get his.
  expect(await met()).toEqual(["duck", ""]);
  // Nor with another boat, nor in small steps.
  await sail(ben, "heron", -30.01);
  // Nine steps of 0.01 degree, from -29.99 to -29.91, while the clock stands still. Each is less
  // than half a nautical mile, but together with the way from -30 they make some 3.7 in no time,
  // and Ann loses her view as well.
  for (let step = 1; step < 10; step += 1) await sail(ann, "duck", -30 + step / 100);
  expect(await met()).toEqual(["", ""]);
  // Both now lie still at one spot for six reports, a minute apart. The clock moves before the
  // reports, so that each has a later time than the last, and after the sixth both see both boats.
  // The heron, which did not report again, is in neither answer.
  for (let minute = 0; minute < 6; minute += 1) {
    now += 60_000;
    await sail(ann, "duck", -30);
    await sail(ben, "gannet", -30);
  }
  expect(await met()).toEqual(["duck gannet", "duck gannet"]);
});
