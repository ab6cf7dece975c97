// The boats of an account: their settings, which all its devices and the crew see, and taking one off the account.
import { isRecord, type JsonRecord, listOf, parseJson } from "../../../../src/json.ts";
import { json, list, optional, text, time } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { tellDelta } from "../../deltas.ts";
import { badRequest } from "../../refusal.ts";
import { isAboard, isGone, mayEditBoat, signedIn, wasOfCrew } from "../../rights.ts";
import { syncedTable } from "../../store/syncedTables.ts";
import { call, type Subject } from "../../subject.ts";
import { records } from "../records.ts";
import { vessel } from "./seats.ts";

const BOATS_MAX = 500;
const SETTINGS_MAX = 100;
const VALUES_MAX = 20_000;
/** A watch that nobody has told of for longer is over. */
const WATCH_MS = 86_400_000;

interface Kept {
  readonly name: string;
  readonly settings: JsonRecord;
  readonly at: string | null;
}

function keptOf(id: string, { db }: Asked): Kept {
  const row = db.get<{ name: string; settings: string | null; at: string | null }>(
    `SELECT coalesce(boat_settings.name, boats.name, '') AS name, settings, settings_at AS at
    FROM (SELECT :id AS id) LEFT JOIN boats ON boats.vessel = id LEFT JOIN boat_settings ON boat_settings.vessel = id
      AND (boats.vessel IS NULL OR ${wasOfCrew("boats.vessel", "boat_settings.account")})`,
    { id },
  );
  const settings = parseJson(row?.settings);
  return { name: row?.name ?? "", at: row?.at ?? null, settings: isRecord(settings) ? settings : {} };
}

/** To whoever keeps the boat in a list. */
export function tellSettings(asked: Asked, id: string): void {
  const people = asked.db.all<{ account: string }>(
    `SELECT account FROM seats WHERE vessel = :id UNION SELECT owner FROM boats WHERE vessel = :id AND owner IS NOT NULL
    UNION SELECT :me`,
    { id, me: asked.me },
  );
  for (const { account } of people) tellDelta(asked, account, { family: "records", stream: "vessels", data: null });
}

/** Puts a vessel into an account's list, or takes her out of it. Answers when, in a time that all its devices follow. */
export function listVessel(
  asked: Asked,
  account: string,
  { id, removed, archived = false }: { readonly id: string; readonly removed: boolean; readonly archived?: boolean },
): string {
  const { db, nowMs } = asked;
  const held = db.get<{ updated_at: string }>("SELECT updated_at FROM vessels WHERE user_id = :account AND id = :id", {
    ...{ account, id },
  });
  const updatedMs = Math.max(nowMs, held ? Date.parse(held.updated_at) + 1 : 0);
  const updated_at = new Date(updatedMs).toISOString();
  const vessels = syncedTable("vessels", records.synced?.vessels ?? {});
  vessels.insert?.({ id, archived, removed, updated_at }, { ...asked, me: account });
  return updated_at;
}

export const boatSettings: Subject = {
  schema: [
    `CREATE TABLE boat_settings (vessel TEXT PRIMARY KEY, account TEXT REFERENCES accounts ON DELETE CASCADE,
      name TEXT NOT NULL, settings TEXT NOT NULL, settings_at TEXT NOT NULL) STRICT`,
  ],
  calls: {
    my_boat_settings: call({ p_vessels: list(vessel, BOATS_MAX) }, signedIn, ({ p_vessels }, asked) =>
      p_vessels.flatMap((id): object[] => {
        const { name, settings, at } = keptOf(id, asked);
        const editable = at !== null && mayEditBoat(id, asked);
        const isSeen = editable || isAboard(id, asked);
        // Another account's device may have left her to this one's, which has her under another id.
        if (!isSeen) return isGone(id, asked) ? [{ vessel_id: id, gone: true }] : [];
        return [{ vessel_id: id, name, settings, settings_at: at, editable: editable || mayEditBoat(id, asked) }];
      }),
    ),
    /** `p_base`: the time of the settings that the changes were made on. `moved`: there are newer ones. */
    set_boat_settings: call(
      { p_vessel: vessel, p_base: optional(time), p_values: json(VALUES_MAX) },
      signedIn,
      ({ p_vessel, p_base, p_values }, asked) => {
        if (!isRecord(p_values) || Object.keys(p_values).length > SETTINGS_MAX) throw badRequest("No settings");
        if (!mayEditBoat(p_vessel, asked)) return { status: "refused" };
        const before = keptOf(p_vessel, asked);
        const { name: nextName = before.name, ...changes } = p_values;
        const name = text(60, 0)(nextName, "name");
        const settings = Object.fromEntries(Object.entries({ ...before.settings, ...changes }));
        // Devices take settings by their time alone, so that it has to grow.
        const atMs = Math.max(asked.nowMs, before.at === null ? 0 : Date.parse(before.at) + 1);
        const at = new Date(atMs).toISOString();
        const row = { p_vessel, me: asked.me, name, settings: JSON.stringify(settings), at };
        asked.db.run(
          `INSERT INTO boat_settings
          SELECT :p_vessel, coalesce((SELECT owner FROM boats WHERE vessel = :p_vessel), :me), :name, :settings, :at WHERE TRUE
          ON CONFLICT DO UPDATE SET account = excluded.account, name = excluded.name, settings = excluded.settings, settings_at = excluded.settings_at`,
          row,
        );
        asked.db.run("UPDATE boats SET name = :name WHERE vessel = :p_vessel", row);
        tellSettings(asked, p_vessel);
        const held: JsonRecord = { ...before.settings, name: before.name };
        const was = Object.fromEntries(
          Object.keys(p_values).flatMap((key) => (Object.hasOwn(held, key) ? [[key, held[key]]] : [])),
        );
        return {
          status: "ok",
          name,
          settings,
          settings_at: at,
          was,
          moved: before.at !== null && before.at !== p_base,
        };
      },
    ),
    delete_account_vessel: call({ p_vessel: vessel }, signedIn, ({ p_vessel }, asked) => {
      const { db, me } = asked;
      if (db.get("SELECT 1 FROM seats WHERE vessel = :p_vessel AND account = :me", { p_vessel, me })) {
        return { reason: "in-use" };
      }
      // Of others' boats nobody learns whether somebody keeps watch.
      const spans = isAboard(p_vessel, asked)
        ? db.all<{ spans: string }>(
            `SELECT spans FROM watch_spans WHERE vessel = :p_vessel AND at > :clock - ${WATCH_MS}`,
            { p_vessel },
          )
        : [];
      // Without an end the watch is still on.
      if (spans.some((row) => listOf(parseJson(row.spans)).some((span) => listOf(span)[2] === null))) {
        return { reason: "watch" };
      }
      const updated_at = listVessel(asked, me, { id: p_vessel, removed: true });
      // Of a boat that went on without this account they are her crew's.
      if (mayEditBoat(p_vessel, asked)) {
        db.run("DELETE FROM boat_settings WHERE vessel = :p_vessel AND account = :me", { p_vessel, me });
      }
      return { updated_at };
    }),
  },
};
