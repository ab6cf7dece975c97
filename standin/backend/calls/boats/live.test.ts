/*
 * Drives a made backend through the calls of made people and checks what each of them is told
 * about boats, crews and flotillas. Where time matters, the backend reads a clock that the test
 * steps by hand, so leases, requests and doubts lapse without waiting. Later steps build on the
 * state left by earlier ones, so their order within a test counts. The last three tests share a
 * fleet helper whose boats claim, send a reading and publish a place in one go.
 */
import { expect, it } from "vitest";
import { type MadePerson, madeBackend, madePerson } from "../../../../test/made/madeBackend.ts";

const seat = {
  p_vessel: "v1",
  p_device: "0a0a0a0a0a0a",
  p_name: "Wild Duck",
  p_proof: "1".repeat(64),
  p_captain: true,
};
/**
 * The same boat and proof from another device, which does not claim to be captain.
 */
const second = { ...seat, p_device: "0b0b0b0b0b0b", p_captain: false };
const META = { consent: true, crew: null, opted_out: [], start: null };

it("lets one device at a time publish the boat, until it falls silent or another one takes over", async () => {
  let now = Date.parse("2026-05-01T12:00:00Z");
  const { ann, ben } = await madeBackend({ now: () => now });
  // Each save carries a fix and a track point of the present clock time; `more` comes last so that
  // it can override any of them.
  const save = async (who: MadePerson, { p_device }: typeof seat, more: object = {}, meta: object = META) => {
    const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date(now).toISOString() };
    const p_publish = { ...fix, track: [[-30, 46.8, now]], settled: false, takeover: false, ...more };
    return (await who.rpc("boat_live_save", { p_vessel: "v1", p_device, p_publish, p_meta: meta })).body;
  };
  // Nobody has a seat yet. The answer is an ordinary body with a status, not an error.
  expect(await save(ann, seat)).toEqual({ status: "refused", held: false });
  await ann.rpc("claim_boat", seat);
  await ben.rpc("claim_boat", second);
  // The start sent in the meta is stored for this device and comes back in the projection of the
  // same call.
  expect(await save(ann, seat, {}, { ...META, start: now })).toMatchObject({
    status: "ok",
    held: true,
    projection: { start: now, owner: ann.id },
  });
  // Ann's device saved at this very clock time, so Ben's save succeeds but gets no lease.
  expect(await save(ben, second)).toMatchObject({ status: "ok", held: false });
  // Just past the 90,000 ms of silence after which a lease can pass on. Ben saves first and
  // becomes the holder, which is why Ann's save right after him is turned down.
  now += 91_000;
  expect([await save(ben, second), await save(ann, seat)]).toMatchObject([{ held: true }, { held: false }]);
  // A takeover skips the wait, although Ben saved at the same clock time.
  expect(await save(ann, seat, { takeover: true })).toMatchObject({ held: true });
  const tracks = await ben.select("boat_tracks", { columns: ["vessel_id", "track", "updated_at"] });
  expect(tracks.body).toEqual([
    { vessel_id: "v1", track: [[-30, 46.8, now]], updated_at: new Date(now).toISOString() },
  ]);
  const place = async (who: MadePerson) => (await who.rpc("place_boat", { p_vessel: "v1", p_lon: 1, p_lat: 2 })).body;
  // Ben fails on his rights before the lease is looked at. Ann may edit the boat but meets a
  // holder seen just now.
  expect([await place(ben), await place(ann)]).toEqual(["not_allowed", "live"]);
  // Giving up the lease clears the device, so the boat can be placed at once, though she was seen
  // at this same clock time.
  await ann.rpc("release_boat_lease", { p_vessel: "v1", p_device: seat.p_device });
  expect(await place(ann)).toBe("placed");
  // Who leaves her publishes her no more.
  expect(await save(ben, second)).toMatchObject({ held: true });
  // The clock has not moved since Ben's save, so it is his leaving that frees the boat, not
  // silence.
  await ben.rpc("release_boat", { p_vessel: "v1", p_device: second.p_device });
  expect(await place(ann)).toBe("placed");
});

it("carries a request to join to the devices aboard, and their answer back, for five minutes", async () => {
  let now = Date.parse("2026-05-01T12:00:00Z");
  const { ann, ben } = await madeBackend({ now: () => now });
  await ann.rpc("claim_boat", seat);
  const asks = { p_vessel: "v1", p_device: second.p_device };
  const status = async () => (await ann.rpc("crew_join_status", asks)).body;
  // Both hear "offline", for different reasons: Ann's request is stored but nobody listens, while
  // Ben has no seat and is turned away before anything is stored.
  for (const who of [ann, ben]) {
    expect((await who.rpc("request_crew_join", { ...asks, p_key: "k".repeat(87) })).body).toBe("offline");
  }
  // Nobody aboard would answer a stranger, who learns nothing.
  expect((await ben.rpc("crew_join_status", asks)).body).toBeNull();
  // Read by the device aboard. Ann's request is the only one in the list, so Ben's left no trace.
  const projection = (await ann.rpc("boat_projection", { p_vessel: "v1", p_device: seat.p_device })).body;
  expect(projection).toMatchObject({
    requests: [{ user_id: ann.id, device_id: second.p_device, from_owner: true }],
    links: [],
  });
  // p_device answers from aboard; p_for and p_from name the device and account that asked.
  const answer = {
    p_vessel: "v1",
    p_device: seat.p_device,
    p_for: second.p_device,
    p_from: ann.id,
    p_answer: { x: "…" },
  };
  // The status is read after the refused answer, to show that the request is still unanswered.
  expect([(await ben.rpc("answer_crew_join", answer)).status, await status()]).toEqual([403, { listening: false }]);
  expect([(await ann.rpc("answer_crew_join", answer)).body, await status()]).toEqual([
    true,
    { listening: false, answer: { x: "…" } },
  ]);
  // One millisecond past five minutes. Answering and reading both look at the request's age, so
  // both fail together.
  now += 300_001;
  expect([(await ann.rpc("answer_crew_join", answer)).body, await status()]).toEqual([false, null]);
});

it("keeps flotillas: boats come by the code, and their owner stays until somebody else takes over", async () => {
  const { backend, ann, ben } = await madeBackend();
  // A refusal gives its hint and a success its body, so that both can be compared in one list.
  const call = async (who: MadePerson, name: string, args: object) => {
    const { body } = await who.rpc(`flotilla_${name}`, args);
    return body?.hint ?? body;
  };
  const p_id = crypto.randomUUID();
  const summer = { p_id, p_name: "Summer" };
  // The same call works further down, once Ann has a boat.
  expect(await call(ann, "create", summer)).toBe("go_aboard");
  await ann.rpc("claim_boat", seat);
  await ben.rpc("claim_boat", { ...seat, p_vessel: "v2", p_name: "Gannet" });
  expect(await call(ann, "create", summer)).toBe(p_id);
  // The code is the id without its four hyphens, in capitals: 36 characters become 32.
  const p_code = p_id.replaceAll("-", "").toUpperCase();
  // The order matters: the same code first lets Ben in and then finds him there already.
  expect([
    await call(ben, "join", { p_code: "abc" }),
    await call(ben, "join", { p_code }),
    await call(ben, "join", { p_code }),
  ]).toEqual(["no_such_code", p_id, "already_in"]);
  const [flotilla] = (await ben.rpc("my_flotillas")).body;
  expect(flotilla).toMatchObject({ id: p_id, name: "Summer", owner_id: ann.id, key: expect.any(String) });
  expect(flotilla.boats).toMatchObject([
    { name: "Wild Duck", captain_name: "Ann" },
    { crew: { accounts: [{ name: "Ben" }] } },
  ]);
  const fix = { tier: 2, lon: -30, lat: 46.8, heading: null, speed: 0, fixed_at: new Date().toISOString() };
  // Puts Ann's name into the crew list, so that there is something to hide when she blocks Ben.
  const crew = [{ device: seat.p_device, name: "Ann", kind: "phone", aboard: true }];
  await ann.rpc("boat_live_save", {
    ...{ p_vessel: "v1", p_device: seat.p_device, p_publish: { ...fix, track: [], settled: false, takeover: false } },
    p_meta: { ...META, crew },
  });
  // Who is blocked reads that her boat is there, and nothing of her.
  await ann.rpc("block_person", { p_user: ben.id });
  // The boats are searched as one string, so that her name is found however deep it is nested.
  expect(JSON.stringify((await ben.rpc("my_flotillas")).body[0].boats)).not.toContain("Ann");
  await ann.rpc("unblock_person", { p_user: ben.id });
  const chat = { id: p_id, thread: `f:${p_id}`, sender: ben.id, body: "Where to?", sent_at: new Date().toISOString() };
  expect((await ben.rpc("chat_put", { p_msgs: [chat] })).body.stored).toHaveLength(1);
  expect([await call(ann, "leave", { p_id }), await call(ben, "disband", { p_id })]).toEqual([
    "owner_cannot_leave",
    "only_owner_disbands",
  ]);
  // Ann could not leave as owner; handing the flotilla to Ben first makes it possible.
  await call(ann, "transfer", { p_id, p_captain: ben.id });
  await call(ann, "leave", { p_id });
  expect([(await ann.rpc("my_flotillas")).body, (await ben.rpc("my_flotillas")).body]).toMatchObject([
    [],
    [{ boats: [{}] }],
  ]);
  // Looks into the table itself, since the lists above show only what people are told.
  expect(backend.db.get("SELECT 1 FROM flotilla_boats WHERE vessel = 'v1'")).toBeUndefined();
});

/** People whose boats tell where they are, on a clock. */
async function madeFleet() {
  const clock = { now: Date.parse("2026-05-01T12:00:00Z") };
  // A token life of a day far outlasts the minutes by which the clock is stepped.
  const made = await madeBackend({ now: () => clock.now, tokenLifeS: 86_400 });
  // One track for the whole fleet: each save sends the points of all boats so far, including
  // places the sending boat cannot have come from.
  const track: (readonly number[])[] = [];
  const lie = async (who: MadePerson, p_vessel: string, lon: number) => {
    const seat = { p_vessel, p_device: "0a0a0a0a0a0a" };
    // Claimed anew on each call, with the id as the name, so that charts can be checked by id.
    await who.rpc("claim_boat", { ...seat, p_name: p_vessel, p_proof: "1".repeat(64), p_captain: true });
    const fixed_at = new Date(clock.now).toISOString();
    const p_samples = [{ sample_at: fixed_at, lon, lat: 46.8, pressure_hpa: 1013 }];
    await who.rpc("publish_boat_instrument_samples", { ...seat, p_samples });
    track.push([lon, 46.8, clock.now]);
    const fix = { tier: 2, lon, lat: 46.8, heading: null, speed: 0, fixed_at, track };
    await who.rpc("boat_live_save", { ...seat, p_publish: fix, p_meta: null });
  };
  return { ...made, clock, lie };
}

it("believes nobody to be aboard two boats at once: both are seen, and one of them sees who is nearby", async () => {
  const { backend, ann, ben, clock, lie } = await madeFleet();
  const cara = await madePerson(backend, "Cara");
  const met = async () => {
    const chart = { p_device: "", p_chart: [-31, 46, -28, 47], p_near: null };
    const answers = await Promise.all([ann, ben, cara].map((who) => who.rpc("social_sync", chart)));
    // Sorted, so that the order in which boats are found does not matter.
    return answers.map(({ body }) => body.chart.map(({ name }: { name: string }) => name).sort());
  };
  const minutes = async (n: number, boats: readonly (readonly [MadePerson, string, number])[]) => {
    for (let minute = 0; minute < n; minute += 1) {
      clock.now += 60_000;
      for (const boat of boats) await lie(...boat);
    }
    // The relay hears those that lie still.
    backend.db.run("UPDATE boat_live SET seen_at = :clock");
  };
  const others = [
    [ben, "gannet", -30],
    [cara, "heron", -29],
  ] as const;
  // Each minute Ann tells of two boats one degree apart, about 76 km, at the same clock time. Each
  // boat stays where she is and comes to be believed, but Ann's account jumps every time and is
  // doubted afresh, so her own chart stays empty.
  await minutes(6, [...others, [ann, "duck", -30], [ann, "eider", -29]]);
  expect(await met()).toEqual([[], ["duck", "gannet"], ["eider", "heron"]]);
  // Ann is silent now. Her account was last told aboard the eider, and once the doubt has run out
  // she sees who is near that boat.
  await minutes(6, others);
  expect((await met())[0]).toEqual(["eider", "heron"]);
});

it.each([
  [36, "a fast ferry", true],
  [50, "one that creeps along faster than any boat", false],
])("shows who is nearby at %i m/s: %s", async (mps, _, isShown) => {
  const { ann, ben, clock, lie } = await madeFleet();
  // Metres per minute divided by the metres in a degree of longitude at 46.8° north. At 50 m/s
  // that is 3000 / 76,200, about 0.039 degrees. From one minute to the next, the 1000 m margin
  // would leave only 33 m/s to explain; over five minutes, 15,000 m leave about 47 m/s.
  const stepLon = (mps * 60) / 76_200;
  // Ends at minute 0 with the duck right beside the gannet, so only her speed decides what Ann is
  // shown.
  for (let minute = 10; minute >= 0; minute -= 1) {
    clock.now += 60_000;
    await lie(ben, "gannet", -30);
    await lie(ann, "duck", -30 - minute * stepLon);
  }
  const { body } = await ann.rpc("social_sync", { p_device: "", p_chart: [-31, 46, -28, 47], p_near: null });
  expect(body.chart.some(({ name }: { name: string }) => name === "gannet")).toBe(isShown);
});

it("gives friends no place that is not believed, neither by her readings nor by her track, and tells who is aboard no other", async () => {
  const { ann, ben, clock, lie } = await madeFleet();
  const { token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token: token });
  // A jump of 1.5 degrees, a minute at rest there, and a jump back. Resting does not end the doubt
  // early, and the way back starts it again.
  for (const lon of [-30, -28.5, -28.5, -30]) {
    await lie(ann, "duck", lon);
    clock.now += 60_000;
  }
  const asked = { p_vessel: "duck", p_from: 0, p_to: 1e15 };
  const told = async () => {
    const { body } = await ben.rpc("boat_instrument_history", asked);
    // A place left out and a place of null count as the same here.
    return body.map(({ lon, pressure_hpa }: Record<string, number>) => [pressure_hpa, lon ?? null]);
  };
  const isLive = async () => (await ann.rpc("boat_sharing", { p_vessel: "duck" })).body.live;
  // The doubted readings keep their pressure and lose only their place.
  expect(await told()).toEqual([-30, null, null, null].map((lon) => [1013, lon]));
  expect(await isLive()).toBe(false);
  // With the minute after the last call, six minutes have passed since the jump back.
  clock.now += 300_000;
  await lie(ann, "duck", -30);
  expect((await told()).at(-1)).toEqual([1013, -30]);
  expect(await isLive()).toBe(true);
  const [{ track }] = (await ben.select("boat_tracks", { columns: ["vessel_id", "track"] })).body;
  // Five points were sent. Going back from the newest, both at -28.5 are dropped as out of reach,
  // and the first at -30 is then compared with the kept one at -30, so three remain.
  expect(track.map(([lon]: readonly number[]) => lon)).toEqual([-30, -30, -30]);
});
