/*
 * Plays sailors and the desk against a made backend, to pin down what the calls for places,
 * reviews, photos and lists answer and what then stands on the chart. Each test builds its own
 * backend, so desk numbers start again at 1 and no state passes between tests. Within a test the
 * order counts: sailors write through calls, the desk settles what waits by its number, and the
 * chart, notices and history are read after that. The chart is read through index, signed
 * addresses and cell files, so publishing is tested along with the calls.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import type { PlaceRecord } from "../../../../src/places/placeRecord.ts";
import { parsePlacesCellFile, parsePlacesIndex } from "../../../../src/places/placesIndex.ts";
import { type MadePerson, madeBackend, madePerson } from "../../../../test/made/madeBackend.ts";

/**
 * Distances in the tests start from here: 0.001 degrees of latitude is about 111 m, within the 300
 * m where a like name counts as the same place, while 46.7 lies some 11 km to the south.
 */
const COVE = { p_kind: "anchorage", p_name: "Otter Cove", p_lon: -29.9, p_lat: 46.8, p_description: "Sand" };
const JPEG = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3]);

/**
 * The caller makes the id; the backend hands none out. Fields in more win over COVE because they
 * are spread last, and a refused place fails here at once.
 */
async function added(who: MadePerson, more: object = {}): Promise<string> {
  const p_id = randomUUID();
  expect(await who.rpc("place_add", { p_id, ...COVE, ...more })).toMatchObject({ status: 200 });
  return p_id;
}

/** What the chart of this person shows. */
async function published(who: MadePerson): Promise<readonly PlaceRecord[]> {
  // Read anew on every call, because approvals and edits between two calls change what the cells
  // hold.
  const { cells } = parsePlacesIndex((await who.rpc("places_index")).body);
  const paths = [...cells.values()].map(({ file }) => file);
  const signed = (await who.send("POST", "storage/v1/sign/places", { paths, seconds: 60 })).body;
  const files = [...cells].map(async ([name, cell]) => {
    // Matched by path, so the order of the signed answers does not matter. A cell without an
    // answer makes the destructuring throw, which fails the test.
    const { signedUrl } = signed.find(({ path }: { path: string }) => path === cell.file);
    return parsePlacesCellFile(name, cell, await (await fetch(signedUrl)).text());
  });
  // The places come grouped by cell in the order of the index, so a test with several looks them
  // up by id or expects the same of each.
  return (await Promise.all(files)).flat();
}

it("shows a new place to its author alone until the desk approves it", async () => {
  const { backend, ann, ben } = await madeBackend();
  const id = await added(ann);
  expect([await published(ben), (await ben.rpc("place_detail", { p_id: id })).body]).toEqual([[], null]);
  expect((await ann.rpc("my_contributions", { p_kind: "places" })).body).toMatchObject([{ id, status: "pending" }]);
  expect(backend.command("places")).toBe("1  new place Otter Cove, from Ann");
  expect(backend.command("approve 1")).toBe("Approved: Otter Cove.");
  expect(await published(ben)).toMatchObject([
    { id, name: "Otter Cove", source: "sailor", author_id: ann.id, rating_avg: null },
  ]);
  expect((await ann.rpc("notices")).body).toMatchObject([{ kind: "place_approved", subject: { place: { id } } }]);
  // It is offered to whoever adds it again, also with a slip in its name.
  const again = { p_id: randomUUID(), ...COVE, p_name: "Oter Cove", p_lat: 46.801 };
  // A new id does not hide the likeness: 46.801 is about 111 m from 46.8, and "Oter" is a near
  // miss of "Otter".
  expect((await ben.rpc("place_add", again)).body).toMatchObject({
    hint: "may_exist",
    details: { id, name: "Otter Cove" },
  });
  // p_different skips the comparison, so the same fields now pass and wait at the desk as number
  // 2.
  expect((await ben.rpc("place_add", { ...again, p_different: true })).status).toBe(200);
  expect(backend.command("decline 2 Is there already")).toBe("Declined: Oter Cove.");
  expect((await ben.rpc("my_contributions", { p_kind: "places" })).body).toMatchObject([
    { status: "removed", declined: { why: "Is there already" } },
  ]);
  // Once live, a place can no longer be taken away by its author; the refusal leaves it on the
  // chart.
  expect((await ann.rpc("place_remove", { p_id: id })).body.hint).toBe("not_available");
  expect(await published(ann)).toHaveLength(1);
});

it("takes the author's words at once, and a new name when the desk agrees; older versions come back", async () => {
  const { backend, ann } = await madeBackend();
  const p_id = await added(ann);
  backend.command("approve 1");
  // Gives the hint of a refusal or else the new revision, so both can be compared in the same way.
  const edit = async (p_rev: number, p_fields: object) => {
    const { body } = await ann.rpc("place_edit", { p_id, p_rev, p_fields });
    return body.hint ?? body;
  };
  // One edit makes two versions: the description is live as revision 2, the name waits as revision
  // 3, and the answer is the higher. Approving the place had left it at revision 1.
  expect(await edit(1, { name: "Safe Cove", description: "Sand and weed" })).toBe(3);
  // "Mud" comes with revision 1 while the place is at 3. The other edit has the right revision but
  // repeats what the place already says.
  expect([await edit(1, { description: "Mud" }), await edit(3, { description: "Sand and weed" })]).toEqual([
    "stale",
    "unchanged",
  ]);
  expect(await published(ann)).toMatchObject([{ name: "Otter Cove", description: "Sand and weed" }]);
  expect(backend.command("approve 2")).toBe("Approved: Otter Cove.");
  expect(await published(ann)).toMatchObject([{ name: "Safe Cove", description: "Sand and weed" }]);
  // The second time because the first answer was lost.
  for (let i = 0; i < 2; i += 1) {
    // The first round writes revision 4. The second finds nothing left to change, recognises
    // revision 4 as the same request and answers 4 again.
    expect((await ann.rpc("place_put_back", { p_place: p_id, p_rev: 1 })).body).toBe(4);
  }
  expect(await published(ann)).toMatchObject([{ name: "Otter Cove", description: "Sand" }]);
  expect((await ann.rpc("place_history", { p_id })).body).toMatchObject([
    { rev: 4, reverted_to: 1, by: "Ann", mine: true, status: "live" },
    { rev: 3, fields: { name: "Safe Cove" } },
    { rev: 2, fields: { description: "Sand and weed" } },
    { rev: 1, fields: { name: "Otter Cove" } },
  ]);
});

it("asks the sailor of a place about the changes that others suggest", async () => {
  const { backend, ann, ben } = await madeBackend();
  const p_place = await added(ann);
  backend.command("approve 1");
  // A suggestion that went through has no hint, so undefined stands for success here.
  const suggest = async (who: MadePerson, name: string) =>
    (await who.rpc("place_suggest", { p_place, p_fields: { name }, p_note: "So the sign says" })).body?.hint;
  expect([await suggest(ann, "Mine"), await suggest(ben, "Otter Cove"), await suggest(ben, "Otters' Cove")]).toEqual([
    "yours",
    "unchanged",
    undefined,
  ]);
  // The same suggestion again must not pile up: below, ann finds a single open one, and the rest
  // of the list is empty.
  await suggest(ben, "Otters' Cove");
  const [suggestion, ...more] = (await ann.rpc("my_contributions", { p_kind: "received" })).body;
  expect([suggestion, more]).toMatchObject([{ by: "Ben", status: "open", fields: { name: "Otters' Cove" } }, []]);
  const answer = { p_id: suggestion.id, p_accept: true, p_reason: "" };
  // The calls run in this order. Ben cannot accept his own suggestion, and his refused try leaves
  // it open for ann.
  expect([
    (await ben.rpc("suggestion_answer", answer)).status,
    (await ann.rpc("suggestion_answer", answer)).status,
    // Sent again because the answer was lost.
    (await ann.rpc("suggestion_answer", answer)).status,
  ]).toEqual([403, 200, 200]);
  expect(await published(ben)).toMatchObject([{ name: "Otters' Cove" }]);
  expect((await ben.rpc("notices")).body).toMatchObject([{ kind: "suggestion_accepted" }]);
  expect((await ann.rpc("notices")).body[0]).toMatchObject({ kind: "place_suggestion", state: "accepted" });
  // The sailor who accepted stands as the version's author, and the one who suggested it is named
  // beside her.
  expect((await ben.rpc("place_history", { p_id: p_place })).body[0]).toMatchObject({
    by: "Ann",
    suggestion_by: "Ben",
  });
  await suggest(ben, "Otter Hole");
  const [{ id: p_id }] = (await ann.rpc("my_contributions", { p_kind: "received" })).body;
  await ann.rpc("suggestion_answer", { p_id, p_accept: false, p_reason: "" });
  const declined = async (who: MadePerson) =>
    (await who.rpc("place_history", { p_id: p_place })).body.filter(
      ({ status }: { status: string }) => status === "declined",
    );
  // Cem has no part in the place. Ann finds the declined suggestion in its history, and for Cem it
  // is left out.
  const [seen, unseen] = [await declined(ann), await declined(await madePerson(backend, "Cem"))];
  expect([seen, unseen]).toMatchObject([[{ by: "Ben", mine: false, fields: { name: "Otter Hole" } }], []]);
});

it("lets the desk answer for Quillomarn's own places: changes, claims and copies", async () => {
  const { backend, ann, ben } = await madeBackend();
  // The second place lies on the same spot with like words, so p_different lets it past the check
  // for copies.
  const [own, copy] = [await added(ann), await added(ann, { p_name: "The Cove of Otters", p_different: true })];
  for (const number of [1, 2]) backend.command(`approve ${number}`);
  // Written straight to the database. Without an author there is no sailor to ask, so what others
  // say of these places goes to the desk.
  backend.perform(({ db }) => db.run("UPDATE places SET source = 'quillomarn', author = NULL"));
  await ben.rpc("place_suggest", { p_place: own, p_fields: { kind: "mooring" }, p_note: "Buoys now" });
  await ben.rpc("place_claim", { p_place: own, p_how: "Call the number on the sign", p_note: "" });
  await ben.rpc("place_flag", { p_place: copy, p_reason: "duplicate", p_note: "", p_duplicate: own });
  // The two approvals used up 1 and 2, so the new matters are 3 to 5 in the order in which they
  // came.
  expect(backend.command("places")?.split("\n")).toEqual([
    '3  suggested change of Otter Cove, from Ben: {"kind":"mooring"} Buoys now',
    "4  claim to own Otter Cove, from Ben: Call the number on the sign",
    "5  said to be a copy: The Cove of Otters, from Ben: of Otter Cove",
  ]);
  expect((await ben.rpc("place_detail", { p_id: own })).body.can_edit).toBe(false);
  const claims = async () => (await ben.rpc("my_contributions", { p_kind: "claims" })).body;
  expect(await claims()).toMatchObject([{ place_id: own, place_name: "Otter Cove", status: "open" }]);
  for (const line of ["approve 3", "grant 4", "approve 5"]) expect(backend.command(line)).toContain("Approved");
  expect(await claims()).toMatchObject([{ status: "accepted" }]);
  expect((await ben.rpc("place_detail", { p_id: own })).body.can_edit).toBe(true);
  // toMatchObject compares the length of arrays too, so a single element also proves that the copy
  // has left the chart.
  expect(await published(ann)).toMatchObject([{ id: own, kind: "mooring" }]);
  const kinds = (await ben.rpc("notices")).body.map(({ kind }: { kind: string }) => kind);
  // The latest comes first: the claim was granted after the suggestion was approved. Exact
  // equality shows too that the flag brings ben no notice.
  expect(kinds).toEqual(["claim_granted", "suggestion_accepted"]);
  expect([backend.command("approve 5"), backend.command("places")]).toEqual([
    "Number 5 does not exist. Type approve NUMBER",
    "Nothing waits.",
  ]);
});

it("keeps one review of each sailor, with its photos, and counts them in the place's rating", async () => {
  const { backend, ann, ben } = await madeBackend();
  const p_place = await added(ann);
  backend.command("approve 1");
  const review = {
    p_id: randomUUID(),
    p_place,
    p_rating: 4,
    p_body: "Quiet",
    p_visited: "2026-05",
    p_topics: ["holding"],
  };
  expect((await ann.rpc("review_put", review)).body.hint).toBe("own_place");
  expect((await ben.rpc("review_put", { ...review, p_body: "3 m deep" })).body.hint).toBe("text_rule");
  // The second call has the same id and replaces the first, so the place ends with an average of 5
  // from 1 review, not 4.5 from 2.
  for (const p_rating of [4, 5]) expect((await ben.rpc("review_put", { ...review, p_rating })).status).toBe(200);

  const p_id = randomUUID();
  expect((await ben.rpc("photo_begin", { p_id, p_kind: "place", p_place, p_review: review.p_id })).status).toBe(200);
  for (const size of ["f", "t"]) {
    const path = `storage/v1/object/social/${p_id}/${size}.jpg`;
    // Only the one who began the photo may put its files. Ann tries first, so her 403 cannot come
    // from a file that is already there.
    expect([(await ann.send("POST", path, JPEG)).status, (await ben.send("POST", path, JPEG)).status]).toEqual([
      403, 200,
    ]);
  }
  const sign = async () =>
    (await ann.send("POST", "storage/v1/sign/social", { paths: [`${p_id}/t.jpg`], seconds: 60 })).body[0].signedUrl;
  // Both files are there, but signing answers null until photo_done has been called.
  expect(await sign()).toBeNull();
  expect((await ben.rpc("photo_done", { p_id })).status).toBe(200);
  expect(await sign()).toContain("/storage/v1/object/sign/social/");
  await ann.rpc("like", { p_kind: "photo", p_id, p_on: true });

  expect((await ann.rpc("place_reviews", { p_id: p_place })).body).toMatchObject([
    {
      name: "Ben",
      mine: false,
      rating: 5,
      edited: true,
      topics: ["holding"],
      photos: [{ id: p_id, likes: 1, liked: true }],
    },
  ]);
  expect(await published(ann)).toMatchObject([{ rating_avg: 5, review_n: 1, excerpts: [{ body: "Quiet" }] }]);
  expect((await ben.rpc("place_detail", { p_id: p_place })).body).toMatchObject({ my_review: { rating: 5 } });
  // The notice still tells of the first rating, 4, though the review now says 5: changing a review
  // neither rewrites the notice nor adds a newer one.
  expect((await ann.rpc("notices")).body[0]).toMatchObject({ kind: "place_review", subject: { rating: 4 } });

  // A blocked sailor's is neither listed nor counted.
  const detail = async () => (await ann.rpc("place_detail", { p_id: p_place })).body;
  expect(await detail()).toMatchObject({ rating_avg: 5, review_n: 1 });
  await ann.rpc("block_person", { p_user: ben.id });
  // With no readable review left the average is null, not 0.
  expect(await detail()).toMatchObject({ rating_avg: null, review_n: 0 });
});

it("shows a published place to whom its author blocked as to everybody, without her name, and asks her nothing of his", async () => {
  const { backend, ann, ben } = await madeBackend();
  const id = await added(ann);
  backend.command("approve 1");
  const suggested = { p_place: id, p_fields: { kind: "mooring" }, p_note: "Buoys now" };
  await ann.rpc("block_person", { p_user: ben.id });
  // The two sides of a block differ: ben, who was blocked, still reads the place without its
  // credit, while ann, who blocked him, gets null for his place further down.
  expect((await ben.rpc("place_detail", { p_id: id })).body).toMatchObject({ credit: null, can_edit: false });
  expect((await ben.rpc("place_history", { p_id: id })).body).toMatchObject([{ by: null }]);
  // Ben gets the usual 200, so nothing here tells him of the block; the suggestion goes to the
  // desk as number 2 instead of to ann.
  expect((await ben.rpc("place_suggest", suggested)).status).toBe(200);
  expect((await ann.rpc("my_contributions", { p_kind: "received" })).body).toEqual([]);
  expect(backend.command("approve 2")).toContain("Approved");
  expect(await published(ben)).toMatchObject([{ kind: "mooring" }]);
  // Who blocked somebody wants to see nothing of theirs.
  const his = await added(ben, { p_name: "Gull Rock", p_lat: 46.7 });
  backend.command("approve 3");
  expect((await ann.rpc("place_detail", { p_id: his })).body).toBeNull();
  // Her photo of it names her to him no longer.
  backend.db.run(
    "INSERT INTO photos (id, kind, author, place, is_done, at) VALUES ('1', 'place', :ann, :his, TRUE, 0)",
    {
      ...{ ann: ann.id, his },
    },
  );
  expect((await ben.rpc("my_contributions", { p_kind: "places" })).body).toMatchObject([{ id: his, photos: [] }]);
});

it("hides what three people reported until somebody decides", async () => {
  const { backend, ann, ben } = await madeBackend();
  const id = await added(ann);
  backend.command("approve 1");
  const people = [ben, await madePerson(backend, "Cara"), await madePerson(backend, "Dan")];
  for (const who of people) {
    // Checked before each report, which proves that two reports leave the place up and that the
    // third takes it down.
    expect(await published(ben)).toHaveLength(1);
    await who.rpc("report_content", { p_kind: "place", p_id: id, p_reason: "spam", p_note: "" });
  }
  expect(await published(ben)).toEqual([]);
  expect((await ann.rpc("my_contributions", { p_kind: "places" })).body).toMatchObject([{ status: "hidden" }]);
  expect(backend.command("reports")?.split("\n")).toHaveLength(3);
  // Array elements are evaluated in order, so the chart is read after the place has been kept.
  expect([backend.command("keep 1"), await published(ben)]).toMatchObject(["The place stays.", [{ id }]]);
});

it("leaves approved places on the chart when their sailor goes, and nothing else of hers", async () => {
  const { backend, ann, ben } = await madeBackend();
  const place = await added(ann);
  const other = await added(ben, { p_name: "Gull Rock", p_lat: 46.7 });
  backend.command("approve 1");
  backend.command("approve 2");
  await added(ann, { p_name: "Waits", p_lat: 46.6 });
  await ann.rpc("review_put", { p_id: randomUUID(), p_place: other, p_rating: 1 });
  expect(await published(ben)).toMatchObject([{ sailor_left: false }, { sailor_left: false }]);
  await ann.rpc("delete_my_account");
  const left = new Map((await published(ben)).map((one) => [one.id, one]));
  expect(left.get(place)).toMatchObject({ sailor_left: true, author_id: null });
  // Two places left means that the waiting one went with the account, and review_n 0 that the
  // published cell of ben's place was written again without her review.
  expect([left.size, left.get(other)]).toMatchObject([2, { review_n: 0 }]);
});

it("shares a list with friends, who may see or change it", async () => {
  const { backend, ann, ben } = await madeBackend();
  const p_place = await added(ann);
  const p_list = randomUUID();
  // A repeated call with the same id must succeed as well and not be refused as a duplicate.
  for (const _ of [1, 2])
    expect((await ann.rpc("list_create", { p_id: p_list, p_name: "Safe in a gale" })).status).toBe(200);
  const add = async (who: MadePerson) => (await who.rpc("list_item_add", { p_list, p_place })).body?.hint;
  // An outsider is told "gone"; once ben is a viewer, the same call answers "not_yours".
  expect([await add(ann), await add(ben)]).toEqual([undefined, "gone"]);
  const share = { p_list, p_user: ben.id, p_role: "view" };
  expect((await ann.rpc("list_share", share)).body.hint).toBe("not_friends");
  backend.perform(({ db }) =>
    db.run("INSERT INTO friendships (requester_id, addressee_id, status) VALUES (:ann, :ben, 'accepted')", {
      ann: ann.id,
      ben: ben.id,
    }),
  );
  expect((await ann.rpc("list_share", share)).status).toBe(200);
  // Nobody has approved the place in it yet.
  expect((await ben.rpc("list_read", { p_id: p_list })).body).toMatchObject({
    role: "view",
    owner: { name: "Ann" },
    items: [],
  });
  expect([await add(ben), (await ben.rpc("my_lists")).body]).toMatchObject([
    "not_yours",
    [{ name: "Safe in a gale", owner_name: "Ann", places: [] }],
  ]);
  await ann.rpc("list_change", { p_id: p_list, p_notes: [{ place: p_place, note: "In May" }] });
  // Ann sees her own unapproved place in the list, where ben was shown no items.
  expect((await ann.rpc("list_read", { p_id: p_list })).body.items).toMatchObject([
    { name: "Otter Cove", note: "In May" },
  ]);
  // A block ends it and lets none begin, whoever of the two made it.
  for (const [one, other] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    await one.rpc("block_person", { p_user: other.id });
    expect([(await ben.rpc("my_lists")).body, (await ben.rpc("list_read", { p_id: p_list })).body]).toEqual([[], null]);
    expect((await ann.rpc("list_share", share)).body.hint).toBe("not_friends");
    // Lifting the block does not bring the membership back, but the friendship counts again, so
    // sharing anew succeeds. The next round needs ben as a member once more.
    await one.rpc("unblock_person", { p_user: other.id });
    expect((await ben.rpc("my_lists")).body).toEqual([]);
    expect((await ann.rpc("list_share", share)).status).toBe(200);
  }
  // Who blocked one of the others is not named to them.
  const cara = await madePerson(backend, "Cara");
  backend.perform(({ db }) =>
    db.run("INSERT INTO list_members VALUES (:p_list, :cara, 'view')", { p_list, cara: cara.id }),
  );
  await cara.rpc("block_person", { p_user: ben.id });
  expect((await ben.rpc("list_read", { p_id: p_list })).body.members).toMatchObject([{ name: "Ben" }]);
  // A null role takes a member off the list, and ben may do this for himself although the list is
  // ann's.
  await ben.rpc("list_share", { ...share, p_role: null });
  expect((await ben.rpc("my_lists")).body).toEqual([]);
});
