import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { type MadeAnswer, type MadePerson, madeBackend, madePerson } from "../../test/made/madeBackend.ts";
import { CALLS } from "./features.ts";

test("without a sign-in only open calls answer", async () => {
  const { nobody } = await madeBackend();
  for (const [name, { isOpen }] of CALLS) {
    if (!isOpen) expect([name, (await nobody.rpc(name)).status]).toEqual([name, 401]);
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

const SEAT = { p_vessel: "v1", p_name: "Wild Duck", p_proof: "1".repeat(64), p_captain: false };
const DEVICE = "0a0a0a0a0a0a";

/** What Ann has: a boat that her friends see, and one of everything that people write. */
async function annsThings(ann: MadePerson, approve: () => void) {
  const [place, waiting, list, post, entry, photo] = Array.from({ length: 6 }, () => randomUUID());
  const spot = { p_lon: -30, p_lat: 46.8 };
  const did = async (name: string, args: object) =>
    expect([name, (await ann.rpc(name, args)).status]).toEqual([name, 200]);
  const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date().toISOString() };
  await did("boat_live_save", { p_vessel: "v1", p_device: DEVICE, p_publish: fix, p_meta: null });
  await did("set_boat_sharing", { p_vessel: "v1", p_share: "friends" });
  await did("place_add", { p_id: place, p_kind: "harbour", p_name: "Quay", ...spot });
  approve();
  await did("place_add", { p_id: waiting, p_kind: "shop", p_name: "Bakery", ...spot });
  await did("list_create", { p_id: list, p_name: "Summer" });
  await did("map_post_add", { p_id: post, p_kind: "question", p_title: "Anybody here?", ...spot });
  await did("photo_begin", { p_id: photo, p_kind: "boat", p_vessel: "v1" });
  await did("log_entry_add", { p_id: entry, p_aboard: "v1", p_title: "Out", p_photos: [] });
  await did("profile_shown", { p_all: false });
  return { place, waiting, list, post, entry, photo };
}

type Things = Awaited<ReturnType<typeof annsThings>>;
type Case = readonly [name: string, args: (things: Things, annId: string) => object, who: string];

/** `who`: for whom there is something to see, or who may. The crew is Eve, the friend Ben; Dan is blocked. */
const CASES: readonly Case[] = [
  ["profile_card", (_, p_user) => ({ p_user }), "ann ben cara eve"],
  ["block_person", (_, p_user) => ({ p_user }), "ben cara dan eve"],
  ["follow_person", (_, p_user) => ({ p_user }), "ben cara eve"],
  ["person_trips", (_, p_user) => ({ p_user }), "ann ben eve"],
  ["log_entries", (_, p_user) => ({ p_user }), "ann ben eve"],
  ["log_entry", ({ entry }) => ({ p_id: entry }), "ann ben eve"],
  ["map_post", ({ post }) => ({ p_id: post }), "ann ben cara eve"],
  ["map_post_close", ({ post }) => ({ p_id: post }), "ann"],
  ["place_detail", ({ place }) => ({ p_id: place }), "ann ben cara eve"],
  ["place_detail", ({ waiting }) => ({ p_id: waiting }), "ann"],
  ["place_edit", ({ place }) => ({ p_id: place, p_fields: { description: randomUUID() } }), "ann"],
  ["place_history", ({ place }) => ({ p_id: place }), "ann ben cara eve"],
  ["list_read", ({ list }) => ({ p_id: list }), "ann"],
  ["list_change", ({ list }) => ({ p_id: list, p_name: "Winter" }), "ann"],
  ["photo_done", ({ photo }) => ({ p_id: photo }), ""],
  ["boat_profile", () => ({ p_vessel: "v1" }), "ann ben eve"],
  ["boat_sharing", () => ({ p_vessel: "v1" }), "ann eve"],
  ["set_boat_sharing", () => ({ p_vessel: "v1", p_share: "friends" }), "ann"],
  ["set_boat_about", () => ({ p_vessel: "v1", p_about: "" }), "ann"],
  ["boat_projection", () => ({ p_vessel: "v1", p_device: DEVICE }), "ann"],
  ["boat_instrument_history", () => ({ p_vessel: "v1", p_from: 0, p_to: 1 }), "ann ben eve"],
  ["live_share_list", () => ({ p_vessel: "v1" }), "ann"],
  ["relay_ticket", () => ({ p_topic: "boat-v1" }), "ann eve"],
  ["vessel_watch_upload", () => ({ p_vessel: "v1", p_device: DEVICE, p_spans: [] }), "ann eve"],
  ["chat_history", () => ({ p_thread: "c:v1", p_before: "2030-01-01", p_n: 1 }), "ann eve"],
  ["chat_history", ({ post }) => ({ p_thread: `p:${post}`, p_before: "2030-01-01", p_n: 1 }), "ann ben cara eve"],
];
/** Of these an empty answer is a yes: what counts is that they do not refuse. */
const MAY = new Set(["chat_history", "live_share_list", "boat_instrument_history", "person_trips"]);

const isYes = (name: string, { status, body }: MadeAnswer): boolean => {
  if (status !== 200) return false;
  if (body === null) return !CASES_THAT_SHOW.has(name);
  return MAY.has(name) || !Array.isArray(body) || body.length > 0;
};
const CASES_THAT_SHOW = new Set(
  "profile_card person_trips log_entry map_post place_detail list_read boat_profile boat_sharing".split(" "),
);

test("each caller sees and does what the rules say", async () => {
  const { backend, ann, ben } = await madeBackend();
  const [cara, dan, eve] = [
    await madePerson(backend, "Cara"),
    await madePerson(backend, "Dan"),
    await madePerson(backend, "Eve"),
  ];
  const callers = { ann, ben, cara, dan, eve };
  await ann.rpc("claim_boat", { ...SEAT, p_device: DEVICE });
  await eve.rpc("claim_boat", { ...SEAT, p_device: "0e0e0e0e0e0e" });
  const { token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token: token });
  const things = await annsThings(ann, () => backend.command("approve 1"));
  await ann.rpc("block_person", { p_user: dan.id });
  for (const [name, args, wanted] of CASES) {
    const may: string[] = [];
    for (const [who, { rpc }] of Object.entries(callers)) {
      if (isYes(name, await rpc(name, args(things, ann.id)))) may.push(who);
      // The next case finds everybody as they were.
      if (name === "block_person" && who !== "ann")
        await callers[who as keyof typeof callers].rpc("unblock_person", { p_user: ann.id });
    }
    expect([name, may.join(" ")]).toEqual([name, wanted]);
  }
});
