/*
 * Plays the life of one boat's crew against a made backend and checks what an account may still
 * read, and whether it keeps its seat, once people join, leave, are taken off, sell the boat or
 * delete their accounts. Tests build a fresh world with `madeCrew`, whose helpers share one
 * movable clock and one map of the key each device used last. What `claim`, `tell`, `write` and
 * `sail` send in comes back through `told`, which searches the answers for marker words and
 * longitudes. The order of calls and the clock steps between them are the substance of a test, so
 * moving a line usually asks a different question.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import type { CrewPerson } from "../../../src/watch/crew/document/crewPeople.ts";
import type { Stay } from "../../../src/watch/crew/document/stays.ts";
import { type MadePerson, madeBackend, madePerson } from "../../../test/made/madeBackend.ts";

/**
 * The clock begins at noon UTC. Days in these tests are counted from here, so `T0 + DAY_MS` is
 * noon of the second day and no midnight plays a part.
 */
const T0 = Date.parse("2026-05-01T12:00:00Z");
const DAY_MS = 86_400_000;
/**
 * The longitudes double as markers: `told` looks for them as text in the answers, so neither may
 * be contained in the other. Both places lie inside the chart that `told` asks for, from -31 to
 * -27 and from 46 to 48. A place moved outside it could go unseen for that reason alone.
 */
const [HOME, AWAY] = [
  [-29.9907, 46.8301],
  [-28.5, 47.5],
] as const;
/**
 * A key is one digit repeated to 64 characters, so two keys differ exactly when their digits do.
 * Keys have no order of their own: which one is the crew's latest follows from the order in which
 * they are told.
 */
const [OLD, NEW] = ["1".repeat(64), "2".repeat(64)];
/**
 * Twelve characters, as `deviceOf` makes them, so it can stand as a second device beside the one
 * derived from an account.
 */
const TABLET = "0d0d0d0d0d0d";
/** With a crew of its own. */
const NEW_PHONE = "0c0c0c0c0c0c";

/**
 * One `since`, `away` or `stays` holds for everybody named in the same call. People who need
 * different times have to be told of in separate calls.
 */
type Told = Readonly<Partial<Record<"aboard" | "left" | "off", readonly MadePerson[]>>> &
  Partial<Readonly<{ since: number; away: Stay; stays: readonly Stay[] }>>;

/** Without `stays` as a crew tells that knows of nothing earlier. Older builds tell no `since`. */
function staysOf(word: CrewPerson["word"], { since, away, stays }: Told): readonly Stay[] | undefined {
  // Without `since`, `stays` goes out as it is, also when it is undefined, and `away` is ignored.
  // With `since`, it is `stays` that is ignored.
  if (since === undefined) return stays;
  // Of an absence only its start is sent, as a stay that ends in the moment it begins; its end is
  // carried by `since`. For `AWAY_THEN` and the word "aboard" the result is `[{ from: GONE, until:
  // GONE }, { from: BACK, until: null }]`.
  const before = away ? [{ from: away.from, until: away.from }] : [];
  // An open end means aboard until further notice. For "left" and "off" the stay begins and ends
  // at `since`, so it tells the moment of going and claims no time aboard.
  return [...before, { from: since, until: word === "aboard" ? null : since }];
}

/**
 * Adds two people to those the made backend brings, and wraps the calls that the tests repeat. The
 * helpers close over `clock` and `keys`, so those of one result belong together and must not be
 * mixed with another's.
 */
async function madeCrew() {
  // An object rather than a number: tests take `clock` out by destructuring and assign to
  // `clock.now`, and the backend's `now` reads the same object. A bare number would be copied, and
  // the backend would never see it change.
  const clock = { now: T0 };
  // The life is 400 days in seconds, far beyond the few days by which the tests move the clock, so
  // that a refusal speaks of the crew and not of an old sign-in.
  const made = await madeBackend({ now: () => clock.now, tokenLifeS: 400 * 86_400 });
  const [cara, eve] = [await madePerson(made.backend, "Cara"), await madePerson(made.backend, "Eve")];
  // Derived from the account id, so the same person comes with the same device at each call
  // without anything being stored.
  const deviceOf = (who: MadePerson) => who.id.replaceAll("-", "").slice(0, 12);
  // Callers spread this and put `p_device` after it to speak for another device. Placed before the
  // spread, theirs would be overwritten.
  const seat = (who: MadePerson) => ({ p_vessel: "duck", p_device: deviceOf(who) });
  /** By which each device claimed her last. */
  const keys = new Map<string, string>();
  // By default somebody claims as an ordinary mate, with the first key and their own device, so a
  // bare `claim(ben)` late in a test asks whether the old key still works. The answer is handed on
  // unchanged: the tests meet true, false and the word "gone".
  const claim = async (who: MadePerson, p_proof = OLD, p_captain = false, p_device = deviceOf(who)) => {
    const { body } = await who.rpc("claim_boat", { ...seat(who), p_device, p_name: "Duck", p_proof, p_captain });
    // Only a claim that was granted changes what the device says later. After a refused one,
    // `tell` goes on with the key it had before.
    if (body === true) keys.set(p_device, p_proof);
    return body;
  };
  // `sentMs` lets a message be dated earlier than the moment the backend gets it, as after a time
  // without internet. The tests on absences rest on that difference.
  const write = (who: MadePerson, body: string, sentMs = clock.now) => {
    const line = { id: randomUUID(), thread: "c:duck", sender: who.id, body, sent_at: new Date(sentMs).toISOString() };
    return who.rpc("chat_put", { p_msgs: [line] });
  };
  /** She tells where she is, writes to the crew, and reads her instruments. */
  const sail = async (who: MadePerson, [lon, lat]: readonly [number, number], body: string) => {
    const fixed_at = new Date(clock.now).toISOString();
    // The track has just this one point, at the clock's present time, so each call adds one place
    // at one moment. Two calls need the clock moved between them to be told apart.
    const fix = { tier: 2, lon, lat, heading: null, speed: 0, fixed_at, track: [[lon, lat, clock.now]] };
    await write(who, body);
    await who.rpc("publish_boat_instrument_samples", { ...seat(who), p_samples: [{ sample_at: fixed_at, lon, lat }] });
    // The device name carries the account id of who sailed. The test of a sale searches for "Phone
    // of" to see whether the seller's crew list shows through to the buyer.
    const crew = [{ device: "0e0e0e0e0e0e", name: `Phone of who sailed with ${who.id}`, kind: "phone", aboard: true }];
    const p_meta = { crew, start: null };
    // Only the status of the live position is returned. The message and the reading before it may
    // be refused without a sign here, which the tests use: somebody taken off calls `sail`, gets
    // "refused", and others are then searched for the words.
    return (await who.rpc("boat_live_save", { ...seat(who), p_publish: fix, p_meta })).body.status;
  };
  /** A device tells what its crew says of people. Whoever takes somebody off makes a new key. */
  const tell = async (who: MadePerson, told: Told, p_device = deviceOf(who), p_proof = keys.get(p_device) ?? OLD) => {
    // Groups with no list add nothing. `{ aboard: [ann, cara], off: [ben] }` becomes three entries
    // in that order, and somebody who is left out is not mentioned at all, which is not the same
    // as being told "off".
    const p_people = (["aboard", "left", "off"] as const).flatMap((word) =>
      (told[word] ?? []).map(({ id }) => ({ account: id, word, stays: staysOf(word, told) })),
    );
    // Stored before the call and whatever its answer, unlike in `claim`: the device has made this
    // key, also when the backend refuses to hear it.
    keys.set(p_device, p_proof);
    // The crew follows from the device alone. A tablet or a mate's phone speaks for "first"
    // whichever key it brings; tests that need another pairing call `crew_people` themselves.
    const p_crew = p_device === NEW_PHONE ? "second" : "first";
    return (await who.rpc("crew_people", { ...seat(who), p_device, p_crew, p_proof, p_people })).status;
  };
  // Asks by account and not by device, so it holds as long as one of a person's devices has a
  // seat. Any status but 200 counts as not aboard.
  const isAboard = async (who: MadePerson) => (await who.rpc("relay_ticket", { p_topic: "boat-duck" })).status === 200;
  /** What somebody is told of the boat by everything that may tell of her. */
  const told = async (who: MadePerson) => {
    // The spans are wider than a test's time: messages from January 2026 to 2040, readings from 0
    // to 1e15. What is missing from an answer was therefore held back or never stored, not cut off
    // by the question.
    const answers = await Promise.all([
      who.rpc("social_sync", { p_device: "", p_chart: [-31, 46, -27, 48], p_near: null }),
      who.rpc("chat_history", { p_thread: "c:duck", p_before: "2040-01-01T00:00:00Z", p_n: 50 }),
      who.rpc("chat_since", { p_after: "2026-01-01T00:00:00Z", p_n: 50 }),
      who.rpc("chat_threads", { p_n: 50 }),
      who.rpc("boat_instrument_history", { p_vessel: "duck", p_from: 0, p_to: 1e15 }),
      who.select("boat_tracks", { columns: ["vessel_id", "track"] }),
      who.rpc("my_flotillas"),
    ]);
    // Bodies of refusals go into the same text. A refused call simply adds no marker, so a test
    // need not know which of the calls answers and which refuses.
    const text = JSON.stringify(answers.map(({ body }) => body));
    return { home: text.includes(String(HOME[0])), away: text.includes(String(AWAY[0])), text };
  };
  return { ...made, cara, eve, clock, deviceOf, seat, claim, write, sail, tell, told, isAboard };
}

it("tells who was taken off a crew nothing any more, and hears nothing from them", async () => {
  const { ann, ben, eve, clock, claim, sail, told, seat } = await madeCrew();
  // Ann is the one who claims as captain; the others come by the same key as mates. Most tests
  // begin with this loop and differ in what follows.
  for (const who of [ann, ben, eve]) expect(await claim(who, OLD, who === ann)).toBe(true);
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "crew" });
  expect(await sail(ann, HOME, "Bread is in the locker")).toBe("ok");
  expect(await told(ben)).toMatchObject({ home: true, text: expect.stringContaining("locker") });

  // The crew goes on under a new key, which Ben has not. Eve's page is closed: her core asks for her seat.
  clock.now += DAY_MS;
  // The elements of an array are awaited from left to right, so Ann's new key is there before Ben
  // asks with the old one. Many expectations below pack several calls like this, and their order
  // counts as much as that of separate lines.
  expect([await claim(ann, NEW, true), await claim(ben)]).toEqual([true, false]);
  expect((await eve.rpc("crew_device_seat", { ...seat(eve), p_proof: NEW })).body).toBe("mine");
  expect((await ben.rpc("crew_device_seat", { ...seat(ben), p_proof: OLD })).body).toBe("none");
  await sail(ann, AWAY, "Only for us");
  // He loses also the message and the place he could read a moment ago, not merely what came
  // after. The message is back for him at the end, once he has a key of the crew again.
  expect(await told(ben)).toMatchObject({ home: false, away: false, text: expect.not.stringContaining("locker") });
  expect(await sail(ben, HOME, "Here I am")).toBe("refused");
  expect((await ben.rpc("relay_ticket", { p_topic: "boat-duck" })).status).toBe(403);
  const { text } = await told(eve);
  // The third is false because Ben wrote it after he was taken off. `sail` does not report the
  // fate of the message, so Eve's view is what shows that it reached nobody.
  expect(["locker", "Only for us", "Here I am"].map((words) => text.includes(words))).toEqual([true, true, false]);

  // Invited again after somebody else had gone, he reads nothing of the time between.
  clock.now += DAY_MS;
  const third = "3".repeat(64);
  // Ben never had the second key. Coming in by the third gives him back his first day, while what
  // was written under the key in between stays hidden.
  expect([await claim(ann, third, true), await claim(ben, third)]).toEqual([true, true]);
  const again = await told(ben);
  expect(["locker", "Only for us"].map((words) => again.text.includes(words))).toEqual([true, false]);
});

it.each([
  ["was taken off", "her crew", "off"],
  ["was taken off", "their page", "off"],
  ["left", "her crew", "left"],
  ["left", "their page", "left"],
] as const)(
  "gives who %s and was invited again what they read before, and nothing of the time between, the backend hearing so first from %s",
  async (_, first, word) => {
    // The days run so: the first message on day zero, Ben gone on day one, a message without him
    // on day two, back on day three. Both ways of going and both orders of hearing of the return
    // must give the same reading.
    const { ann, ben, cara, clock, claim, sail, seat, tell, told } = await madeCrew();
    for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
    await tell(ann, { aboard: [ann, ben, cara] });
    await sail(ann, HOME, "Bread is in the locker");
    clock.now += DAY_MS;
    // Who leaves gives the seat back himself before the crew tells of it. For "off" nothing comes
    // from Ben, and the crew's word with its new key is all that the backend hears.
    if (word === "left") await ben.rpc("release_boat", seat(ben));
    await tell(ann, { aboard: [ann, cara], [word]: [ben] }, undefined, NEW);
    clock.now += DAY_MS;
    await sail(ann, AWAY, "Only for us");
    clock.now += DAY_MS;
    // Functions and not promises, so that neither call starts before its turn. Ann's device
    // already spoke with `NEW`, so her word here repeats that key, and Ben claims with the same
    // one.
    const steps = [() => tell(ann, { aboard: [ann, ben, cara] }), () => claim(ben, NEW)];
    for (const step of first === "her crew" ? steps : steps.reverse()) await step();
    await sail(ann, HOME, "Welcome back");
    // Cara slept all the while.
    const [his, hers] = [await told(ben), await told(cara)];
    const read = ({ text }: typeof his) => ["locker", "Only for us", "Welcome"].map((words) => text.includes(words));
    // Cara is the measure: she reads all three, so what Ben misses was stored. His `away` is false
    // since the boat was there only while he was gone.
    expect([read(his), his.away, read(hers)]).toEqual([[true, false, true], false, [true, true, true]]);
  },
);

/**
 * One day after the start. Things dated before it are what a new guest must not see, and things
 * dated exactly to it belong to their stay.
 */
const JOINED = T0 + DAY_MS;

// A row holds the rest of the title, whether the time told by the crew counts, and a function that
// makes the steps. It gets the made world because nothing exists yet when the table is read; the
// inner functions then run one after the other.
it.each<[string, boolean, (made: Awaited<ReturnType<typeof madeCrew>>) => readonly (() => Promise<unknown>)[]]>([
  [
    "since they joined, as a mate's phone says before they have their seat",
    true,
    ({ ann, ben, claim, tell }) => [() => tell(ann, { aboard: [ann, ben], since: JOINED }), () => claim(ben)],
  ],
  [
    "since they joined, as a mate's phone says afterwards",
    true,
    ({ ann, ben, claim, tell }) => [() => claim(ben), () => tell(ann, { aboard: [ann, ben], since: JOINED })],
  ],
  [
    "since they joined, as a mate's phone says, whatever a later guest's says after it",
    true,
    ({ ann, ben, cara, claim, tell }) => [
      () => claim(cara),
      ...[ann, cara].map((who) => () => tell(who, { aboard: [ben], since: JOINED })),
      () => claim(ben),
    ],
  ],
  [
    "since they have their seat, where they had left before",
    false,
    ({ ann, ben, claim, tell }) => [() => tell(ann, { left: [ben], since: JOINED }), () => claim(ben)],
  ],
  [
    "since they have their seat, where mates have older builds",
    false,
    ({ ann, ben, claim, tell }) => [() => tell(ann, { aboard: [ann, ben] }), () => claim(ben)],
  ],
  [
    "since they have their seat, whatever they say themselves, with another account too",
    false,
    ({ ben, eve, claim, tell }) => [
      ...[ben, eve].map((who) => () => claim(who)),
      ...[ben, eve, ben].map((who) => () => tell(who, { aboard: [ben, eve], since: 0 })),
    ],
  ],
])("gives a new guest what was written and read %s", async (_, hasSince, steps) => {
  const made = await madeCrew();
  const { ann, ben, clock, claim, sail, told } = made;
  await claim(ann, OLD, true);
  await sail(ann, AWAY, "The key lies under the mat");
  // The second message and reading fall exactly on `JOINED`, while the backend hears of Ben only a
  // day later. That gap tells the cases apart: if his stay runs from `JOINED` he sees them, and if
  // it runs from his seat he does not.
  clock.now = JOINED;
  await sail(ann, HOME, "Bread is in the locker");
  clock.now += DAY_MS;
  for (const step of steps(made)) await step();
  const { away, text } = await told(ben);
  const { body: readings } = await ben.rpc("boat_instrument_history", { p_vessel: "duck", p_from: 0, p_to: 1e15 });
  expect([away, text.includes("mat")]).toEqual([false, false]);
  // Two readings were stored, one before he joined and one at that moment. The count must be 1 or
  // 0; a 2 would mean that the first day came through as well. Readings and messages have to
  // follow the same start.
  expect([readings.length, text.includes("locker")]).toEqual([hasSince ? 1 : 0, hasSince]);
});

it("gives who came back nothing that was written while they were away, also where the crew was without internet then", async () => {
  const { ann, ben, cara, clock, claim, write, tell, told } = await madeCrew();
  for (const who of [ann, ben]) await claim(who, OLD, who === ann);
  // Gives Ben a stay from the very beginning. The messages that follow are dated by the days after
  // it, and the dates decide, not the day on which the backend gets them.
  await tell(ann, { aboard: [ann, ben], since: T0 });
  await write(ann, "Bread is in the locker");
  clock.now += 3 * DAY_MS;
  // Arrives on day three, dated day two, and before the word that took Ben off on day one. At the
  // moment it comes in he still counts as aboard, so it must be hidden from him by what is heard
  // afterwards.
  await write(ann, "Nor is this for him", T0 + 2 * DAY_MS);
  await tell(ann, { off: [ben], since: T0 + DAY_MS }, undefined, NEW);
  await claim(cara, NEW);
  clock.now += 3 * DAY_MS;
  // Told on day six, with a return on day five. The message dated day four falls into the gap, and
  // the one dated exactly to day five is the first he may read again.
  await tell(ann, { aboard: [ben], since: T0 + 5 * DAY_MS });
  await claim(ben, NEW);
  // Who joined meanwhile has another crew of hers, which never heard that he was away.
  await tell(cara, { aboard: [ben], since: T0 });
  await write(ann, "Only for us", T0 + 4 * DAY_MS);
  await write(ann, "Welcome back", T0 + 5 * DAY_MS);
  const { text } = await told(ben);
  const read = ["locker", "Nor is this", "Only for us", "Welcome"].map((words) => text.includes(words));
  expect(read).toEqual([true, false, false, true]);
});

/** Ben was off the boat from the second day to the fourth; of both the backend hears on the sixth. */
const [GONE, BACK] = [T0 + DAY_MS, T0 + 3 * DAY_MS];
/**
 * Spread beside `aboard: [ben]`, this tells of a present stay and of the absence before it in a
 * single word.
 */
const AWAY_THEN = { since: BACK, away: { from: GONE, until: BACK } };

it.each<[string, boolean, (made: Awaited<ReturnType<typeof madeCrew>>) => readonly (() => Promise<unknown>)[]]>([
  [
    "as a mate's phone says",
    false,
    ({ ann, ben, tell }) => [() => tell(ann, { aboard: [ben], ...AWAY_THEN }, undefined, NEW)],
  ],
  [
    "as their own phone says",
    false,
    ({ ben, tell }) => [() => tell(ben, { aboard: [ben], ...AWAY_THEN }, undefined, NEW)],
  ],
  [
    "as a mate's phone says after their page gave the seat back and took it again",
    false,
    ({ ann, ben, seat, claim, tell }) => [
      () => ben.rpc("release_boat", seat(ben)),
      () => claim(ann, NEW, true),
      () => tell(ann, { aboard: [ben], ...AWAY_THEN }),
      () => claim(ben, NEW),
    ],
  ],
  [
    "as a mate's phone says, of which the backend had heard no more than the crew's next key",
    false,
    ({ ann, ben, clock, claim, tell }) => [
      () => {
        // The messages were put in on day five. The clock goes back here so that the next key
        // reaches the backend on the day Ben went, with no word yet of why there is a new one.
        clock.now = GONE;
        return claim(ann, NEW, true);
      },
      () => {
        // Day four: he is back for a day when the crew tells of the absence, and he claims only
        // after that.
        clock.now = BACK + DAY_MS;
        return tell(ann, { aboard: [ben], ...AWAY_THEN });
      },
      () => claim(ben, NEW),
    ],
  ],
  [
    "and all of it where they were merely invited once more",
    true,
    ({ ann, ben, tell }) => [() => tell(ann, { aboard: [ben], since: BACK }, undefined, NEW)],
  ],
  [
    "and all of it where only a later guest says that they were away",
    true,
    ({ ben, eve, claim, tell }) => [() => claim(eve), () => tell(eve, { aboard: [ben], ...AWAY_THEN })],
  ],
])(
  "gives who was away and back before the crew had internet what was written while they were aboard, %s",
  async (_, isAll, steps) => {
    const made = await madeCrew();
    const { ann, ben, cara, clock, claim, write, tell, told } = made;
    for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
    await tell(ann, { aboard: [ben, cara], since: T0 });
    clock.now += 5 * DAY_MS;
    // The three messages stand at the edges: the last millisecond before he went, the last one of
    // his absence, and the first one of his return. An edge that is off by one in either direction
    // changes the expected row.
    await write(ann, "Bread is in the locker", GONE - 1);
    await write(ann, "Only for us", BACK - 1);
    await write(ann, "Welcome back", BACK);
    // The steps differ in who tells and in what order, and the expectation after them is one. Only
    // being invited again, or the word of a guest who came later than Ben, leaves him the middle
    // message.
    for (const step of steps(made)) await step();
    // She slept all the while.
    await tell(cara, { aboard: [ann, ben, cara], since: T0 });
    const read = ({ text }: Awaited<ReturnType<typeof told>>) =>
      ["locker", "Only for us", "Welcome"].map((words) => text.includes(words));
    // Cara's word just before says that he was aboard since the start, with no absence, and it
    // must not open the gap again. Ann reads all three, which proves that the middle one is there
    // to be hidden.
    expect([read(await told(ben)), read(await told(ann))]).toEqual([
      [true, isAll, true],
      [true, true, true],
    ]);
  },
);

/** Ben was off the boat on the second day and on the fourth. What the crew said of him as a day began. */
const staysOn = (today: number): readonly Stay[] =>
  [0, 2, 4]
    .filter((day) => day <= today)
    .map((day) => ({ from: T0 + day * DAY_MS, until: day === today ? null : T0 + (day + 1) * DAY_MS }));
/**
 * Day 0 gives the same key as `OLD` and day 1 the same as `NEW`, so the crew that starts on `OLD`
 * goes on without a jump; day 4 gives the digit 5.
 */
const keyOfDay = (day: number) => `${day + 1}`.repeat(64);

// The cases tell the same history in pieces, at once, or with a stale part before or after.
// `staysOn(4)` gives day 0 to 1, day 2 to 3, and day 4 with an open end; `staysOn(2)` gives day 0
// to 1 and day 2 with an open end, which is what a phone that slept since then still believes.
it.each<[string, (made: Awaited<ReturnType<typeof madeCrew>>) => readonly (() => Promise<unknown>)[]]>([
  [
    "as it happened, while their own phone had none",
    ({ ann, ben, clock, claim, tell }) => [
      ...[1, 2, 3, 4].map((day) => () => {
        // The clock stood at day five when the messages were put in. It goes back to day one here,
        // so that the backend hears of each change on the day it happened.
        clock.now = T0 + day * DAY_MS;
        // Even days tell "aboard" and odd ones "left". On day 3 `staysOn` gives two closed stays,
        // 0 to 1 and 2 to 3, since the day itself is none of his; on day 4 a third one follows
        // with an open end.
        return tell(ann, { [day % 2 === 0 ? "aboard" : "left"]: [ben], stays: staysOn(day) }, undefined, keyOfDay(day));
      }),
      () => claim(ben, keyOfDay(4)),
    ],
  ],
  ["of all at once", ({ ann, ben, tell }) => [() => tell(ann, { aboard: [ben], stays: staysOn(4) }, undefined, NEW)]],
  [
    "of all at once, from their own phone first",
    ({ ann, ben, tell }) =>
      [ben, ann].map((who) => () => tell(who, { aboard: [ben], stays: staysOn(4) }, undefined, NEW)),
  ],
  [
    "first from a phone that slept since the third day",
    ({ ann, ben, cara, tell }) => [
      () => tell(cara, { aboard: [ben], stays: staysOn(2) }, undefined, keyOfDay(2)),
      () => tell(ann, { aboard: [ben], stays: staysOn(4) }, undefined, keyOfDay(4)),
    ],
  ],
  [
    "last from a phone that slept since the third day",
    ({ ann, ben, cara, tell }) => [
      () => tell(ann, { aboard: [ben], stays: staysOn(4) }, undefined, NEW),
      () => tell(cara, { aboard: [ben], stays: staysOn(2) }, undefined, NEW),
    ],
  ],
])("gives who was away twice what was written while they were aboard, the backend hearing %s", async (_, steps) => {
  const made = await madeCrew();
  const { ann, ben, cara, clock, claim, write, tell, told } = made;
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara], since: T0 });
  clock.now += 5 * DAY_MS;
  // Each message lies half a day into its day, in the middle of a stay or of a gap. The exact
  // edges are not the question here, only which of the five spans count.
  for (const day of [0, 1, 2, 3, 4]) await write(ann, `Day ${day}`, T0 + (day + 0.5) * DAY_MS);
  for (const step of steps(made)) await step();
  // One of the cases has set the clock to day four. Reading happens on day five in each of them,
  // after the last message, which is dated four and a half days in.
  clock.now = T0 + 5 * DAY_MS;
  const { text } = await told(ben);
  expect([0, 1, 2, 3, 4].filter((day) => text.includes(`Day ${day}`))).toEqual([0, 2, 4]);
});

it("gives who left one of a boat's two crews and came back what was written meanwhile: the other one had them aboard", async () => {
  const { ann, ben, clock, claim, write, told, crews, steps } = await twoCrews();
  await steps("first").word({ aboard: [ann, ben], since: T0 });
  // Ben is now of both crews: his own device came by the first one's key, and his tablet comes by
  // the second's.
  await claim(ben, crews.second.keys[0], false, TABLET);
  clock.now += 4 * DAY_MS;
  await write(ann, "Bread is in the locker", BACK - 1);
  // Only the second crew tells of an absence from `GONE` to `BACK`. The first had him aboard since
  // `T0` and never said otherwise, so the message dated one millisecond before `BACK` stays his to
  // read.
  await steps("second").word({ aboard: [ann, ben], ...AWAY_THEN });
  expect((await told(ben)).text).toContain("locker");
});

it("gives who has the boat since her owner's account is gone nothing of a time before when they were away, heard of later", async () => {
  const { ann, ben, cara, clock, claim, write, tell, told } = await madeCrew();
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara], since: T0 });
  clock.now += 5 * DAY_MS;
  await write(cara, "Only for us", BACK - 1);
  await write(cara, "Welcome back", BACK);
  await ann.rpc("delete_my_account");
  // With Ann's account gone, the mate who claims as captain has the boat. That must not turn his
  // broken stay into an unbroken one when the absence is heard of only after it.
  await claim(ben, OLD, true);
  // Her crew's document tells of her still.
  expect(await tell(cara, { aboard: [ann, ben], ...AWAY_THEN })).toBe(200);
  const { text } = await told(ben);
  expect(["Only for us", "Welcome"].map((words) => text.includes(words))).toEqual([false, true]);
});

it("gives a guest who is named captain of a boat that no account had nothing that was written before they came", async () => {
  const { ben, eve, clock, claim, write, tell, told } = await madeCrew();
  await claim(ben);
  await write(ben, "Where is the bread?");
  clock.now = JOINED;
  await claim(eve);
  // Eve's stay is settled by a word of Ben's, who was there before her, while she is still an
  // ordinary guest.
  await tell(ben, { aboard: [eve], since: JOINED });
  clock.now += DAY_MS;
  // From here Eve claims as captain, and her own word follows. Neither may reach back before
  // `JOINED`: the question about the bread, written on the first day, stays hidden.
  await claim(eve, OLD, true);
  await tell(eve, { aboard: [eve], since: JOINED });
  // Dated exactly to the start of her stay, so it is hers to read, although it was put in a day
  // later.
  await write(ben, "In the locker", JOINED);
  const { text } = await told(eve);
  expect(["bread", "locker"].map((words) => text.includes(words))).toEqual([false, true]);
});

// The middle value is the key with which Ann then claims as captain, and the last one something
// that happens between the guest's claim and hers. In the first row nothing does, which gives the
// plain case to compare with.
it.each<[string, string, (made: Awaited<ReturnType<typeof madeCrew>>) => Promise<unknown>]>([
  ["the owner's", OLD, async () => {}],
  ["the owner's, and brings the crew's next key,", NEW, ({ ben, claim }) => claim(ben, NEW)],
  ["any of the owner's, of which a tablet is next,", OLD, ({ ann, claim }) => claim(ann, OLD, false, TABLET)],
])("gives a guest whose phone is heard before %s no more than one that is heard later", async (_, key, happen) => {
  const made = await madeCrew();
  const { ann, ben, clock, claim, write, tell, told } = made;
  clock.now += 3 * DAY_MS;
  await claim(ben);
  await write(ben, "Where is the bread?", JOINED);
  // Shows that he could read his own message while he was the only one known. The end of the test
  // asks for it again, so the owner's arrival must not take it from him.
  expect((await told(ben)).text).toContain("bread");
  // One millisecond on either side of the event gives the three claims different times. At one and
  // the same instant, who was heard first could not be told.
  clock.now += 1;
  await happen(made);
  clock.now += 1;
  await claim(ann, key, true);
  // Dated before Ben joined, though it arrives after him. Having been heard before the owner must
  // not let him read it.
  await write(ann, "The key lies under the mat", T0);
  await tell(ann, { aboard: [ann], since: T0 });
  await tell(ann, { aboard: [ben], since: JOINED });
  const [his, hers] = [await told(ben), await told(ann)];
  expect([his, hers].map(({ text }) => [text.includes("mat"), text.includes("bread")])).toEqual([
    [false, true],
    [true, true],
  ]);
});

// The first row has no word from the crew at all, the second one a word dated 30 days ahead. In
// both, the time of going has to come from when the backend hears of it, or the message of the
// next day would be readable.
it.each<[string, (made: Awaited<ReturnType<typeof madeCrew>>) => Promise<unknown>]>([
  ["left without a word of their crew's", ({ ben, seat }) => ben.rpc("release_boat", seat(ben))],
  [
    "was taken off by a phone whose clock is ahead",
    ({ ann, ben, clock, tell }) => tell(ann, { off: [ben], since: clock.now + 30 * DAY_MS }, undefined, NEW),
  ],
])(
  "gives who %s what they read before, and nothing until they are back, whatever clock their inviter has",
  async (_, leave) => {
    const made = await madeCrew();
    const { ann, ben, clock, claim, write, tell, told } = made;
    for (const who of [ann, ben]) await claim(who, OLD, who === ann);
    await tell(ann, { aboard: [ben], since: T0 });
    await write(ann, "Bread is in the locker");
    clock.now += DAY_MS;
    await leave(made);
    const from = clock.now;
    clock.now += DAY_MS;
    await write(ann, "Only for us");
    clock.now += DAY_MS;
    // An eighth of a day is three hours, so the inviter's clock says that Ben comes back three
    // hours from now. He claims his seat at once, and what is written then must not have to wait
    // for that time.
    const since = clock.now + DAY_MS / 8;
    const isBack = { aboard: [ben], since, away: { from, until: since } };
    await tell(ann, isBack, undefined, NEW);
    await claim(ben, NEW);
    // One minute after his claim, and still almost three hours before the `since` that was told.
    // This is the message which a stay taken literally from that clock would hide.
    clock.now += 60_000;
    await write(ann, "Welcome back");
    clock.now += DAY_MS;
    // The same word again a day later, when its `since` has passed. Repeating it must change
    // nothing of what he reads.
    await tell(ann, isBack);
    const { text } = await told(ben);
    const read = ["locker", "Only for us", "Welcome"].map((words) => text.includes(words));
    expect(read).toEqual([true, false, true]);
  },
);

/** Ann sells the boat to Cara, whose crew writes about a key under the mat, and who hands her on. */
async function passThroughCara(made: Awaited<ReturnType<typeof madeCrew>>, to: MadePerson): Promise<void> {
  const { ann, cara, clock, claim, write } = made;
  clock.now += DAY_MS;
  // Handing over goes by the receiver's email and is not the end of it: Cara claims as captain
  // with a key of her own before she writes, so that the message belongs to her time with the
  // boat.
  await ann.rpc("vessel_hand_over", { p_vessel: "duck", p_to: cara.email });
  await claim(cara, NEW, true);
  clock.now += DAY_MS;
  await write(cara, "The key lies under the mat");
  clock.now += DAY_MS;
  // The new owner does not claim here. Callers do that with a further key, after three days have
  // gone by on the clock.
  await cara.rpc("vessel_hand_over", { p_vessel: "duck", p_to: to.email });
}

it("gives who was aboard before a sale, and buys her later, nothing of the time between", async () => {
  const made = await madeCrew();
  const { ann, ben, claim, tell, told } = made;
  for (const who of [ann, ben]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ben], since: T0 });
  await passThroughCara(made, ben);
  // Ben was a mate until the sale and comes back as the owner. Neither his early stay nor owning
  // her now covers the time in between, when Cara's crew wrote.
  expect(await claim(ben, "3".repeat(64), true)).toBe(true);
  expect((await told(ben)).text).not.toContain("mat");
});

it("gives a mate nothing that was written while somebody else had the boat, who gave her back", async () => {
  const made = await madeCrew();
  const { ann, ben, claim, write, tell, told } = made;
  for (const who of [ann, ben]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben], since: T0 });
  await write(ann, "Bread is in the locker");
  await passThroughCara(made, ann);
  const third = "3".repeat(64);
  await claim(ann, OLD, true);
  // The word says aboard since `T0`, which taken alone would span Cara's time too. The boat was
  // somebody else's then, so it can open only what was written while Ann had her.
  await tell(ann, { aboard: [ann, ben], since: T0 }, undefined, third);
  expect(await claim(ben, third)).toBe(true);
  const { text } = await told(ben);
  expect(["locker", "mat"].map((words) => text.includes(words))).toEqual([true, false]);
});

it.each<[string, (made: Awaited<ReturnType<typeof madeCrew>>) => Promise<unknown>, boolean]>([
  ["had been aboard from her beginning and left", ({ ben, claim }) => claim(ben), true],
  ["came aboard later", async () => {}, false],
])(
  "gives who %s, and becomes her owner once she has none, nothing that was written without them",
  async (_, begin, isBefore) => {
    const made = await madeCrew();
    const { ann, ben, cara, clock, claim, write, tell, told } = made;
    for (const who of [ann, cara]) await claim(who, OLD, who === ann);
    await begin(made);
    // With `since: 0` the stay begins long before `T0`, so it has no start within the test that
    // could hide the first message. Ben is named only in the row where he claimed before.
    await tell(ann, { aboard: isBefore ? [ben, cara] : [cara], since: 0 });
    await write(cara, "Bread is in the locker");
    clock.now += DAY_MS;
    // The same new key goes out in both rows, with Ben told as gone in one and not mentioned in
    // the other. Either way he has no part in the message that follows.
    await tell(ann, { aboard: [cara], left: isBefore ? [ben] : [], since: clock.now }, undefined, NEW);
    await write(cara, "Only for us");
    clock.now += DAY_MS;
    await ann.rpc("delete_my_account");
    // He becomes the owner while Cara is still aboard. Being the owner opens what comes from now
    // on; the message written without him stays closed, whether or not he had been aboard once.
    expect(await claim(ben, NEW, true)).toBe(true);
    await write(ben, "She is mine now");
    const { text } = await told(ben);
    expect(["locker", "Only for us", "mine"].map((words) => text.includes(words))).toEqual([isBefore, false, true]);
  },
);

// The second value picks the teller out of the made people by name, and the third is the moment
// from which they say Ben was off.
it.each<[string, "ann" | "cara", number]>([
  ["a guest, of a time before their own", "cara", JOINED],
  ["another crew of hers, of a time before they came", "ann", T0],
])("leaves who comes back what they read before, whatever is said of them by %s", async (_, teller, since) => {
  const made = await madeCrew();
  const { ann, ben, cara, clock, claim, write, tell, told } = made;
  await claim(ann, OLD, true);
  clock.now = JOINED;
  await claim(ben);
  await write(ann, "Bread is in the locker");
  clock.now += DAY_MS;
  await claim(cara);
  clock.now += DAY_MS;
  // The word comes on day three but is dated to the moment Ben came, or a day before it. If the
  // date were simply believed it would wipe out his whole first stay, and with it the message from
  // `JOINED`.
  await tell(made[teller], { off: [ben], since }, undefined, NEW);
  clock.now += DAY_MS;
  await claim(ann, NEW, true);
  await tell(ann, { aboard: [ben], since: clock.now });
  await claim(ben, NEW);
  expect((await told(ben)).text).toContain("locker");
});

it("shows who comes aboard where the boat lies, and a friend still where they saw her before", async () => {
  const { ann, ben, cara, clock, claim, sail, told } = await madeCrew();
  const { token: invite_token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token });
  await claim(ann, OLD, true);
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "friends" });
  clock.now = JOINED;
  await sail(ann, HOME, "Bread is in the locker");
  // Ten minutes later the boat still lies where she was. Somebody who comes aboard now is shown
  // that place, though the message sent with it is older than their stay.
  clock.now += 600_000;
  for (const who of [ben, cara]) {
    await claim(who);
    expect(await told(who)).toMatchObject({ home: true, text: expect.not.stringContaining("locker") });
  }
  clock.now += DAY_MS;
  await sail(ann, AWAY, "Welcome aboard");
  // Ben keeps the old place since he could see it as a friend before he came aboard, and Cara, who
  // is no friend, loses it once the boat has moved on. Both see the new one as mates.
  expect([await told(ben), await told(cara)]).toMatchObject([
    { home: true, away: true },
    { home: false, away: true },
  ]);
});

it("ends the seats of who is taken off by a mate while the owner's phone sleeps, whatever that one tells later", async () => {
  const { ann, ben, cara, eve, clock, claim, sail, seat, tell, told, isAboard } = await madeCrew();
  for (const who of [ann, ben, cara]) {
    expect([await claim(who, OLD, who === ann), await tell(who, { aboard: [ann, ben, cara] })]).toEqual([true, 200]);
  }
  clock.now += DAY_MS;
  // Asks for the device's seat with a key, as a phone does without an open page. The answer is
  // "mine" or "none" here, never the true or false that `claim` gives.
  const asked = async (who: MadePerson, p_proof: string) =>
    (await who.rpc("crew_device_seat", { ...seat(who), p_proof })).body;
  // Of Eve's account her crew has not heard: the key alone can tell her from who was taken off.
  expect([await claim(eve), await isAboard(eve)]).toEqual([true, true]);
  // His own word keeps him no seat.
  await tell(ben, { aboard: [ben] });
  // A mate takes Ben off and brings the next key while Ann's phone is silent. It has to work
  // without the owner, and Cara's own seat moves to the new key in the same call.
  expect([await tell(cara, { aboard: [ann, cara], off: [ben] }, undefined, NEW), await asked(cara, NEW)]).toEqual([
    ...[200, "mine"],
  ]);
  // What her page had under way comes later than what her core said.
  expect([await claim(cara), await claim(ben), await asked(ben, OLD), await claim(cara, NEW)]).toEqual([
    ...[true, false, "none", true],
  ]);
  expect([await sail(cara, AWAY, "Only for us"), await sail(ben, HOME, "Here I am")]).toEqual(["ok", "refused"]);
  expect(await told(ben)).toMatchObject({ home: false, away: false, text: expect.not.stringContaining("Only for us") });
  // Eve was never named by the crew. She loses her seat with the old key like Ben, but the new one
  // lets her in, since nobody has said that she was taken off.
  expect([await isAboard(eve), await claim(eve), await claim(eve, NEW)]).toEqual([false, false, true]);

  clock.now += DAY_MS;
  // Ann's phone wakes up with the old key and still calls Ben aboard. She keeps her own rights as
  // owner, but her stale word gives him nothing back.
  expect([await claim(ann, OLD, true), await tell(ann, { aboard: [ben] })]).toEqual([true, 200]);
  expect([await claim(ben, OLD), await asked(ben, OLD)]).toEqual([false, "none"]);
  expect([await tell(ben, { aboard: [ben], off: [cara] }), await isAboard(cara), await isAboard(ann)]).toEqual([
    ...[403, true, true],
  ]);
  // The owner is taken off by nobody.
  const third = "3".repeat(64);
  // Cara's word against the owner goes out with a third key. Ann stays aboard and can claim with
  // that key as well, and it is the one that lets Ben in again at the end.
  await tell(cara, { off: [ann] }, undefined, third);
  expect([await isAboard(ann), await claim(ann, third, true)]).toEqual([true, true]);
  // Who has the crew's present key was invited again.
  expect([await claim(ben, third), await isAboard(ben)]).toEqual([true, true]);
});

it.each([
  ["all of her way when her first owner made it, also from before the backend knew her", true],
  ["none of it from before they came when a guest did who was named captain", false],
])("shows by a link to a boat %s", async (_, isFirst) => {
  const { ann, ben, nobody, clock, claim, seat } = await madeCrew();
  if (!isFirst) await claim(ben);
  clock.now += DAY_MS;
  await claim(ann, OLD, true);
  const [lon, lat] = HOME;
  // Two points at the same place, an hour ago and now. The first is older than Ann's claim, so
  // whether it shows up tells if her link reaches back before it.
  const track = [clock.now - 3_600_000, clock.now].map((at) => [lon, lat, at]);
  const fix = { tier: 2, lon, lat, heading: null, speed: 0, fixed_at: new Date(clock.now).toISOString(), track };
  await ann.rpc("boat_live_save", { ...seat(ann), p_publish: fix, p_meta: null });
  const link = { p_vessel: "duck", p_start: null, p_from: "all", p_since: null };
  const { token: p_token } = (await ann.rpc("live_share_create", link)).body;
  const { body } = await nobody.rpc("live_view", { p_token, p_request: { mode: "overview" } });
  // When Ann is the first account to claim the boat, both points are shown. When Ben claimed a day
  // earlier as a guest, she is treated as somebody who came later, and only the point of her own
  // time remains.
  expect(body.track.overview).toEqual(isFirst ? track : track.slice(1));
});

it("shows nobody by a captain's link where the boat was while they were taken off her crew", async () => {
  const { ann, ben, nobody, clock, claim, sail } = await madeCrew();
  // Both claim as captain, as a link is then made by Ben and not by Ann. What it shows has to
  // follow his seat and not hers.
  for (const who of [ann, ben]) await claim(who, OLD, true);
  const link = { p_vessel: "duck", p_start: null, p_from: "all", p_since: null };
  const { token: p_token } = (await ben.rpc("live_share_create", link)).body;
  const view = async () => {
    const { body } = await nobody.rpc("live_view", { p_token, p_request: { mode: "overview" } });
    // The track is missing when the link shows nothing, hence the optional step. Reduced to
    // longitudes, the answer tells which of the two places came through.
    return [body.state, body.track?.overview.map(([lon]: readonly number[]) => lon)];
  };
  for (const [proof, place] of [
    [NEW, AWAY],
    ["3".repeat(64), HOME],
  ] as const) {
    clock.now += DAY_MS;
    await claim(ann, proof, true);
    clock.now += DAY_MS;
    await sail(ann, place, "Only for us");
  }
  // Ann changed the key twice without him, so his link shows nothing at all. After his claim with
  // the third key it is valid again, but holds only the place sailed under that key; the one
  // sailed under the second stays out.
  expect(await view()).toEqual(["not_sharing", undefined]);
  await claim(ben, "3".repeat(64), true);
  expect(await view()).toEqual(["valid", [HOME[0]]]);
});

it("shows a boat to the flotilla of a captain while they are of her crew, and where she was then", async () => {
  const { ann, ben, cara, clock, claim, sail, told } = await madeCrew();
  for (const who of [ann, ben]) await claim(who, OLD, true);
  const p_code = randomUUID();
  await ben.rpc("flotilla_create", { p_id: p_code, p_name: "Summer" });
  for (const who of [ben, cara]) {
    // `claim` is bound to the one boat, so these two boats are claimed by a direct call. Their ids
    // hold the account id, which keeps them apart.
    const own = { p_vessel: `of ${who.id}`, p_device: "0c0c0c0c0c0c", p_name: "Swan", p_proof: OLD, p_captain: true };
    await who.rpc("claim_boat", own);
    expect((await who.rpc("flotilla_join", { p_code })).status).toBe(200);
  }
  const steps = [
    { proof: NEW, place: AWAY, hasBen: false, seen: { home: false, away: false } },
    { proof: "3".repeat(64), place: HOME, hasBen: true, seen: { home: true, away: false } },
    { proof: "4".repeat(64), place: AWAY, hasBen: false, seen: { home: false, away: false } },
  ];
  // Each round brings a new key, and Ben comes along only in the second. In the third the boat is
  // gone from the flotilla together with the place that was seen a round before.
  for (const { proof, place, hasBen, seen } of steps) {
    clock.now += DAY_MS;
    await claim(ann, proof, true);
    if (hasBen) await claim(ben, proof, true);
    await sail(ann, place, "Only for us");
    expect(await told(cara)).toMatchObject(seen);
    // Ben is asked as well as Cara: having brought the boat to the flotilla himself gives him no
    // view of her while he is off her crew.
    expect(await told(ben)).toMatchObject(seen);
  }
  // Her owner may bring her to it as well.
  expect((await ann.rpc("flotilla_join", { p_code })).status).toBe(200);
  clock.now += DAY_MS;
  await sail(ann, AWAY, "For all of us");
  expect(await told(ben)).toMatchObject({ home: false, away: true });
});

it("ends the seat of who was taken off a crew, whichever device of her owner says so first, and by whichever call", async () => {
  const { ann, ben, claim, seat } = await madeCrew();
  for (const who of [ann, ben]) await claim(who, OLD, who === ann);
  // No page is open.
  expect((await ann.rpc("crew_device_seat", { ...seat(ann), p_proof: NEW })).body).toBe("mine");
  // The new key came through `crew_device_seat` and not through a claim, and it ends Ben's old one
  // just the same.
  expect(await claim(ben)).toBe(false);
  // A device that was aboard without an account tells of the keys it saw, one after the other.
  expect(await claim(ben, NEW)).toBe(true);
  const [tablet, third] = ["0d0d0d0d0d0d", "3".repeat(64)];
  // The tablet claims without the captain's flag and tells two keys in turn. The second of them
  // ends the seat Ben had just got with the first, so a key told by any device of the owner's
  // counts like one from her phone.
  for (const proof of [NEW, third]) expect(await claim(ann, proof, false, tablet)).toBe(true);
  expect([await claim(ben, NEW), (await ben.rpc("relay_ticket", { p_topic: "boat-duck" })).status]).toEqual([
    false,
    403,
  ]);
});

it("keeps the crew's seats while their owner is aboard alone with another device, and while her old one sleeps", async () => {
  const { ann, ben, claim } = await madeCrew();
  const [laptop, tablet] = ["0c0c0c0c0c0c", "0d0d0d0d0d0d"];
  expect([await claim(ann, OLD, true), await claim(ben), await claim(ann, OLD, false, tablet)]).toEqual([
    ...[true, true, true],
  ]);
  // The laptop was not aboard before and comes with a key nobody else has. Ben's old key still
  // works afterwards, so a crew begun apart by a new device does not end the seats of the one that
  // was there.
  expect([await claim(ann, NEW, true, laptop), await claim(ben)]).toEqual([true, true]);
  const [third, fourth] = ["3".repeat(64), "4".repeat(64)];
  await claim(ann, third, true);
  // What a device says that has not heard of the new key brings nobody back.
  expect([await claim(ann, OLD, false, tablet), await claim(ben)]).toEqual([true, false]);
  // Two made a new key at once, and the crew settled on one of them.
  await claim(ben, third, true);
  // Ben goes from the third key to the fourth, and Ann crosses him, ending on the third. A key
  // that was replaced for a moment must be good again once the crew settles on it.
  await claim(ben, fourth, true);
  await claim(ann, fourth, true);
  await claim(ann, third, true);
  expect(await claim(ben, third)).toBe(true);
});

it("brings nobody back by what a late device of the owner tells, and lets honest ones return in any order", async () => {
  const { ann, ben, cara, claim, seat } = await madeCrew();
  const [tablet, laptop, third, fourth] = ["0d0d0d0d0d0d", "0c0c0c0c0c0c", "3".repeat(64), "4".repeat(64)];
  // Where a pair has no device the value is undefined, and `claim` takes the person's own. Ann
  // starts with two devices on the first key, and that second one is the late teller further down.
  for (const [who, device] of [[ann], [ann, tablet], [ben], [cara]] as const)
    await claim(who, OLD, who === ann, device);
  // The third takes Ben off.
  for (const proof of [NEW, third])
    expect([await claim(ann, proof, true), await claim(cara, proof)]).toEqual([true, true]);
  // The tablet tells of the second key when the phone has already told of the third. Ann's claim
  // is granted, but it must not make the second key the crew's again, or Ben, who has just that
  // one, would be back.
  expect([await claim(ann, NEW, true, tablet), await claim(ben, NEW), await claim(cara, third)]).toEqual([
    ...[true, false, true],
  ]);
  // Her laptop signs in: its core tells of the last key while its page still tells of those before that.
  await claim(ann, OLD, true, laptop);
  // The laptop's first claim brought the first key, then its core jumps to the third, and its page
  // catches up with the second afterwards. None of these may move the crew back from the third
  // key.
  const last = await ann.rpc("crew_device_seat", { ...seat(ann), p_device: laptop, p_proof: third });
  expect([last.body, await claim(ann, NEW, true, laptop)]).toEqual(["mine", true]);
  expect([await claim(ben, NEW), await claim(cara, third)]).toEqual([false, true]);
  // Her phone is overboard: what the tablet tells next is the crew's.
  expect([await claim(ann, fourth, true, tablet), await claim(cara, third), await claim(cara, fourth)]).toEqual([
    ...[true, false, true],
  ]);
});

it("lets nobody aboard by a key that a sleeping tablet alone told of, and too late", async () => {
  const { ann, ben, cara, claim, tell } = await madeCrew();
  for (const who of [ann, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, cara] });
  // The second key was for taking off Ben, who had no account then. Her phone was offline until the third.
  const third = "3".repeat(64);
  // Her phone skips the second key in what it tells. The tablet then brings the second and the
  // third in order, too late for the second to count, so Ben cannot enter by it.
  await tell(ann, { aboard: [ann, cara] }, undefined, third);
  for (const proof of [NEW, third]) expect(await claim(ann, proof, true, TABLET)).toBe(true);
  expect([await claim(ben, NEW), await claim(cara, third)]).toEqual([false, true]);
});

it("keeps neither a seat for who brought a key of their own beside the crew's, whoever takes them off, nor what they read tomorrow", async () => {
  const { ann, ben, cara, eve, clock, claim, seat, tell, told, isAboard } = await madeCrew();
  const [third, fourth] = ["3".repeat(64), "4".repeat(64)];
  for (const who of [ann, ben, cara]) await claim(who, OLD, true);
  expect(await tell(ann, { aboard: [ben, cara] })).toBe(200);
  clock.now += 1;
  // With a device that is not aboard yet only her owner does that. Changed there, too, it leaves the others aboard.
  expect([
    await claim(ben, third, true, TABLET),
    await claim(ben, third, true),
    await claim(ben, fourth, true),
  ]).toEqual([...[false, true, true]]);
  expect([await claim(ann, OLD, true), await claim(cara, OLD, true)]).toEqual([true, true]);
  // The reading is dated a day ahead of the clock and has a depth that serves as its marker. Ann
  // sees it while Ben is aboard and no longer once he is taken off, so his readings end with his
  // stay even when they claim a later time.
  const p_samples = [{ sample_at: new Date(clock.now + DAY_MS).toISOString(), depth: 77.7 }];
  await ben.rpc("publish_boat_instrument_samples", { ...seat(ben), p_samples });
  expect((await told(ann)).text).toContain("77.7");
  expect([await claim(cara, NEW, true), await tell(ann, { off: [ben] }, undefined, NEW)]).toEqual([true, 200]);
  expect((await told(ann)).text).not.toContain("77.7");
  // Ben tries the key he made, the one he made before, and the crew's first one, and then the
  // relay. His own keys must not work as a way back in, which is also why Eve is refused with one
  // of them and let in with the crew's.
  const his = [
    await claim(ben, fourth, true),
    await claim(ben, third, true),
    await claim(ben, OLD),
    await isAboard(ben),
  ];
  expect([...his, await claim(eve, fourth), await claim(eve, NEW)]).toEqual([false, false, false, false, false, true]);
});

it("leaves a flotilla to who is in it longest while who led it is of no boat there", async () => {
  const { ann, ben, cara, claim } = await madeCrew();
  for (const who of [ann, ben]) await claim(who, OLD, true);
  const p_id = randomUUID();
  await ben.rpc("flotilla_create", { p_id, p_name: "Summer" });
  const own = { p_vessel: "swan", p_device: TABLET, p_name: "Swan", p_proof: OLD, p_captain: true };
  await cara.rpc("claim_boat", own);
  await cara.rpc("flotilla_join", { p_code: p_id });
  // Asked through Cara, who is in the flotilla throughout, so that the answer does not hang on
  // Ben's seat. With no flotilla in the list it is undefined.
  const leader = async () => (await cara.rpc("my_flotillas")).body[0]?.owner_id;
  // Ann's new key leaves Ben without a boat there, and the lead passes to Cara. It comes back to
  // him with his next claim, so it is lent while he is away; after his account is deleted Cara
  // keeps it and can disband the flotilla.
  expect([await leader(), await claim(ann, NEW, true), await leader()]).toEqual([ben.id, true, cara.id]);
  expect([await claim(ben, NEW, true), await leader()]).toEqual([true, ben.id]);
  await claim(ann, "3".repeat(64), true);
  await ben.rpc("delete_my_account");
  expect(await leader()).toBe(cara.id);
  expect((await cara.rpc("flotilla_disband", { p_id })).status).toBe(200);
});

/** All are aboard, and Ann's new phone went there alone. */
async function twoCrews() {
  const made = await madeCrew();
  const { ann, ben, cara, clock, claim, tell } = made;
  const [newPhone, second, next] = [NEW_PHONE, "5".repeat(64), "6".repeat(64)];
  // The claims come before the words because `tell` takes the key from the last granted claim:
  // `OLD` for Ann's own device and the second crew's key for her new phone.
  for (const who of [ann, ben, cara]) expect(await claim(who, OLD, who === ann)).toBe(true);
  expect(await claim(ann, second, true, newPhone)).toBe(true);
  await tell(ann, { aboard: [ann, ben, cara] });
  await tell(ann, { aboard: [ann] }, newPhone);
  clock.now += DAY_MS;
  // The first key of each pair is in use when the function returns, and the second is what that
  // crew changes to. An undefined device lets `claim` and `tell` fall back to Ann's own.
  const crews = {
    first: { device: undefined, keys: [OLD, NEW] },
    second: { device: newPhone, keys: [second, next] },
  } as const;
  /** Each step as one of the crews takes it, by Ann's device there. */
  const steps = (crew: keyof typeof crews) => ({
    // Without a key the crew repeats its present one. With one, the word and the change arrive in
    // a single call; `key` beside it brings the change alone, so tests can send either first.
    word: (words: Told, key?: string) => tell(ann, words, crews[crew].device, key),
    key: () => claim(ann, crews[crew].keys[1], true, crews[crew].device),
  });
  return { ...made, crews, steps, newPhone };
}

it.each([
  ["first", "second", "word", "key"],
  ["second", "first", "word", "key"],
  ["first", "second", "key", "word"],
  ["second", "first", "key", "word"],
] as const)(
  "ends all seats of who is taken off the %s of a boat's two crews, until the %s lets them aboard again, hearing the %s before the %s",
  async (crew, other, sooner, later) => {
    const { ann, ben, cara, clock, claim, seat, sail, told, crews, steps, isAboard } = await twoCrews();
    // With this claim and the word after it Ben belongs to both crews with two devices, so being
    // taken off one of them has something left to end.
    expect(await claim(ben, crews.second.keys[0], false, TABLET)).toBe(true);
    await steps("second").word({ aboard: [ann, ben] });
    const next = crews[crew].keys[1];
    const takeOff = {
      word: () => steps(crew).word({ aboard: crew === "first" ? [ann, cara] : [ann], off: [ben] }, next),
      key: steps(crew).key,
    };
    // By name and in the order of the row. The word already carries the next key, so the step
    // called `key` repeats it when it comes second, and comes before any reason is known when it
    // is first.
    for (const step of [sooner, later]) await takeOff[step]();
    await sail(ann, AWAY, "Only for us");
    expect(await told(ben)).toMatchObject({ away: false, text: expect.not.stringContaining("Only for us") });
    // The other one says what it always did.
    await steps(other).word({ aboard: [ann, ben] });
    // The four keys of both crews are tried from both of his devices, except the next key of the
    // crew that took him off. The other crew's present key is among them: its unchanged word that
    // he is aboard does not let him in.
    for (const proof of [...crews.first.keys, ...crews.second.keys]) {
      if (proof === next) continue;
      expect([await claim(ben, proof), await claim(ben, proof, false, TABLET)]).toEqual([false, false]);
      expect((await ben.rpc("crew_device_seat", { ...seat(ben), p_proof: proof })).body).toBe("none");
    }
    // Who sleeps meanwhile, and was of the first alone, has the seat still.
    expect([await isAboard(ben), await isAboard(cara)]).toEqual([false, true]);
    // The way back needs a change in what the other crew says. It tells that he left, which still
    // gives no seat, and only then that he is aboard, and this later word counts where the mere
    // repetition did not.
    clock.now += DAY_MS;
    // Without a seat his device left it.
    await steps(other).word({ aboard: [ann], left: [ben] });
    expect(await claim(ben, crews[other].keys[0])).toBe(false);
    await steps(other).word({ aboard: [ann, ben] });
    expect([await claim(ben, crews[other].keys[0]), await isAboard(ben)]).toEqual([true, true]);
  },
);

it("takes off by her owner's block who is not of the crew with which she was aboard last, until they are invited again", async () => {
  const { ann, ben, cara, clock, claim, crews, steps, newPhone, isAboard } = await twoCrews();
  await steps("second").word({ aboard: [cara] });
  expect(await claim(cara, crews.second.keys[0], false, TABLET)).toBe(true);
  for (const who of [ben, cara]) await ann.rpc("block_person", { p_user: who.id });
  // Ann was last aboard with her new phone, whose crew has named Cara but not Ben. One and the
  // same block therefore ends his seat and leaves hers.
  expect([await isAboard(ben), await claim(ben), await isAboard(cara)]).toEqual([false, false, true]);
  clock.now += DAY_MS;
  await steps("second").word({ aboard: [ben] });
  expect(await claim(ben, crews.second.keys[0])).toBe(true);
  // Her old phone is found: its crew is hers again.
  expect([await claim(ann, OLD, true), await claim(ben)]).toEqual([true, true]);
  await ann.rpc("block_person", { p_user: ben.id });
  // After the old phone's claim the block leaves Ben aboard. Then the new phone claims, and the
  // same block a millisecond later takes him off: which of her phones came last decides how it
  // works.
  expect([await isAboard(ben), await claim(ann, crews.second.keys[0], true, newPhone)]).toEqual([true, true]);
  clock.now += 1;
  await ann.rpc("block_person", { p_user: ben.id });
  expect(await isAboard(ben)).toBe(false);
});

it("keeps the seat of who left one of a boat's two crews by himself, and of a phone that slept over two new keys", async () => {
  const { ann, ben, cara, clock, claim, seat, crews, steps, isAboard } = await twoCrews();
  expect(await claim(ben, crews.second.keys[0], false, TABLET)).toBe(true);
  const aboard = { aboard: [ann, ben, cara] };
  // The first crew changes its key twice and names him aboard each time, while his phone still has
  // the first one. Being named is what carries his seat across the changes.
  for (const key of [NEW, "3".repeat(64)])
    expect([await steps("first").word(aboard, key), await isAboard(ben)]).toEqual([200, true]);
  const asked = async () => (await ben.rpc("crew_device_seat", { ...seat(ben), p_proof: "3".repeat(64) })).body;
  // His tablet is signed out, and he leaves the first crew.
  await ben.rpc("release_boat", { ...seat(ben), p_device: TABLET });
  expect([await asked(), await isAboard(ben)]).toEqual(["mine", true]);
  clock.now += 1;
  await ben.rpc("release_boat", seat(ben));
  // After he gave the seat back on this device, its core asking with the right key is told "none",
  // so it cannot undo his leaving. A claim from a page with the same key does bring him back.
  expect([await asked(), await claim(ben, "3".repeat(64))]).toEqual(["none", true]);
});

it("heals with the owner's next word what mates made up of each other", async () => {
  const { ann, ben, cara, eve, clock, claim, seat, tell, isAboard } = await madeCrew();
  const [third, fourth, fifth] = ["3".repeat(64), "4".repeat(64), "5".repeat(64)];
  for (const who of [ann, ben, cara, eve]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ben, cara], off: [eve] }, undefined, NEW);
  // Ben takes Cara off and calls Eve aboard, whom Ann had taken off. For the moment the backend
  // goes along with it, since he is a mate with a seat.
  await tell(ben, { aboard: [eve], off: [cara] }, undefined, third);
  expect([await isAboard(cara), await claim(eve, third)]).toEqual([false, true]);
  await tell(eve, { aboard: [ben] }, undefined, fourth);
  clock.now += DAY_MS;
  await tell(ann, { aboard: [cara], off: [ben, eve] }, undefined, fifth);
  for (const who of [ben, eve]) {
    // Ann's next word names both as off, and with that the two keys which they made are dead as
    // well. Their further words are refused with 403, so they cannot vouch for each other again.
    expect([await isAboard(who), await claim(who, third), await claim(who, fourth)]).toEqual([false, false, false]);
    expect(await tell(who, { aboard: [ben, eve] }, undefined, "6".repeat(64))).toBe(403);
  }
  // No page is open on her phone.
  expect((await cara.rpc("crew_device_seat", { ...seat(cara), p_proof: fifth })).body).toBe("mine");
});

it("keeps nobody aboard by a word of who was taken off", async () => {
  const { ann, ben, cara, eve, claim, seat, tell, isAboard } = await madeCrew();
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara] });
  // Ben's second account comes aboard by the crew's key, and her crew never hears of it.
  await claim(eve);
  // Sent directly, since `tell` knows only two names for a crew. Ben vouches for Eve in a crew
  // that no other device speaks for.
  const made = { p_crew: "made up", p_proof: OLD, p_people: [{ account: eve.id, word: "aboard" }] };
  expect((await ben.rpc("crew_people", { ...seat(ben), ...made })).status).toBe(200);
  expect(await isAboard(eve)).toBe(true);
  await tell(ann, { aboard: [ann, cara], off: [ben] }, undefined, NEW);
  const third = "3".repeat(64);
  // Ann's word took off Ben and did not mention Eve. As nobody but Ben had spoken for her, she
  // goes with him, and a key of her own helps neither her nor him.
  expect([await isAboard(eve), await claim(eve, third), await tell(eve, { aboard: [ben] }, undefined, third)]).toEqual([
    ...[false, false, 403],
  ]);
  expect([await claim(ben, third), await isAboard(cara)]).toEqual([false, true]);
});

it("gives the seat back to who was invited while a mate's phone slept, which then made a key without them", async () => {
  const { ann, ben, cara, eve, clock, claim, seat, tell, told, write, isAboard } = await madeCrew();
  const third = "3".repeat(64);
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara] });
  await tell(ann, { aboard: [ann, ben, cara] }, undefined, NEW);
  await claim(eve, NEW);
  await tell(ann, { aboard: [ann, ben, cara, eve], since: T0 });
  clock.now += DAY_MS;
  // Cara's phone knows nothing of Eve, so it makes the third key without her, and Eve's seat ends
  // although nobody took her off.
  await tell(cara, { aboard: [ann, cara], off: [ben] }, undefined, third);
  expect(await isAboard(eve)).toBe(false);
  // Their documents are one again. Neither has heard of the third key, and Ben was taken off.
  await tell(cara, { aboard: [ann, cara, eve], off: [ben], since: T0 });
  clock.now += DAY_MS;
  await write(cara, "Bread is in the locker");
  clock.now += DAY_MS;
  const asked = async (who: MadePerson) => (await who.rpc("crew_device_seat", { ...seat(who), p_proof: NEW })).body;
  // Both ask with the second key, which is no longer the latest. Eve gets her seat since the crew
  // has named her aboard meanwhile, and Ben gets none since the same word called him off; the key
  // alone does not decide.
  expect([await asked(eve), await asked(ben), await isAboard(eve)]).toEqual(["mine", "none", true]);
  expect((await told(eve)).text).toContain("locker");
});

it("keeps off who brings a key of their own between the crew's next one and its words", async () => {
  const { ann, ben, cara, claim, seat, tell, isAboard } = await madeCrew();
  const own = "9".repeat(64);
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara] });
  // The next key is known from the cores of two mates before any word tells what it is for. Ben's
  // claim with his own key falls into just that gap.
  for (const by of [cara, ann]) await by.rpc("crew_device_seat", { ...seat(by), p_proof: NEW });
  await claim(ann, NEW, true);
  await claim(ben, own);
  await tell(cara, { aboard: [ann, cara], off: [ben] }, undefined, NEW);
  // His own key came after the crew's, but the word that takes him off counts for it too. The
  // others keep their seats under the crew's key, so he has not split them off.
  expect([await isAboard(ben), await claim(ben, own), await claim(ben)]).toEqual([false, false, false]);
  expect([await isAboard(cara), await claim(cara, NEW), await isAboard(ann)]).toEqual([true, true, true]);
});

it("lets who left aboard by the key that they had, but not once the owner blocked them", async () => {
  const { ann, ben, cara, claim, seat, tell, isAboard } = await madeCrew();
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara] });
  const leave = () => ben.rpc("release_boat", seat(ben));
  // Leaving alone does not spoil the key, and he may return with it. The second time the block
  // comes in between, and then the same claim is refused until the crew tells of him again.
  await leave();
  expect(await claim(ben)).toBe(true);
  await leave();
  await ann.rpc("block_person", { p_user: ben.id });
  expect([await claim(ben), await isAboard(ben), await isAboard(cara)]).toEqual([false, false, true]);
  // Their crew lets him in again.
  for (const words of [{ left: [ben] }, { aboard: [ben] }]) await tell(ann, words);
  expect(await claim(ben)).toBe(true);
});

it("leaves a crew together when her owner begins another one with the same phone", async () => {
  const { ann, ben, cara, eve, claim, seat, tell, isAboard } = await madeCrew();
  const [second, third] = ["5".repeat(64), "3".repeat(64)];
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara] });
  await claim(ann, second, true);
  // Sent directly because `tell` would call the crew of Ann's own device "first". Here the same
  // phone speaks for another crew, in which she is alone.
  const alone = { p_crew: "second", p_proof: second, p_people: [{ account: ann.id, word: "aboard" }] };
  await ann.rpc("crew_people", { ...seat(ann), ...alone });
  expect([await isAboard(ben), await claim(eve, second)]).toEqual([true, true]);
  // The first crew says that Ann left and goes on with a third key. She stays aboard as the owner,
  // and Eve, who came by the second crew's key, is not touched by a change in the first.
  await tell(cara, { aboard: [ben, cara], left: [ann] }, undefined, third);
  expect([await claim(ben, third), await isAboard(ann), await isAboard(eve)]).toEqual([true, true, true]);
});

it("takes off both when two mates take off one each at once, and nobody else", async () => {
  const { ann, ben, cara, eve, claim, tell, isAboard } = await madeCrew();
  const [third, fourth] = ["3".repeat(64), "4".repeat(64)];
  for (const who of [ann, ben, cara, eve]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ann, ben, cara, eve] });
  await tell(ann, { aboard: [ann, ben, cara], off: [eve] }, undefined, NEW);
  // Cara has not heard that Eve was taken off and still names her aboard, with a key made later
  // than the one that took Eve off. Naming her in passing must not bring her back.
  await tell(cara, { aboard: [ann, cara, eve], off: [ben] }, undefined, third);
  expect([await isAboard(ann), await isAboard(cara)]).toEqual([true, true]);
  // Their documents are one again.
  await tell(ann, { aboard: [ann, cara], off: [ben, eve] }, undefined, fourth);
  for (const who of [ben, eve]) {
    for (const proof of [OLD, NEW, third])
      expect([await claim(who, proof), await isAboard(who)]).toEqual([false, false]);
  }
  expect([await isAboard(cara), await claim(cara, fourth)]).toEqual([true, true]);
});

it("lets a mate bring the crew's next key who takes off the one that had invited her, while all others sleep", async () => {
  const { ann, ben, cara, claim, tell, isAboard } = await madeCrew();
  for (const who of [ann, ben]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ben] });
  await claim(cara);
  await tell(ben, { aboard: [cara] });
  // Ben had invited Cara, and she takes him off. Her seat must not fall with his, though his word
  // was what spoke for her.
  await tell(cara, { off: [ben] }, undefined, NEW);
  // Ann's phone slept, and tells what it has.
  await tell(ann, { aboard: [ben], off: [cara] });
  expect([await claim(cara, NEW), await isAboard(cara), await claim(ben)]).toEqual([true, true, false]);
});

it.each([
  ["crew", undefined],
  ["next crew", NEW_PHONE],
])("keeps aboard who was invited to her %s again, whatever a phone tells that slept", async (_, device) => {
  const { ann, ben, cara, clock, claim, tell, isAboard } = await madeCrew();
  const [second, third] = ["5".repeat(64), "3".repeat(64)];
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  // Only for the row with a second crew; otherwise Ben is invited into the same crew again by
  // Ann's own device.
  if (device) await claim(ann, second, true, device);
  await tell(ann, { aboard: [ben, cara] });
  await tell(ann, { aboard: [cara], off: [ben] }, undefined, NEW);
  expect([await isAboard(ben), await claim(ben)]).toEqual([false, false]);
  await tell(ann, { aboard: [ben] }, device);
  // He comes in by the key of the crew that invited him: the second one's, or the new key of the
  // first.
  expect(await claim(ben, device ? second : NEW)).toBe(true);
  // Cara's phone slept and first says that he is off, then no longer mentions him. Both come a day
  // later than the invitation and are still older news, so his seat has to outlast each of them.
  for (const words of [{ off: [ben] }, { aboard: [cara] }]) {
    clock.now += DAY_MS;
    await tell(cara, words, undefined, NEW);
    expect(await isAboard(ben)).toBe(true);
  }
  // He sleeps while the key changes, and the backend hears of that first.
  expect([await claim(ann, third, true), await isAboard(ben)]).toEqual([true, true]);
});

it.each([
  ["before", ["word", "key"]],
  ["after", ["key", "word"]],
] as const)(
  "ends the seat of a device that sleeps while its person leaves the crew, as told %s the new key",
  async (_, order) => {
    const { ann, ben, cara, clock, claim, seat, tell, isAboard } = await madeCrew();
    for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
    // The sleeping tablet is the point here: Ben gives back the seat of his own device only, and
    // `isAboard` would still be true by the tablet alone.
    await claim(ben, OLD, false, TABLET);
    await tell(ann, { aboard: [ben, cara] });
    clock.now += DAY_MS;
    await ben.rpc("release_boat", seat(ben));
    const steps = {
      // He is told as "left" and not as "off". Hence the old key stops working for both his
      // devices, while the new one lets him in again at once.
      word: () => tell(ann, { aboard: [cara], left: [ben] }, undefined, NEW),
      key: () => claim(ann, NEW, true),
    };
    for (const step of order) await steps[step]();
    expect([await isAboard(ben), await claim(ben), await isAboard(cara)]).toEqual([false, false, true]);
    // Nobody took him off.
    expect(await claim(ben, NEW)).toBe(true);
  },
);

it("gives a mate's device its seat back without a page when an older build's new key or a sale ended it", async () => {
  const { ann, ben, cara, clock, claim, seat } = await madeCrew();
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  const asked = async (p_proof: string) => (await ben.rpc("crew_device_seat", { ...seat(ben), p_proof })).body;
  // With the old key the core is told "none", with the new one "mine". So a phone that learns the
  // next key gets its seat back without a page being opened, also after sleeping over two of them.
  expect([await claim(ann, NEW, true), await asked(OLD), await asked(NEW)]).toEqual([true, "none", "mine"]);
  // He sleeps over two.
  for (const proof of ["5".repeat(64), "6".repeat(64)]) {
    clock.now += DAY_MS;
    await claim(ann, proof, true);
  }
  expect(await asked("6".repeat(64))).toBe("mine");
  clock.now += DAY_MS;
  await ann.rpc("vessel_hand_over", { p_vessel: "duck", p_to: cara.email });
  // After the sale each key is asked for before the buyer has told of it, and gets "none". Once
  // Cara has claimed with the last one, the same question with the same key gives "mine".
  for (const proof of ["3".repeat(64), "4".repeat(64)]) {
    clock.now += DAY_MS;
    expect([await asked(proof), await claim(cara, proof, true)]).toEqual(["none", true]);
  }
  expect(await asked("4".repeat(64))).toBe("mine");
});

it("keeps a crew together that lost its seats as the boat was sold, until its buyer's device brings the next key", async () => {
  const { ann, ben, cara, eve, clock, claim, seat, tell, isAboard } = await madeCrew();
  for (const who of [ann, ben, cara]) await claim(who, OLD, who === ann);
  await tell(ann, { aboard: [ben, cara] });
  await ann.rpc("vessel_hand_over", { p_vessel: "duck", p_to: ben.email });
  clock.now += DAY_MS;
  const asked = async (who: MadePerson, p_proof = OLD) =>
    (await who.rpc("crew_device_seat", { ...seat(who), p_proof })).body;
  // No right hangs on it.
  expect([await asked(cara), await isAboard(cara), await asked(eve, NEW)]).toEqual(["mine", false, "none"]);
  // Until the buyer speaks, Cara's device is told "mine" so that it does not leave its crew, yet
  // the relay refuses her. Ben's word with the next key makes her seat real, and the seller's
  // device gets "none".
  await tell(ben, { aboard: [cara] }, undefined, NEW);
  expect([await asked(cara, NEW), await isAboard(cara), await asked(ann)]).toEqual(["mine", true, "none"]);
});

it("leaves with the seller what is hers when a boat is sold, and with the buyer what is his", async () => {
  const { ann, ben, cara, eve, nobody, clock, claim, sail, seat, told } = await madeCrew();
  const { token: invite_token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token });
  await claim(ann, OLD, true);
  await claim(eve);
  await cara.rpc("claim_boat", {
    ...{ p_vessel: "swan", p_device: "0c0c0c0c0c0c", p_name: "Swan", p_proof: OLD, p_captain: true },
  });
  await ann.rpc("set_boat_sharing", { p_vessel: "duck", p_share: "everyone" });
  await ann.rpc("flotilla_create", { p_id: randomUUID(), p_name: "Old friends" });
  const [{ id: p_code }] = (await ann.rpc("my_flotillas")).body;
  await cara.rpc("flotilla_join", { p_code });
  await sail(ann, HOME, "The key lies under the mat");
  const p_vessel = "duck";
  const p_spans = [["anchor", clock.now, null]];
  expect((await ann.rpc("vessel_watch_upload", { ...seat(ann), p_spans })).body).toEqual({ ok: true });
  const p_id = randomUUID();
  const photo = { p_id, p_kind: "boat", p_vessel, p_mmsi: null, p_place: null, p_review: null };
  expect((await ann.rpc("photo_begin", photo)).status).toBe(200);
  const link = { p_vessel, p_start: null, p_from: "all", p_since: null };
  const { token } = (await ann.rpc("live_share_create", link)).body;
  clock.now += DAY_MS;
  expect((await ann.rpc("vessel_hand_over", { p_vessel, p_to: ben.email })).status).toBe(200);

  // Her photos are the buyer's to take away.
  const removals = [await ann.rpc("photo_delete", { p_id }), await ben.rpc("photo_delete", { p_id })];
  // The seller tries first, while the photo is still there. The other way round her refusal would
  // prove nothing, as the buyer would have deleted it already.
  expect(removals.map(({ status }) => status)).toEqual([400, 200]);

  const view = async (p_token: string) =>
    (await nobody.rpc("live_view", { p_token, p_request: { mode: "overview" } })).body;
  const his = (await ben.rpc("live_share_create", link)).body;
  expect(JSON.stringify((await view(his.token)).track)).not.toContain(String(HOME[0]));
  // The old crew cannot claim after the sale, neither before nor after the buyer's new key, and
  // the seller is in no better place than her mates.
  expect([await claim(eve), await claim(ann), await claim(ben, NEW, true), await claim(eve)]).toEqual([
    ...[false, false, true, false],
  ]);
  await ben.rpc("flotilla_create", { p_id: randomUUID(), p_name: "New friends" });
  // One pattern asks for two things: the new flotilla is in the text, and "Phone of" is not. Since
  // Ben has not sailed yet, such a name could come only from the seller's crew list. JSON text has
  // no line breaks, so the dots reach across the whole of it.
  expect((await told(ben)).text).toMatch(/^(?=.*New friends)(?!.*Phone of)/);
  await sail(ben, AWAY, "She is ours");
  for (const who of [ann, eve, cara]) expect(await told(who)).toMatchObject({ away: false });
  expect((await view(token)).state).toBe("revoked");
  // Each reads what is from their own time and not the other's, although the boat's id is the same
  // for both.
  const [buyers, sellers] = [await told(ben), await told(ann)];
  expect(buyers).toMatchObject({ home: false, away: true, text: expect.not.stringContaining("under the mat") });
  expect(sellers).toMatchObject({ home: true, text: expect.stringContaining("under the mat") });
  expect(sellers.text).not.toContain("She is ours");
  // No watch of hers keeps him from taking the boat off his account.
  await ben.rpc("release_boat", seat(ben));
  expect((await ben.rpc("delete_account_vessel", { p_vessel })).body.reason).toBeUndefined();
  // Somebody still looks after the flotilla.
  expect((await cara.rpc("my_flotillas")).body).toMatchObject([{ owner_id: cara.id, boats: [{ name: "Swan" }] }]);
});

it("takes a boat's messages away with her last account, gives her id to nobody again, and leaves a crew out there together", async () => {
  const { backend, ann, ben, cara, claim, sail, seat } = await madeCrew();
  await claim(ann, OLD, true);
  await sail(ann, HOME, "The key lies under the mat");
  await ann.rpc("delete_my_account");
  // Asked from the database itself, since with no account left there is nobody through whom `told`
  // could look.
  expect(backend.db.all("SELECT body FROM messages")).toEqual([]);
  // Ben was aboard without an account until now.
  expect([await claim(cara, NEW, true), await claim(ben, OLD)]).toEqual(["gone", "gone"]);
  const crewSeat = async (who: MadePerson, p_proof: string) =>
    (await who.rpc("crew_device_seat", { ...seat(who), p_proof })).body;
  // Ben's device is told "mine" so that the crew stays together aboard, while claims answer "gone"
  // and the relay refuses him. Cara, with a key that the boat never had, gets "none".
  expect([await crewSeat(ben, OLD), await crewSeat(cara, NEW)]).toEqual(["mine", "none"]);
  expect((await ben.rpc("relay_ticket", { p_topic: "boat-duck" })).status).toBe(403);
});

it("leaves with the seller what is hers also once the boat is gone, nothing of it with others, and nothing after her own account", async () => {
  const { backend, ann, ben, cara, eve, clock, claim, sail, seat, told } = await madeCrew();
  await claim(ann, OLD, true);
  await claim(eve);
  await sail(ann, HOME, "The key lies under the mat");
  const [p_id, updated_at] = [randomUUID(), new Date(clock.now).toISOString()];
  await ann.rpc("log_entry_add", { p_id, p_aboard: "duck", p_title: "Out", p_photos: [] });
  await ann.insert("trips", { id: "t1", vessel_id: "duck", start_ms: clock.now, end_ms: clock.now + 1, updated_at });
  clock.now += DAY_MS;
  await ann.rpc("vessel_hand_over", { p_vessel: "duck", p_to: ben.email });
  await claim(ben, NEW, true);
  await claim(cara, NEW);
  await sail(ben, AWAY, "She is ours");
  await ben.rpc("delete_my_account");
  // Her last mate leaves her.
  await cara.rpc("release_boat", seat(cara));
  const kept = await told(ann);
  expect(kept).toMatchObject({ home: true, away: false, text: expect.stringContaining("under the mat") });
  expect(kept.text).not.toContain("She is ours");
  const readings = { p_vessel: "duck", p_from: 0, p_to: 1e15 };
  // Two readings were sent, one before the sale and one after it. An array matches here only at
  // the same length, so exactly one is left, and it is from Ann's time.
  expect((await ann.rpc("boat_instrument_history", readings)).body).toMatchObject([{ lon: HOME[0] }]);
  const { token: p_token } = (await ann.rpc("track_link_create", { p_trip: "t1" })).body;
  const named = await Promise.all([
    ann.rpc("log_entry", { p_id }),
    ann.rpc("person_trips", { p_user: ann.id }),
    ann.rpc("track_view", { p_token }),
  ]);
  // The boat's name still has to be found from the log entry, the trip and the link to its track,
  // though the boat itself is gone.
  expect(named.map(({ body }) => body)).toMatchObject([
    { boat: "Duck" },
    { boats: { duck: "Duck" } },
    { boat: "Duck" },
  ]);
  for (const who of [cara, eve]) {
    expect(await told(who)).toMatchObject({ home: false, away: false, text: expect.not.stringMatching(/mat|ours/) });
    expect((await who.rpc("boat_instrument_history", readings)).status).toBe(403);
  }
  expect([await claim(ann, OLD, true), await claim(eve, "3".repeat(64), true)]).toEqual(["gone", "gone"]);
  // Counts what the database still holds of messages and kept readings together. `UNION ALL` keeps
  // equal rows apart, so the count cannot shrink by chance; it is two while Ann has her account
  // and nothing after that.
  const left = () => backend.db.all("SELECT body FROM messages UNION ALL SELECT row FROM kept_samples");
  expect(left()).toHaveLength(2);
  await ann.rpc("delete_my_account");
  expect(left()).toEqual([]);
});

it("leaves a boat to her mate when her owner's account is deleted, and to nobody once he has left her too", async () => {
  const { ann, ben, cara, claim, seat } = await madeCrew();
  await claim(ann, OLD, true);
  await claim(ben);
  await ann.rpc("delete_my_account");
  // The boat has passed to Ben, so Cara cannot take her with a key of her own and the captain's
  // flag. Once he has left too, the same claims give "gone" for both, him included.
  expect([await claim(cara, NEW, true), await claim(ben, OLD)]).toEqual([false, true]);
  await ben.rpc("release_boat", seat(ben));
  expect([await claim(cara, NEW, true), await claim(ben, OLD)]).toEqual(["gone", "gone"]);
});

it("gives who goes on with a boat that her last guest left an empty one, and her crew another id if that was a stranger", async () => {
  const { backend, ann, ben, cara, eve, claim, sail, seat, told } = await madeCrew();
  const p_id = randomUUID();
  const settingsOf = async (who: MadePerson) =>
    (await who.rpc("my_boat_settings", { p_vessels: ["duck"] })).body[0]?.settings;
  const photosOf = async (who: MadePerson) => (await who.rpc("boat_profile", { p_vessel: "duck" })).body.photos;
  // Their captain has no account.
  await claim(ben, OLD);
  await ben.rpc("set_boat_settings", { p_vessel: "duck", p_base: null, p_values: { draftM: 2 } });
  await ben.rpc("photo_begin", { p_id, p_kind: "boat", p_vessel: "duck" });
  // No picture is uploaded here, so the photo is marked as done in the database. Otherwise an
  // empty list later on could simply mean that it was never finished.
  backend.db.run("UPDATE photos SET is_done = TRUE");
  await sail(ben, HOME, "The key lies under the mat");
  await ben.rpc("release_boat", seat(ben));

  // The next guest knows the key that the crew has since. With Ben his things are there again.
  expect(await claim(cara, NEW)).toBe(true);
  // Cara goes on with the boat and finds no settings and no photos, though the rows are still
  // kept. They show again for both as soon as Ben comes back by the same key, and his old key
  // gives "gone".
  expect([await settingsOf(cara), await photosOf(cara)]).toEqual([{}, []]);
  expect([await claim(ben, OLD), await claim(ben, NEW)]).toEqual(["gone", true]);
  expect([await settingsOf(cara), await photosOf(cara)]).toEqual([{ draftM: 2 }, [p_id]]);
  for (const who of [ben, cara]) await who.rpc("release_boat", seat(who));

  expect(await claim(eve, "3".repeat(64), true)).toBe(true);
  // Eve comes with a key that the crew never had. She gets an empty boat under this id, with no
  // way to delete the photo left from before.
  expect([await settingsOf(eve), await photosOf(eve)]).toEqual([{}, []]);
  expect(await told(eve)).toMatchObject({ home: false, text: expect.not.stringContaining("under the mat") });
  expect((await eve.rpc("photo_delete", { p_id })).status).toBe(400);
  await eve.rpc("vessel_hand_over", { p_vessel: "duck", p_to: cara.email });
  // The captain signs in.
  expect([await claim(ann, NEW, true), await claim(ann, "4".repeat(64), true)]).toEqual(["gone", false]);
  // Ann was the captain without an account all along. The id is "gone" for her crew's key, as a
  // stranger has had it, but her device is still told that its seat is its own.
  expect((await ann.rpc("crew_device_seat", { ...seat(ann), p_proof: NEW })).body).toBe("mine");
});

it.each<[string, (made: Awaited<ReturnType<typeof madeCrew>>) => Promise<unknown>]>([
  ["a mate whom they took off tells of a key first", ({ ben, claim }) => claim(ben, "3".repeat(64))],
  [
    "a stranger gave her away while none of them was aboard",
    async ({ ben, cara, eve, claim, seat }) => {
      await ben.rpc("release_boat", seat(ben));
      await eve.rpc("set_boat_settings", { p_vessel: "duck", p_base: null, p_values: {} });
      expect((await eve.rpc("vessel_hand_over", { p_vessel: "duck", p_to: cara.email })).status).toBe(200);
      return claim(cara, "3".repeat(64));
    },
  ],
])("gives the crew of a boat that nobody owns another id when %s", async (_, happen) => {
  const made = await madeCrew();
  await made.claim(made.ben);
  // The step has to succeed for the case to mean anything: a refused claim would leave the boat
  // with Ben, and no other id would be called for.
  expect(await happen(made)).toBe(true);
  // The captain signs in, and saw both keys.
  expect([await made.claim(made.ann, OLD, true), await made.claim(made.ann, NEW, true)]).toEqual(["gone", false]);
});
