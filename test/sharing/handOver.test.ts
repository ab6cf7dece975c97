/*
 * Compares what five askers are told before and after Ann gives her boat to Ben by his e-mail
 * address: Ann, her mate, her friend, a stranger and somebody without an account. The setup first
 * makes a place, review, photo, log entry, post, flotilla and live link, so that the questions
 * have something to answer. Each round of asking yields a list of the questions whose answers name
 * Ben, and the handover must leave that list as it was.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../made/madeBackend.ts";
import { askEverything } from "./everyCall.ts";

const AT = { p_lon: -30, p_lat: 46.8 };
/**
 * Drops the dashes and keeps twelve characters, so an id beginning 3f2a9c1e-77b0 gives the device
 * 3f2a9c1e77b0.
 */
const seatOf = (who: MadePerson) => ({ p_vessel: "duck", p_device: who.id.replaceAll("-", "").slice(0, 12) });

it("tells nobody whose address it is that a boat is given to", async () => {
  const { backend, ann, ben } = await madeBackend();
  const [mate, friend, stranger] = [
    await madePerson(backend, "Cara"),
    await madePerson(backend, "Dan"),
    await madePerson(backend, "Eve"),
  ];
  // The name is compared along with the status, so that a failure shows which call was refused.
  const did = async (who: MadePerson, name: string, args: object = {}) => {
    const { status, body } = await who.rpc(name, args);
    expect([name, status]).toEqual([name, 200]);
    return body;
  };
  await did(ben, "profile_shown", { p_all: false });
  const { token: invite_token } = await did(ann, "create_friend_invite");
  await did(friend, "accept_friend_invite", { invite_token });
  for (const who of [ann, mate]) {
    const claim = { ...seatOf(who), p_name: "Duck", p_proof: "1".repeat(64), p_captain: who === ann };
    expect(await did(who, "claim_boat", claim)).toBe(true);
  }
  const boats = ["duck"];
  const [flotilla, place, review, entry, post] = [randomUUID(), randomUUID(), randomUUID(), randomUUID(), randomUUID()];
  await did(ann, "set_boat_sharing", { p_vessel: "duck", p_share: "everyone" });
  await did(ann, "set_boat_settings", { p_vessel: "duck", p_base: null, p_values: { draftM: 2 } });
  await did(ann, "flotilla_create", { p_id: flotilla, p_name: "Summer" });
  const link = await did(ann, "live_share_create", { p_vessel: "duck", p_start: null, p_from: "all", p_since: null });
  await did(stranger, "place_add", { p_id: place, p_kind: "harbour", p_name: "Quay", ...AT });
  backend.command("approve 1");
  await did(ann, "review_put", { p_id: review, p_place: place, p_rating: 4 });
  // Of the boat, and of whatever else a photo of hers may be made to name.
  for (const more of [{}, { p_place: place }, { p_place: place, p_review: review }, { p_mmsi: 1 }]) {
    // Called without did: a combination may be refused without failing the test, and one accepted
    // photo is enough for what follows.
    await ann.rpc("photo_begin", { p_id: randomUUID(), p_kind: "boat", p_vessel: "duck", ...more });
  }
  backend.db.run("UPDATE photos SET is_done = TRUE");
  const { id: photo } = backend.db.get<{ id: string }>("SELECT id FROM photos") ?? { id: "" };
  await did(ann, "log_entry_add", { p_id: entry, p_aboard: "duck", p_title: "Out", p_photos: [photo], ...AT });
  await did(ann, "map_post_add", { p_id: post, p_kind: "question", p_title: "Here?", p_photo_id: photo, ...AT });

  const ids = {
    ...{ people: [ann, mate, friend, stranger].map(({ id }) => id), boats, places: [place], posts: [post] },
    ...{ entries: [entry], lists: [], trips: [], flotillas: [flotilla], links: [link.id], tokens: [link.token] },
    handles: ["none"],
  };
  /** The questions whose answers name him. */
  const named = () => {
    const found: string[] = [];
    for (const me of [ann.id, mate.id, friend.id, stranger.id, null]) {
      backend.perform((asked) =>
        askEverything(asked, me, ids, (question, answer) => {
          // Stringify gives undefined for an undefined answer, on which includes would throw.
          // Below, Ben counts only as a whole word, so Benefit would not match.
          const text = JSON.stringify(answer) ?? "";
          if (text.includes(ben.id) || /\bBen\b/.test(text)) found.push(`${me} ${question}`);
        }),
      );
    }
    return found;
  };
  // Taken as a baseline, since something may name Ben already; the exact comparison also catches a
  // question that stops naming him.
  const before = named();
  await did(ann, "vessel_hand_over", { p_vessel: "duck", p_to: ben.email });
  expect(named()).toEqual(before);
});
