// Asks every call that takes an id, and every table, as one person, and takes back what that did.
import { randomUUID } from "node:crypto";
import type { Asked } from "../../standin/backend/asked.ts";
import { Refusal } from "../../standin/backend/refusal.ts";
import type { Database } from "../../standin/backend/store/database.ts";
import { readRows } from "../../standin/backend/store/tables.ts";
import { CALLS, TABLES } from "../../standin/backend/subjects.ts";

/** The ids that there are. */
export interface Ids {
  readonly people: readonly string[];
  readonly boats: readonly string[];
  readonly places: readonly string[];
  readonly posts: readonly string[];
  readonly entries: readonly string[];
  readonly lists: readonly string[];
  readonly trips: readonly string[];
  readonly flotillas: readonly string[];
  readonly links: readonly string[];
  readonly tokens: readonly string[];
  readonly handles: readonly string[];
}

const LATER = "2040-01-01T00:00:00Z";
/**
 * West, south, east and north, in the order in which the single arguments below take them. The
 * point at -30, 46.8 lies inside.
 */
const BOX = [-31, 46, -17, 47];
/**
 * A new id that belongs to nothing yet, as calls that create something need. It also serves calls
 * that no pattern covers.
 */
const none = (): readonly unknown[] => [randomUUID()];

/** Arguments that name a thing, by the call where that matters. */
const NAMED: Readonly<Record<string, (ids: Ids, call: string) => readonly unknown[]>> = {
  p_id: (ids, call) => {
    // The first pattern that fits decides. "place_add" is caught by the list of creating calls and
    // gets a new id, while "place_flag" falls to the places.
    const [, wanted = none] = BY_CALL.find(([pattern]) => pattern.test(call)) ?? [];
    return wanted(ids);
  },
  p_user: ({ people }) => people,
  p_person: ({ people }) => people,
  p_captain: ({ people }, call) => (call === "claim_boat" ? [false] : people),
  // For these calls it is the end of a span and not a person. 1e15 is beyond any present time in
  // milliseconds, so with a start of 0 nothing is cut off.
  p_to: ({ people }, call) => (/history|have/.test(call) ? [1e15] : people),
  p_vessel: ({ boats }) => boats,
  // Takes the whole list as one argument, so this gives one value and not one for each boat.
  p_vessels: ({ boats }) => [boats],
  p_boat: ({ boats }) => boats,
  p_aboard: ({ boats }) => boats,
  p_topic: ({ boats }) => boats.map((boat) => `boat-${boat}`),
  p_list: ({ lists }) => lists,
  p_place: ({ places }) => places,
  p_link: ({ links }) => links,
  p_trip: ({ trips }) => trips,
  p_handle: ({ handles }, call) => (call === "set_handle" ? ["somebody"] : handles),
  p_code: ({ flotillas }) => flotillas,
  p_token: ({ tokens }, call) => (/crew/.test(call) ? ["t".repeat(43)] : tokens),
  p_thread: (ids) => threadsOf(ids),
};

/**
 * The order matters: the creating calls must stay first, or the wider patterns below would give
 * them ids that exist already.
 */
const BY_CALL: readonly (readonly [RegExp, (ids: Ids) => readonly unknown[]])[] = [
  [/^(?:list_create|map_post_add|log_entry_add|flotilla_create|chat_send|photo_begin|place_add|review_put)$/, none],
  [/^place_/, ({ places }) => places],
  [/^list_/, ({ lists }) => lists],
  [/^map_post/, ({ posts }) => posts],
  [/^log_entry/, ({ entries }) => entries],
  [/^flotilla_/, ({ flotillas }) => flotillas],
  [/^live_share/, ({ links }) => links],
  [/^like$|^report/, ({ posts, entries }) => [...posts, ...entries]],
];

/** All others. */
const PLAIN: Readonly<Record<string, unknown>> = {
  ...{
    p_device: "0a0a0a0a0a0a",
    p_for: "0b0b0b0b0b0b",
    p_from: 0,
    p_since: null,
    p_start: null,
    p_n: 100,
    p_name: "Name",
  },
  ...{ p_before: LATER, p_after: "2020-01-01T00:00:00Z", p_sent_at: LATER, p_chart: BOX, p_near: BOX, p_run: "" },
  ...{ p_w: BOX[0], p_s: BOX[1], p_e: BOX[2], p_lon: -30, p_lat: 46.8, p_nm: 100, p_request: { mode: "overview" } },
  ...{ p_photo: randomUUID(), p_photos: [], p_ids: [], p_mmsis: [1], p_msgs: [], p_spans: [], p_people: [] },
  ...{ p_samples: [], p_rows: [], p_title: "Title", p_body: "Words", p_about: "", p_note: "", p_words: "x", p_rev: 1 },
  ...{
    p_proof: "f".repeat(64),
    p_crew: "crew",
    p_key: "k".repeat(87),
    p_answer: "{}",
    p_values: {},
    p_fields: {},
    p_share: "everyone",
  },
  ...{ p_accept: true, p_all: true, p_hidden: false, p_on: true, p_show: true, p_different: false, p_rating: 3 },
  ...{ p_methods: [], p_emergency: {}, p_prefs: {}, p_call_id: "0a0a0a0a0a0a-abcd-12345678", p_event: "ring" },
  ...{ p_endpoint: "https://push.example/1", p_auth: "x", p_p256dh: "x", p_platform: "web", p_how: "owner" },
  ...{ p_publish: null, p_meta: null, p_description: "", invite_token: "none", p_topics: [], p_reason: "spam" },
};
/** What the same name means elsewhere. */
const SPECIAL: Readonly<Record<string, Readonly<Record<string, unknown>>>> = {
  live_share_create: { p_from: "all" },
  live_share_set_from: { p_from: "all" },
  answer_crew_join: { p_from: randomUUID() },
  boat_journey: { p_after: null },
  crew_people: { p_key: { doc: {}, proofs: {} } },
  following_page: { p_before: null },
  map_post_add: { p_kind: "question" },
  map_posts: { p_n: BOX[3] },
  photo_begin: { p_kind: "boat", p_place: null },
  place_add: { p_kind: "harbour" },
  like: { p_kind: "log" },
  report_content: { p_kind: "log" },
  place_reviews: { p_before: null },
  place_flag: { p_reason: "closed" },
  my_contributions: { p_kind: "places" },
};
/** The index is written to a file, which no rollback brings back. The others take an id of the own device alone. */
const LEFT_OUT = /^(?:places_index|delete_my_account|push_.*|track_put)$/;

/**
 * Two people share one thread, named with the smaller id first. Three people a < b < c give a:b,
 * a:c and b:c, and nobody gets a thread with themselves.
 */
export const threadsOf = ({ people, boats, posts, entries, flotillas }: Ids): readonly string[] => [
  ...boats.map((id) => `c:${id}`),
  ...people.flatMap((a) => people.flatMap((b) => (a < b ? [`d:${a}:${b}`] : []))),
  ...flotillas.map((id) => `f:${id}`),
  ...[...posts, ...entries].map((id) => `p:${id}`),
];

/** What each argument of a call may be. */
export function valuesOf(call: string, takes: readonly string[], ids: Ids): readonly (readonly unknown[])[] {
  // A call's special value goes before the named things, and those before the plain values. Asking
  // whether the name is there, not whether it has a value, lets a special null stand. A name found
  // nowhere gives undefined.
  const special = SPECIAL[call] ?? {};
  return takes.map((name) => {
    if (Object.hasOwn(special, name)) return [special[name]];
    return NAMED[name]?.(ids, call) ?? [PLAIN[name]];
  });
}

/** As often as it takes to name each thing once. */
function argumentsOf(call: string, takes: readonly string[], ids: Ids): readonly Readonly<Record<string, unknown>>[] {
  const values = valuesOf(call, takes, ids);
  // The longest list sets the number of rounds, and shorter ones start over. Three people and two
  // boats make three rounds, the third with the first boat again: each thing is named, but not
  // each combination. If one list is empty the call is not asked at all; a call without arguments
  // is asked once.
  const times = values.some((named) => named.length === 0) ? 0 : Math.max(1, ...values.map((named) => named.length));
  return Array.from({ length: times }, (_, i) =>
    Object.fromEntries(takes.map((name, at) => [name, values[at]?.[i % (values[at]?.length ?? 1)]])),
  );
}

/** `me`: null without an account. `hear` gets each answer. `isWorth`: whether to ask this. */
export function askEverything(
  asked: Asked<null>,
  me: string | null,
  ids: Ids,
  hear: (question: string, answer: unknown) => void,
  isWorth: (question: string) => boolean = () => true,
): void {
  // Messages that are sent cannot be rolled back, so telling and readmitting do nothing here.
  const quiet = { ...asked, me, tell: () => {}, readmit: () => {} };
  const ask = (question: string, answer: () => unknown) => {
    // The answer comes wrapped, so a call that answers null is still heard, while a refused or
    // skipped one is not.
    const heard = isWorth(question) ? answerTo(answer) : null;
    if (heard) hear(question, heard.answer);
  };
  for (const [name, call] of CALLS) {
    if (LEFT_OUT.test(name) || (me === null && !call.isOpen)) continue;
    // One rollback for all rounds of a call: later rounds see what earlier ones changed, but the
    // next call starts from the same data as this one.
    undone(asked.db, () => {
      for (const args of argumentsOf(name, call.takes, ids)) {
        ask(`${name} ${JSON.stringify(args)}`, () => call.answer(args, quiet));
      }
    });
  }
  if (me === null) return;
  for (const [name, table] of TABLES) {
    const query = JSON.stringify({ columns: Object.keys(table.columns) });
    ask(`table ${name}`, () => readRows(name, table, query, { ...quiet, me }));
  }
}

/** Does something, and takes back what that changed. */
export function undone<Answer>(db: Database, work: () => Answer): Answer {
  // The work must be synchronous: a promise would be returned at once, and its later changes would
  // escape the rollback.
  db.run("SAVEPOINT attempt");
  try {
    return work();
  } finally {
    db.run("ROLLBACK TO attempt");
    // Rolling back to a savepoint leaves it open, so it has to be released as well. Both also
    // happen when the work throws.
    db.run("RELEASE attempt");
  }
}

/** Nothing when it is refused. */
export function answerTo(ask: () => unknown): { readonly answer: unknown } | null {
  try {
    return { answer: ask() };
  } catch (error) {
    // A question that is wrong in itself finds nothing out. Whom there is no more is refused by the database.
    const isRefused = error instanceof Refusal ? error.code !== "22023" : /constraint failed/.test(String(error));
    // Other errors are thrown on, among them a refusal with code 22023. A made-up argument that no
    // longer suits its call therefore stops the run instead of passing for a refusal.
    if (!isRefused) throw error;
    return null;
  }
}
