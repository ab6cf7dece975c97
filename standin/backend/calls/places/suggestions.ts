// What sailors say about places of others: changes that they suggest, what is wrong, and whose business it is.
import { randomUUID } from "node:crypto";
import { FLAG_REASONS, PLACE_LIMITS } from "../../../../src/places/placeLimits.ts";
import { flag, oneOf, optional, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { refused } from "../../refusal.ts";
import { isOthersPlace, mayAnswerSuggestion, standingTo } from "../../rights.ts";
import { call, once, type Subject } from "../../subject.ts";
import { addNotice, settleNotices } from "../people/notices.ts";
import { toDesk } from "./deskMatters.ts";
import {
  addVersion,
  applyFields,
  changesOf,
  countWrite,
  type PlaceRow,
  placeFields,
  placeNamed,
  placeRow,
  placeWords,
  storedFields,
} from "./placeFields.ts";
import { placeChanged } from "./publishedPlaces.ts";

const SUGGESTIONS_PER_DAY = 20;
const REPORTS_PER_DAY = 20;
const CLAIMS_PER_DAY = 10;
/** So many sailors have to say so before the card does. */
const FLAGS_SHOWN_FROM = 2;
/**
 * Takes just the reasons on the shared list, so a call with another word is refused before it
 * reaches the table.
 */
const reason = oneOf(...FLAG_REASONS);
/**
 * The second text goes between the quotes of an SQL list: "closed', 'gone" becomes IN ('closed',
 * 'gone'). The order matters too, as the first state with enough reports wins: a place with two
 * reports of each kind shows "maybe_closed".
 */
const FLAG_STATES = [
  ["maybe_closed", "closed', 'gone"],
  ["maybe_moved", "not_here"],
] as const;

/** By whoever may answer it. */
export function settleSuggestion(asked: Asked<string | null>, id: string, isAccepted: boolean, why: string): void {
  const { db } = asked;
  const suggestion = db.get<{ place: string; author: string; fields: string; status: string }>(
    "SELECT place, author, fields, status FROM place_suggestions WHERE id = :id",
    { id },
  );
  // Covers an unknown id as well as a suggestion that was answered before, so a suggestion is
  // settled at most once and its changes are not applied twice.
  if (suggestion?.status !== "open") throw refused("gone");
  const place = placeRow(asked, suggestion.place);
  // Compares with the place as it is now, not as it was when the suggestion was sent. What the
  // place has taken on since then drops out.
  const changes = changesOf(place, storedFields(suggestion.fields));
  // If a suggestion asks for the name "North Bay" and the place got that name in the meantime,
  // accepting it finds no changes: it ends as "stale" and no version is added. Declining gives
  // "declined" whether or not anything is left to change.
  const isStale = isAccepted && Object.keys(changes).length === 0;
  const status = isStale ? "stale" : isAccepted ? "accepted" : "declined";
  if (status === "accepted") {
    const version = { status: "live", suggestionBy: suggestion.author } as const;
    addVersion(asked, place, applyFields(asked, place, changes), version);
  }
  // An empty reason is stored as NULL, and the notice below leaves it out.
  db.run("UPDATE place_suggestions SET status = :status, why = :why WHERE id = :id", { id, status, why: why || null });
  settleNotices(asked, id, status);
  // A stale suggestion is told as accepted, since its author got what they asked for; `status` in
  // the subject still says "stale". The place is read again because applying the changes may have
  // given it another name.
  addNotice(asked, suggestion.author, {
    kind: isAccepted ? "suggestion_accepted" : "suggestion_declined",
    ...(why && { why }),
    subject: { place: placeNamed(placeRow(asked, place.id)), suggestion: { fields: changes, status } },
  });
}

/** Who looks after the place; null: the desk. */
const sailorOf = ({ author, keeper }: PlaceRow): string | null => keeper ?? author;

/**
 * Works the state out afresh from all reports of the place, so it can also go back. If one of two
 * sailors changes "closed" to "not_here", each state has one report left, and `flag_state` becomes
 * NULL.
 */
function markWrong(asked: Asked, id: string): void {
  // The table holds one report for each sailor and place, so the count of rows is a count of
  // sailors. Reasons of one state add up: one "closed" and one "gone" make 2, which is enough for
  // "maybe_closed".
  const state = FLAG_STATES.find(([, reasons]) => {
    const said = asked.db.get<{ n: number }>(
      `SELECT count(*) AS n FROM place_flags WHERE place = :id AND reason IN ('${reasons}')`,
      { id },
    );
    return (said?.n ?? 0) >= FLAGS_SHOWN_FROM;
  });
  asked.db.run("UPDATE places SET flag_state = :state WHERE id = :id", { id, state: state?.[0] ?? null });
  // `flag_state` is part of the published files, so the cell has to be written again.
  placeChanged(asked, id);
}

/**
 * The primary keys on place and account carry the rule of one report and one claim for each sailor
 * and place; the INSERT OR REPLACE statements below rely on them. Suggestions have an id of their
 * own, so a sailor may have several open for one place.
 */
export const suggestions: Subject = {
  schema: [
    `CREATE TABLE place_suggestions (id TEXT PRIMARY KEY, place TEXT NOT NULL REFERENCES places ON DELETE CASCADE,
      author TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, fields TEXT NOT NULL, note TEXT,
      status TEXT NOT NULL DEFAULT 'open', why TEXT, at INTEGER NOT NULL) STRICT;
    CREATE INDEX place_suggestions_by_place ON place_suggestions (place);
    CREATE INDEX place_suggestions_by_author ON place_suggestions (author);
    CREATE TABLE place_flags (place TEXT NOT NULL REFERENCES places ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, reason TEXT NOT NULL, note TEXT,
      at INTEGER NOT NULL, PRIMARY KEY (place, account)) STRICT`,
    `CREATE TABLE place_claims (place TEXT NOT NULL REFERENCES places ON DELETE CASCADE,
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, status TEXT NOT NULL, why TEXT,
      at INTEGER NOT NULL, PRIMARY KEY (place, account)) STRICT`,
  ],
  calls: {
    place_suggest: call(
      {
        p_place: optional(uuid),
        p_id: optional(uuid),
        p_fields: placeFields,
        p_note: optional(placeWords(PLACE_LIMITS.whyLength)),
      },
      ({ p_place, p_id }, asked) => isOthersPlace({ p_place: p_place ?? p_id ?? "" }, asked),
      ({ p_place, p_id, p_fields, p_note }, asked) => {
        const { db, me, nowMs } = asked;
        const place = placeRow(asked, p_place ?? p_id ?? "");
        // Just the fields that differ from the place are kept, so a form sent back whole becomes a
        // small suggestion, and one without a difference is refused.
        const changes = changesOf(place, p_fields);
        if (Object.keys(changes).length === 0) throw refused("unchanged");
        const fields = JSON.stringify(changes);
        // `fields` is compared as JSON text, so a repetition is recognised when it has the same
        // changes in the same order. The note plays no part in it.
        const sent = { place: place.id, me, fields };
        // Sent again because the answer was lost.
        const same = "place = :place AND author = :me AND fields = :fields AND status = 'open'";
        // Stands before the counting and the notice: a repetition neither uses up the day's number
        // nor tells anybody twice. Once the first is settled, the same changes may be suggested
        // again.
        if (db.get(`SELECT 1 FROM place_suggestions WHERE ${same}`, sent)) return;
        countWrite(asked, "place suggestion", SUGGESTIONS_PER_DAY);
        const id = randomUUID();
        db.run(
          `INSERT INTO place_suggestions (id, place, author, fields, note, at)
          VALUES (:id, :place, :me, :fields, :p_note, :nowMs)`,
          { ...sent, id, p_note, nowMs },
        );
        const sailor = sailorOf(place);
        const subject = { place: placeNamed(place), suggestion: { fields: changes, note: p_note, status: "open" } };
        // The desk gets the suggestion when nobody looks after the place, and also when the
        // standing to that sailor is "blocked". Otherwise it would wait for an answer from someone
        // it does not reach.
        const isHeard = sailor !== null && standingTo(asked, sailor) !== "blocked";
        if (!isHeard) toDesk(asked, "suggestion", place.id, id, `${fields} ${p_note ?? ""}`);
        else addNotice(asked, sailor, { kind: "place_suggestion", ref: id, state: "waiting", subject });
      },
    ),
    suggestion_answer: once(
      call(
        { p_id: uuid, p_accept: flag, p_reason: optional(text(PLACE_LIMITS.noteLength, 0)) },
        mayAnswerSuggestion,
        ({ p_id, p_accept, p_reason }, asked) => settleSuggestion(asked, p_id, p_accept, p_reason ?? ""),
      ),
    ),
    /** A second report of the same sailor takes the place of the first. */
    place_flag: call(
      {
        p_place: uuid,
        p_reason: reason,
        p_note: optional(placeWords(PLACE_LIMITS.noteLength)),
        p_duplicate: optional(uuid),
      },
      isOthersPlace,
      ({ p_place, p_reason, p_note, p_duplicate }, asked) => {
        const { db, me, nowMs } = asked;
        // Read before the report is stored; the notice further down uses this row for the name and
        // for who looks after the place.
        const place = placeRow(asked, p_place);
        countWrite(asked, "place report", REPORTS_PER_DAY);
        // No columns are named, so the values have to follow the order of the table: place,
        // account, reason, note, at. The same goes for `place_claims` below.
        db.run("INSERT OR REPLACE INTO place_flags VALUES (:p_place, :me, :p_reason, :p_note, :nowMs)", {
          ...{ p_place, me, p_reason, p_note, nowMs },
        });
        // Has to follow the insert, so that the count includes this report and no longer the one
        // it replaced.
        markWrong(asked, p_place);
        // Goes to the desk when another place is named. A "duplicate" without one, or one that
        // names the place itself, is still stored as a report and told to the sailor who looks
        // after the place.
        if (p_reason === "duplicate" && p_duplicate !== null && p_duplicate !== p_place) {
          const { name } = placeRow(asked, p_duplicate);
          toDesk(asked, "duplicate", p_place, p_duplicate, `of ${name}`);
        }
        const sailor = sailorOf(place);
        const subject = { place: placeNamed(place), reason: p_reason };
        if (sailor !== null)
          addNotice(asked, sailor, { kind: "place_flagged", subject, ...(p_note && { why: p_note }) });
      },
    ),
    /** For the places that Quillomarn itself put on the chart. */
    place_claim: call(
      { p_place: uuid, p_how: text(PLACE_LIMITS.claimLength), p_note: optional(placeWords(PLACE_LIMITS.whyLength)) },
      isOthersPlace,
      ({ p_place, p_how, p_note }, asked) => {
        // A place with a keeper or an author cannot be claimed.
        if (sailorOf(placeRow(asked, p_place)) !== null) throw refused("not_available");
        countWrite(asked, "place claim", CLAIMS_PER_DAY);
        // Claiming again puts the row back to "open" and clears `why`, so an earlier answer is
        // lost.
        asked.db.run("INSERT OR REPLACE INTO place_claims VALUES (:p_place, :me, 'open', NULL, :nowMs)", {
          ...{ p_place, me: asked.me, nowMs: asked.nowMs },
        });
        toDesk(asked, "claim", p_place, asked.me, [p_how, p_note].filter(Boolean).join(". "));
      },
    ),
  },
};
