// Several accounts take turns on one device, with answers that come late, after the next one signed in: nothing of one
// account is shown to another, nothing that one of them does is sent or told in another's name, and none of them has
// seats on two boats.
import "../../../test/made/pageGlobals.ts";
import "../../../test/made/madeDatabases.ts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { b64url, utf8 } from "../../../src/bytes.ts";
import { type JsonRecord, parseJson, recordOf } from "../../../src/json.ts";
import { madeCrewView, madeOwnCrew } from "../../../test/made/madeCrewView.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { CookieSessionStorage } from "../../backend/sessionCookies.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { onOtherAccount } from "../../model/account/otherAccount.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { boatProfiles } from "../../model/boats/boatProfiles.ts";
import { CrewViewSource } from "../../model/crew/crewViewSource.ts";
import { photoLikes } from "../../model/likes.ts";
import { NoticesReader } from "../../model/notices/noticesReader.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { photoStore } from "../../model/photos/photoStore.ts";
import { logReads } from "../../model/social/logReads.ts";
import { MapPosts } from "../../model/social/mapPosts.ts";
import { photoTags } from "../../model/social/photoTags.ts";
import { voyageReads } from "../../model/social/voyageReads.ts";
import { accountBoatsOf, joinBoats } from "../boats/joinBoats.ts";
import { joinSamples } from "../boats/joinSamples.ts";
import type { PageParts } from "../pageParts.ts";
import { joinFriends } from "../people/joinFriends.ts";
import { joinPeopleNear } from "../people/joinPeopleNear.ts";

/**
 * The tracks that the backend answers with are dated 11:00, so they are an hour old when a seed
 * begins.
 */
const START = Date.parse("2026-05-01T12:00:00Z");
const STEP_MS = 500;
/**
 * Each step is followed by at most four stretches of STEP_MS, so by 2 seconds, often less than an
 * answer takes. Actions therefore overlap.
 */
const STEPS = 400;
const CALM_MS = 70_000;
/**
 * Everything thingOf makes lies at longitude -30 and latitude 46.8, inside this box, so no post or
 * boat is missing merely for its place.
 */
const BOX = [-31, 46, -29, 47] as const;

/** Whatever an account is shown or says bears its letter eight times. */
const ACCOUNTS = ["aaaaaaaa", "bbbbbbbb", "cccccccc"] as const;
/**
 * idOf("aaaaaaaa", 12) gives "aaaaaaaa-0000-4000-8000-000000000012". What follows the mark holds
 * no letters, so it can never look like another account's mark.
 */
const idOf = (mark: string, n = 0) => `${mark}-0000-4000-8000-${String(n).padStart(12, "0")}`;
const markOf = (account: string | undefined) => account?.slice(0, 8);
/**
 * Looks anywhere in the text, so a whole request or a whole screen turned to JSON can be searched
 * at once. The default covers JSON.stringify(undefined), which gives undefined and not a string.
 */
const marksIn = (text = ""): readonly string[] => ACCOUNTS.filter((mark) => text.includes(mark));

let random: SeededRandom;
let isCalm = false;
/**
 * Gathered here rather than thrown: an error thrown inside fetch or a command could be caught by
 * the page's own code and never reach the test.
 */
const faults: string[] = [];

// A backend that answers everybody with things of their own

let sessions = 0;
/**
 * The mark is written twice into a session: in the claims, from which answerOf tells who is
 * asking, and as the second word of the refresh token, from which it makes the next session for
 * the same account.
 */
function sessionOf(mark: string) {
  sessions += 1;
  const claims = b64url(utf8(JSON.stringify({ sub: idOf(mark), session_id: `s${sessions}` })));
  // Some are spent by the time of the next question.
  const lives = isCalm || random.chance(0.5) ? 3600 : random.whole(6, 20);
  return {
    ...{ access_token: `h.${claims}.${sessions}`, refresh_token: `r ${mark} ${sessions}` },
    ...{ token_type: "bearer", expires_in: lives, expires_at: Date.now() / 1000 + lives },
    user: { id: idOf(mark), email: `${mark}@boats.example` },
  };
}

/** Enough of everything for whoever reads one of them. */
function thingOf(mark: string, n: number) {
  const id = idOf(mark, n);
  const at = { lon: -30, lat: 46.8, fixed_at: Date.now(), created_at: Date.now(), posted_at: Date.now() - 1000 };
  const ids = {
    id,
    vessel_id: id,
    vessel: id,
    user_id: id,
    token: id,
    tag: id,
    entry: id,
    photo: id,
    cover: id,
    by: id,
  };
  const words = {
    name: mark,
    title: mark,
    display_name: mark,
    about: mark,
    photos: [id],
    kind: "question",
    live: true,
  };
  const times = { from_ms: 1, start_ms: 1, end_ms: 2, expires_at: Date.now() + 1e7 };
  return { ...at, ...ids, ...words, ...times, owner_id: id, key: mark, boats: [], aboard: [{ id, name: mark }] };
}

/** Of this device. */
const seats = new Set<string>();
/**
 * A seat is written as mark, space, vessel, for instance "aaaaaaaa own", so the start of the entry
 * tells whose it is.
 */
const seatsOf = (mark: string) => [...seats].filter((seat) => seat.startsWith(mark));

/**
 * Keyed by the last part of the request's path. A name that is not here gets the general answer at
 * the end of answerOf.
 */
const shapes: Readonly<Record<string, (mark: string, args: JsonRecord) => unknown>> = {
  social_sync: (mark) => ({
    shared: [
      { ...thingOf(mark, 1), friend_ids: [idOf(mark, 2)], crew: [mark], track_at: "2026-05-01T11:00:00Z" },
      { ...thingOf(mark, 1), vessel_id: "own", name: "Own", mine: true, publisher_mine: true },
    ],
    chart: [thingOf(mark, 3)],
    near: [thingOf(mark, 4)],
    follow: [{ ...thingOf(mark, 5), aboard: [{ id: idOf(mark, 6), name: mark }] }],
    follows: [idOf(mark, 6)],
  }),
  friendships: (mark) => [{ requester_id: idOf(mark), addressee_id: idOf(mark, 2) }],
  friend_requests: (mark) => ({ in: [thingOf(mark, 7)], out: [] }),
  notices: (mark) => [{ ...thingOf(mark, 8), kind: "friend_request", actor: { id: idOf(mark, 7), name: mark } }],
  log_entries: (mark) => [{ ...thingOf(mark, 9), author: idOf(mark, 2) }],
  person_trips: (mark) => ({ trips: [thingOf(mark, 10)], boats: { [idOf(mark, 10)]: mark } }),
  boat_tracks: (mark) => [{ ...thingOf(mark, 1), updated_at: "2026-05-01T11:00:00Z", track: [[-30, 46, 1]] }],
  ...Object.fromEntries(
    ["boat_profile", "profile_card", "map_post"].map((name) => [name, (mark: string) => thingOf(mark, 11)]),
  ),
  boat_sharing: (mark) => ({ share: "friends", owner: thingOf(mark, 2), by: [thingOf(mark, 2)], editor: true }),
  set_boat_sharing: (mark) => ({ share: "everyone", owner: thingOf(mark, 2), by: [thingOf(mark, 2)], editor: true }),
  claim_boat: (mark, { p_vessel }) => {
    seats.add(`${mark} ${p_vessel}`);
    // The set keeps the seats across requests, so a claim that arrives before the earlier boat's
    // release is a fault, even if the release follows at once.
    if (seatsOf(mark).length > 1) faults.push(`${mark} is aboard ${seatsOf(mark).join()}`);
    return true;
  },
  // void makes the answer undefined, so answerOf falls back to its general one.
  release_boat: (mark, { p_vessel }) => void seats.delete(`${mark} ${p_vessel}`),
  publish_boat_instrument_samples: () => 1,
};

function answerOf(url: string, body: string, bearer: string): Response {
  const { pathname, searchParams } = new URL(url);
  if (pathname.endsWith("/auth/v1/token")) {
    const { email = "", refresh_token: spent = "" } = recordOf(parseJson(body)) as Record<string, string>;
    // A password sign-in tells its mark by the first eight letters of the email. A refresh tells
    // it by its token: "r bbbbbbbb 7" gives "bbbbbbbb".
    const mark = searchParams.get("grant_type") === "password" ? email.slice(0, 8) : (spent.split(" ")[1] ?? "");
    return Response.json(sessionOf(mark));
  }
  if (pathname.includes("/auth/")) return Response.json({});
  // The header reads "Bearer h.claims.number", so the part between the dots holds the claims. A
  // request without them yields no mark and is turned away with a 401 below.
  const claims = recordOf(parseJson(Buffer.from(bearer.split(".")[1] ?? "", "base64url").toString()));
  const mark = markOf(typeof claims.sub === "string" ? claims.sub : undefined);
  const name = pathname.split("/").at(-1) ?? "";
  const said = `${decodeURIComponent(url)} ${body}`;
  if (!mark) return Response.json({ code: "42501", message: "Sign in" }, { status: 401 });
  // The sender is known by the token alone. A request that names somebody else's mark in its
  // address or body was thus sent in the wrong name, for instance one queued by the account
  // before.
  if (marksIn(said).some((other) => other !== mark)) faults.push(`${mark} asked: ${name} ${said}`);
  // What was written is answered with nothing.
  const other = /_(add|edit)$/.test(name) ? null : [thingOf(mark, 12)];
  return Response.json(shapes[name]?.(mark, recordOf(parseJson(body))) ?? other);
}

const later = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function fetchLate(input: RequestInfo | URL, options: RequestInit = {}): Promise<Response> {
  const { signal } = options;
  signal?.throwIfAborted();
  // Never fulfils; it only loses the race below for a caller who gives up, with the reason of the
  // signal, as the real fetch does.
  const given = new Promise<never>((_, reject) => {
    signal?.addEventListener("abort", () => reject(signal.reason));
  });
  const bearer = new Headers(options.headers).get("authorization") ?? "";
  // One answer in five is late and one in five is lost, until the backend is calm.
  const fate = isCalm ? "good" : random.pick(["good", "good", "good", "late", "lost"]);
  // Worked out before the wait, so the backend has already acted when the answer is late or lost:
  // a seat can be taken although the page is told that its claim failed.
  const answer = answerOf(String(input), String(options.body ?? ""), bearer);
  // 8 seconds when late, otherwise 0 to 900 ms, so answers also overtake one another.
  await Promise.race([later(fate === "late" ? 8000 : random.whole(0, 3) * 300), given]);
  if (fate === "lost") throw new TypeError("Failed to fetch");
  return answer;
}

// The page's own parts, joined as they are there

function madePage() {
  const hears: ((state: object) => void)[] = [];
  const core = {
    ...{ where: "page", standing: { state: "running" }, watchState: undefined },
    command: (command: object) => {
      const mark = markOf(accountStore.snapshot.user?.id);
      const said = JSON.stringify(command);
      // Compared with whoever is signed in at the moment of the command, so one that an earlier
      // account's late answer sets off shows up here.
      if (marksIn(said).some((other) => other !== mark)) faults.push(`told for ${mark}: ${said}`);
    },
    onWatchState: (hear: (state: object) => void) => void hears.push(hear),
    ...{ onStanding: () => () => {}, onHost: () => () => {} },
  } as unknown as CoreHandle;
  const crew = new CrewViewSource(core);
  const account = () => accountStore.snapshot.user?.id ?? null;
  const reader = new NoticesReader({
    ...{ account, shows: ["friend_request"], canAnswer: () => true },
    call: (name, args) => backendClient.rpc(name, args),
  });
  const own = accountBoatsOf(core, crew);
  const parts = {
    ...{ ...own, crew, watch: { core }, menu: { add() {} }, tasks: {}, openPerson() {} },
    ...{ notices: { reader, answers: new Map(), targets: {} }, settings: { vessels: { get: () => undefined } } },
    positions: { own: () => ({ lat: 46.8, lon: -30 }) },
  } as unknown as PageParts;
  for (const join of [joinBoats, joinFriends, joinPeopleNear, joinSamples]) join(parts);
  const posts = new MapPosts({ outbox, photos: photoStore });
  posts.start(() => [...BOX]);
  const show = (now: string | null) => {
    posts.setAccount(now);
    void reader.refresh();
    // Stopped at each change, also when one account directly follows another, so that the new one
    // starts afresh; with nobody signed in it stays stopped.
    own.publicBoats.stop();
    if (now !== null) {
      own.publicBoats.start({ view: () => [...BOX], near: () => [...BOX], signedIn: () => account() !== null });
      own.publicBoats.lookNear();
    }
  };
  onOtherAccount(show);
  own.boatSharing.follow(() => "own")(() => {});
  // Tells all who listen to the watch state that this device is now aboard the given boat, or
  // aboard none when id is null. This stands in for the core, which here never changes boats by
  // itself.
  const board = (id: string | null) => {
    const vessel = id === null ? null : { ...{ id, name: "Own", values: {} }, edit: "", editable: true, owned: true };
    const view = madeCrewView({ crew: madeOwnCrew({ vessel, boatProof: "1".repeat(64) }) });
    for (const hear of hears) hear({ crew: view });
  };
  board("own");
  return { ...own, posts, reader, board };
}

/**
 * One page serves all seeds, as the stores it joins are single ones of their modules. A later seed
 * therefore meets whatever the earlier left in them.
 */
let page: ReturnType<typeof madePage> | undefined;

/** What the page's screens would draw now. `person`: whoever is looked at. */
function shown({ boats, publicBoats, boatSharing, flotillas, friends, follows, posts, reader }: typeof page & object) {
  // With nobody signed in, "none" makes an id that belongs to no account, so the card looked up is
  // not one that was read for somebody.
  const mark = markOf(accountStore.snapshot.user?.id) ?? "none";
  const person = idOf(mark, 2);
  return {
    ...{ boats: boats.list, public: publicBoats.list, near: publicBoats.near, followed: publicBoats.followed },
    ...{ sharing: boatSharing.of("own").status, flotillas: flotillas.list, friends: friends.list },
    ...{ requests: friends.requestsIn, follows: follows.people, links: friends.links.list },
    ...{ posts: posts.onChart(Date.now()), ownPosts: posts.own.rows, news: reader.list() },
    // These are asked by name: an address that two accounts know would bring what was read for the other.
    ...{ log: logReads.log({ vessel: "own" }), tags: photoTags.photosOf({ boat: "own" }) },
    ...{ profile: boatProfiles.profile("own"), card: profileCards.card(person) },
    voyages: voyageReads.of("own").value,
    waiting: outbox.items(),
  };
}

function check(): void {
  if (!page) return;
  const mark = markOf(accountStore.snapshot.user?.id);
  for (const [what, value] of Object.entries(shown(page))) {
    // Without an account mark is undefined, so then any mark on show is a fault: signing out has
    // to empty the screens too.
    const others = marksIn(JSON.stringify(value)).filter((other) => other !== mark);
    if (others.length > 0) faults.push(`${mark} sees of ${others.join()}: ${what}`);
  }
  // This photo has the same id for all accounts and bears no mark, so the search above cannot tell
  // whose like it is. likedBy tells it instead.
  const isLiked = photoLikes.of({ id: "shared photo", likes: 0, liked: false }).liked;
  if (mark && isLiked && mark !== likedBy) faults.push(`${mark} sees a like of ${likedBy}`);
}

/**
 * Whoever liked the shared photo last; it is not reset between seeds, just as the page is not.
 */
let likedBy: string | undefined;

async function pass(ms: number): Promise<void> {
  // Looks after every 500 ms and not only at the end, so something shown for a short while between
  // two answers is caught as well.
  for (let passed = 0; passed < ms; passed += STEP_MS) {
    // Moves the faked timers on and lets promises run in between. setImmediate is not faked, so
    // the turns after it are real ones, in which the store's work can finish.
    await vi.advanceTimersByTimeAsync(STEP_MS);
    // The device's store has a clock of its own.
    for (let turn = 0; turn < 8; turn += 1) await new Promise((resolve) => setImmediate(resolve));
    check();
  }
}

const cookies = new CookieSessionStorage();

/** The ways in which somebody comes and goes. */
const changes: readonly [() => unknown, ...(() => unknown)[]] = [
  () => accountStore.signOut(),
  () => accountStore.signInWithEmail(`${random.pick(ACCOUNTS)}@boats.example`, "p"),
  // In another tab.
  () => cookies.setItem("quillomarn:session", JSON.stringify(sessionOf(random.pick(ACCOUNTS)))),
  () => accountStore.noticeSessionGone(),
  () => {
    // Taken away before the store is told, so that it finds no session. The bare call above leaves
    // the cookie as it is.
    cookies.removeItem("quillomarn:session");
    accountStore.noticeSessionGone();
  },
];

/** What somebody does, with the things that the page shows them. */
const doings: readonly ((page: ReturnType<typeof madePage>, mark: string) => unknown)[] = [
  ({ follows }, mark) => follows.set(idOf(mark, 6), random.chance(0.5)),
  ({ friends }, mark) => friends.request(idOf(mark, 12), mark),
  ({ friends }, mark) => friends.answer(idOf(mark, 7), true),
  ({ friends }, mark) => friends.removeFriend(idOf(mark, 2)),
  ({ boatSharing }) => boatSharing.write("own", "everyone"),
  ({ posts }, mark) => posts.like(idOf(mark, 12), true),
  ({ posts }, mark) => posts.readOne(idOf(mark, 11)),
  ({ reader }, mark) => reader.markSeen([idOf(mark, 8)]),
  ({ posts }) => posts.read(true),
  (_, mark) =>
    outbox.add("map_post_add", {
      ...{ p_kind: "question", p_lon: -30, p_lat: 46.8, p_title: mark, p_body: mark },
      ...{ p_event_on: null, p_photo_id: null },
    }),
  (_, mark) => {
    // Noted before the like is set, so a check can never find the new like beside the name of the
    // one before.
    likedBy = mark;
    return photoLikes.set("shared photo", true);
  },
  ({ board }) => board(random.pick(["own", "other", null])),
  () => logReads.readLog({ vessel: "own" }),
  () => photoTags.readPhotosOf({ boat: "own" }),
  () => boatProfiles.read("own"),
  () => voyageReads.read("own"),
];

// Only the named functions are faked. setImmediate has to stay real, since pass waits on it; if it
// were faked too, that wait would never end.
beforeEach(() => {
  vi.useFakeTimers({
    now: START,
    toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date", "performance"],
  });
  vi.stubGlobal("fetch", fetchLate);
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  // Given back after each seed, so that neither the made clock nor fetchLate outlives it.
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it.each([1, 2, 3])("nothing of one account shows or is sent for another, seed %i", async (seed) => {
  // The same seed makes the same choices of actions, delays and lost answers, so a failing run can
  // be repeated by its number.
  random = new SeededRandom(seed);
  isCalm = false;
  faults.length = 0;
  page ??= madePage();
  for (let step = 0; step < STEPS; step += 1) {
    const mark = markOf(accountStore.snapshot.user?.id);
    // Failures are expected here, as answers get lost and sessions end. Only what lands in faults
    // counts, so a rejected action is let go.
    const settled = (work: unknown) => Promise.resolve(work).catch(() => {});
    // While nobody is signed in only a change makes sense; otherwise one step in ten is one.
    // Nothing is awaited, so an action may still be under way when the account changes.
    if (mark === undefined || random.chance(0.1)) void settled(random.pick(changes)());
    else void settled(doings[random.whole(0, doings.length - 1)]?.(page, mark));
    await pass(random.whole(0, 4) * STEP_MS);
    // Asked at each step, so a run stops close to the action that caused the fault.
    expect(faults).toEqual([]);
  }
  // All of it is there to be seen.
  isCalm = true;
  accountStore.noticeSessionGone();
  await pass(30_000);
  // Taken before signing out, as afterwards the store no longer says whose seats must be gone.
  const left = markOf(accountStore.snapshot.user?.id) ?? "nobody";
  void accountStore.signOut();
  await pass(10_000);
  // Leaving an account must also give back its seats, including one whose claim was answered late
  // or not at all.
  expect(seatsOf(left)).toEqual([]);
  page.board("own");
  void accountStore.signInWithEmail(`${ACCOUNTS[0]}@boats.example`, "p");
  await pass(2000);
  // The last four doings are the reads that are asked by name: log, tagged photos, boat profile
  // and voyages. They have to stay at the end of that list, or their values would be missing from
  // the checks below.
  for (const read of doings.slice(-4)) void read(page, ACCOUNTS[0]);
  await pass(CALM_MS);
  const { waiting, ...seen } = shown(page);
  // Nothing may be left waiting to be sent, and the account has exactly one seat, on the boat that
  // board named last.
  expect([waiting, seatsOf(ACCOUNTS[0])]).toEqual([[], [`${ACCOUNTS[0]} own`]]);
  for (const [what, value] of Object.entries(seen)) {
    // Each thing shown must bear the mark of this account and no other. Without this, a page that
    // showed nothing at all would pass every check before it.
    expect([what, marksIn(JSON.stringify(value))]).toEqual([what, [ACCOUNTS[0]]]);
  }
  expect(faults).toEqual([]);
});
