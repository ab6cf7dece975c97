// Somebody who tries to change what others have: by every call that names a thing of theirs, and by rows of their own.
import { randomUUID } from "node:crypto";
import type { Asked } from "../../standin/backend/asked.ts";
import { changeRows } from "../../standin/backend/store/tables.ts";
import { CALLS, TABLES } from "../../standin/backend/subjects.ts";
import { answerTo, type Ids, valuesOf } from "./everyCall.ts";

/** What the intruder may not change. */
export interface Others extends Ids {
  /** Boats that only who looks after them shows, sells and describes. */
  readonly ledBoats: readonly string[];
  readonly threads: readonly string[];
  /** By which the intruder was once of a crew. */
  readonly proofs: readonly string[];
  readonly device: string;
}

/** Whoever sees a thing may say something to it, and who knows a flotilla's code joins it. */
const FOR_ALL = /^(?:like|report_content|flotilla_join|review_put|place_(?:suggest|flag|claim))$/;
const FOR_LEADERS = /^(?:set_boat|vessel_hand_over|live_share|place_boat)/;
/** A call that names none of them changes what is the caller's own. `p_id` is new where something is made. */
const THINGS = /^p_(?:vessel|boat|aboard|topic|list|place|link|trip|thread|msgs)$/;
const MAKES = /_(?:add|create|begin|send)$/;

export interface Attempt {
  readonly what: string;
  readonly change: () => unknown;
}

/** What is sent where the usual values would change nothing. */
function forged(
  { people, threads, proofs, device }: Others,
  nowMs: number,
): Readonly<Record<string, readonly unknown[]>> {
  const [at, lon, lat] = [new Date(nowMs).toISOString(), -27, 46.8];
  const lines = threads.flatMap((thread) =>
    people.map((sender) => [{ id: randomUUID(), thread, sender, body: "Forged", sent_at: at }]),
  );
  const fix = { tier: 2, lon, lat, fixed_at: at, track: [[lon, lat, nowMs]], takeover: true };
  return {
    ...{ p_msgs: lines, p_publish: [fix], p_samples: [[{ sample_at: at, lon, lat }]], p_device: [device] },
    ...{ p_proof: proofs, p_about: ["Forged"], p_values: [{ name: "Forged" }], p_fields: [{ name: "Forged" }] },
    ...{ p_role: ["edit"], p_people: [people.map((account) => ({ account, word: "off" }))] },
  };
}

const combined = (values: readonly (readonly unknown[])[]): readonly (readonly unknown[])[] =>
  values.reduce<readonly (readonly unknown[])[]>(
    (all, next) => all.flatMap((some) => next.map((value) => [...some, value])),
    [[]],
  );

function* attempts(asked: Asked, others: Others): Generator<Attempt> {
  const { nowMs } = asked;
  const instead = forged(others, nowMs);
  for (const [name, { takes, answer }] of CALLS) {
    if (FOR_ALL.test(name) || !takes.some((one) => THINGS.test(one) || (one === "p_id" && !MAKES.test(name)))) continue;
    const ids = FOR_LEADERS.test(name) ? { ...others, boats: others.ledBoats } : others;
    const usual = valuesOf(name, takes, ids);
    for (const values of combined(takes.map((one, i) => instead[one] ?? usual[i] ?? []))) {
      const args = Object.fromEntries(takes.map((one, i) => [one, values[i]]));
      yield { what: `${name} ${JSON.stringify(args)}`, change: () => answer(args, asked) };
    }
  }
  const insert = TABLES.get("trips")?.insert;
  const updated_at = new Date(nowMs).toISOString();
  for (const vessel_id of others.boats) {
    // Under way, and ended elsewhere; also one of theirs.
    for (const end_ms of [null, nowMs + 1]) {
      for (const id of [randomUUID(), ...others.trips.slice(-1)]) {
        const row = { id, vessel_id, start_ms: nowMs, end_ms, sketch: [[-27, 46.8]], updated_at };
        yield { what: `a voyage ${JSON.stringify(row)}`, change: () => insert?.(row, asked) };
      }
    }
  }
  const profiles = TABLES.get("profiles");
  const where = JSON.stringify({ where: [["id", "in", others.people.filter((id) => id !== asked.me)]] });
  if (profiles) {
    yield { what: "profiles", change: () => changeRows("profiles", profiles, where, { bio: "Forged" }, asked) };
  }
}

/** Leaves what succeeded. Answers the attempts that changed anything. */
export function intrude(asked: Asked, others: Others): readonly Attempt[] {
  const { db } = asked;
  const changes = () => db.get<{ n: number }>("SELECT total_changes() AS n")?.n ?? 0;
  return [...attempts({ ...asked, tell: () => {}, readmit: () => {} }, others)].filter(({ change }) => {
    const before = changes();
    db.run("SAVEPOINT intrusion");
    const isDone = answerTo(change) !== null;
    if (!isDone) db.run("ROLLBACK TO intrusion");
    db.run("RELEASE intrusion");
    return isDone && changes() > before;
  });
}
