// The desk: the terminal's words by which a person decides about new places, changes and claims.
import type { Asked } from "../../asked.ts";
import { notThere } from "../../refusal.ts";
import type { Command, Subject } from "../../subject.ts";
import { addNotice } from "../people/notices.ts";
import { DESK_SCHEMA, type DeskMatter } from "./deskMatters.ts";
import { applyFields, type PlaceRow, placeNamed, placeRow, storedFields } from "./placeFields.ts";
import { placeChanged } from "./publishedPlaces.ts";
import { settleSuggestion } from "./suggestions.ts";

/**
 * Lists what waits at the desk and settles it from the terminal. The command `places` prints the
 * rows with their numbers; approve, grant and decline hand such a number to settle. That loads the
 * row and its place, runs the function that SETTLE has for the matter, and deletes the row, so a
 * number is decided once. Granting and refusing take the same path and differ only in `why`.
 */
interface Waiting {
  readonly number: number;
  readonly matter: DeskMatter;
  readonly place: string;
  readonly ref: string;
  readonly account: string | null;
  readonly words: string;
}

/** `why`: the reason of a refusal; null when it is granted. */
type Settle = (asked: Asked<null>, place: PlaceRow, waiting: Waiting, why: string | null) => void;

const SETTLE: Readonly<Record<DeskMatter, Settle>> = {
  place(asked, place, _, why) {
    const { db, nowMs } = asked;
    const status = why === null ? "live" : "removed";
    // A refused place keeps its row and its reason, which its author reads among the own
    // contributions. Granting writes null and so clears an earlier reason.
    db.run("UPDATE places SET status = :status, why = :why WHERE id = :id", { id: place.id, status, why });
    settleVersion(asked, place, why === null, nowMs);
    placeChanged(asked, place.id);
    tell(asked, place, why === null ? "place_approved" : "place_declined", why);
  },
  change(asked, place, _, why) {
    const { db, nowMs } = asked;
    const version = db.get<{ fields: string }>(
      "SELECT fields FROM place_versions WHERE place = :id AND status = 'pending'",
      { id: place.id },
    );
    // The waiting version may hold only some fields. They are laid over the place as it is now,
    // and the full set is written back: a version with just a name ends with kind, name, lon, lat
    // and description. This must happen before settleVersion, since the UPDATE looks for the
    // status 'pending'.
    if (version && why === null) {
      const fields = applyFields(asked, place, storedFields(version.fields));
      db.run("UPDATE place_versions SET fields = :fields WHERE place = :id AND status = 'pending'", {
        ...{ id: place.id, fields: JSON.stringify(fields) },
      });
    }
    // A refused change leaves the place as it is on the chart, yet its reason is kept on the
    // place. The next approved change clears it.
    db.run("UPDATE places SET why = :why WHERE id = :id", { id: place.id, why });
    settleVersion(asked, place, why === null, nowMs);
    // Read again because applyFields may have changed the name or the position, and `place` still
    // holds the old ones.
    tell(asked, placeRow(asked, place.id), why === null ? "change_approved" : "change_declined", why);
  },
  suggestion(asked, _, { ref }, why) {
    settleSuggestion(asked, ref, why === null, why ?? "");
  },
  claim(asked, place, { account }, why) {
    const status = why === null ? "accepted" : "declined";
    asked.db.run("UPDATE place_claims SET status = :status, why = :why WHERE place = :id AND account = :account", {
      ...{ id: place.id, account, status, why },
    });
    // Only here does the claimant become keeper, in place of any earlier one.
    if (why === null) asked.db.run("UPDATE places SET keeper = :account WHERE id = :id", { account, id: place.id });
    const kind = why === null ? "claim_granted" : "claim_declined";
    if (account !== null)
      addNotice(asked, account, { kind, subject: { place: placeNamed(place) }, ...(why && { why }) });
  },
  /** The copy goes; what sailors said there stays with the other one. */
  duplicate(asked, place, { ref: other }, why) {
    // Refused, both places stay as they are, and nobody is told.
    if (why !== null) return;
    const { db } = asked;
    const ids = { id: place.id, other };
    // OR IGNORE skips a row that would collide at the other place. A list that holds both places
    // already has its row for the other one, so the copy's row stays behind.
    for (const table of ["place_reviews", "list_items", "photos"]) {
      db.run(`UPDATE OR IGNORE ${table} SET place = :other WHERE place = :id`, ids);
    }
    placeChanged(asked, place.id);
    placeChanged(asked, other);
    // Marked, not deleted: a DELETE would cascade to the list rows that were left behind above.
    db.run("UPDATE places SET status = 'removed' WHERE id = :id", { id: place.id });
    const subject = { place: placeNamed(place), other: placeNamed(placeRow(asked, other)) };
    if (place.author !== null) addNotice(asked, place.author, { kind: "place_merged", subject });
  },
};

function settleVersion({ db }: Asked<null>, { id }: PlaceRow, isGranted: boolean, nowMs: number): void {
  // Replaces the time set when the version was written by the time of the decision, by which the
  // history is ordered. Without a waiting version it changes nothing.
  db.run(`UPDATE place_versions SET status = :status, settled_at = :nowMs WHERE place = :id AND status = 'pending'`, {
    id,
    nowMs,
    status: isGranted ? "live" : "declined",
  });
}

function tell(asked: Asked<null>, place: PlaceRow, kind: string, why: string | null): void {
  const subject = { place: placeNamed(place) };
  if (place.author !== null) addNotice(asked, place.author, { kind, subject, ...(why && { why }) });
}

function settle(number: string | undefined, why: string | null, asked: Asked<null>): string {
  const { db } = asked;
  const waiting = db.get<Waiting>("SELECT * FROM desk WHERE number = :number", { number: Number(number) });
  if (!waiting) throw notThere(`Number ${number}`);
  const place = placeRow(asked, waiting.place);
  SETTLE[waiting.matter](asked, place, waiting, why);
  // Comes last, so that a matter whose function throws is still waiting under its number.
  db.run("DELETE FROM desk WHERE number = :number", { number: waiting.number });
  return `${why === null ? "Approved" : "Declined"}: ${place.name}.`;
}

const TOLD: Readonly<Record<DeskMatter, string>> = {
  place: "new place",
  change: "change of",
  suggestion: "suggested change of",
  claim: "claim to own",
  duplicate: "said to be a copy:",
};

/**
 * Approve and grant are the same act under two words. What happens depends on the matter in the
 * row, so either word settles a claim.
 */
const approve: Omit<Command, "usage" | "does"> = { run: ([number], asked) => settle(number, null, asked) };

export const desk: Subject = {
  schema: [DESK_SCHEMA],
  commands: {
    places: {
      usage: "places",
      does: "list the places, changes and claims that wait for a decision",
      // A row reads like "4  new place North Quay, from nobody", followed by a colon and the
      // sender's words if there are any. With no rows the joined text is empty, and the fallback
      // is printed.
      run: (_, { db }) =>
        db
          .all<Waiting & { name: string; who: string | null }>(
            `SELECT desk.*, places.name, display_name AS who FROM desk JOIN places ON places.id = place
            LEFT JOIN profiles ON profiles.id = account ORDER BY number`,
          )
          .map(({ number, matter, name, who, words }) =>
            [`${number}  ${TOLD[matter]} ${name}, from ${who ?? "nobody"}`, words].filter(Boolean).join(": "),
          )
          .join("\n") || "Nothing waits.",
    },
    approve: { ...approve, usage: "approve NUMBER", does: "put the place or the change on the chart" },
    grant: { ...approve, usage: "grant NUMBER", does: "give a place to the business that claims it" },
    decline: {
      usage: "decline NUMBER WHY",
      does: "refuse what waits; its sailor reads why",
      // The words after the number are joined again with spaces. Without any, `why` is an empty
      // string, not null: it is still a refusal, and the notice then carries no reason.
      run: ([number, ...why], asked) => settle(number, why.join(" "), asked),
    },
  },
};
