// Devices that want to be notified, and about what. They are kept, and nothing is ever sent to them.
import { flag, json, optional, record, text, uuid } from "../../arguments.ts";
import type { Asked } from "../../asked.ts";
import { signedIn } from "../../rights.ts";
import { call, type Subject } from "../../subject.ts";

/**
 * Keeps which notifications an account wants and which devices it registered. The switches are
 * stored the other way round: push_off has a row only for what is off, so an account without rows
 * has everything on, and a name added here starts as on. Reading and setting both answer through
 * prefsOf, which turns those rows back into a full set.
 */
const SWITCHES = "messages crew comments flotillas requests places posts_nearby near_you".split(" ");
const DEVICES_MAX = 20;
const DEVICE = {
  p_device: uuid,
  p_platform: text(40),
  p_endpoint: text(2000),
  p_p256dh: optional(text(200)),
  p_auth: optional(text(200)),
  p_words: optional(json(20_000)),
};
const switches = record(Object.fromEntries(SWITCHES.map((name) => [name, optional(flag)])));

function prefsOf({ db, me }: Asked): object {
  const off = db.all<{ name: string }>("SELECT name FROM push_off WHERE account = :me", { me }).map(({ name }) => name);
  return Object.fromEntries(SWITCHES.map((name) => [name, !off.includes(name)]));
}

export const push: Subject = {
  schema: [
    `CREATE TABLE push_off (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, name TEXT NOT NULL,
      PRIMARY KEY (account, name)) STRICT;
    CREATE TABLE push_devices (account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device TEXT NOT NULL,
      platform TEXT NOT NULL, endpoint TEXT NOT NULL, p256dh TEXT, auth TEXT, words TEXT NOT NULL, at INTEGER NOT NULL,
      PRIMARY KEY (account, device)) STRICT`,
  ],
  calls: {
    push_prefs: call({}, signedIn, (_, asked) => prefsOf(asked)),
    push_prefs_set: call({ p_prefs: switches }, signedIn, ({ p_prefs }, asked) => {
      const { db, me } = asked;
      for (const [name, isOn] of Object.entries(p_prefs)) {
        // A switch that was not given is neither true nor false, and its row stays as it is. Given
        // only crew as false, this adds one row, and the others answer as before.
        if (isOn === true) db.run("DELETE FROM push_off WHERE account = :me AND name = :name", { me, name });
        if (isOn === false) db.run("INSERT OR IGNORE INTO push_off VALUES (:me, :name)", { me, name });
      }
      return prefsOf(asked);
    }),
    push_register: call(DEVICE, signedIn, ({ p_words, ...device }, { db, me, nowMs: at }) => {
      // A device that registers again replaces its whole row, and its new `at` makes it the
      // newest. Without words, JSON.stringify(null) gives the text "null", which the NOT NULL
      // column accepts.
      db.run(
        `INSERT OR REPLACE INTO push_devices
        VALUES (:me, :p_device, :p_platform, :p_endpoint, :p_p256dh, :p_auth, :words, :at)`,
        { me, ...device, words: JSON.stringify(p_words), at },
      );
      // Runs after the insert, so that the new device counts. SQLite takes OFFSET only together
      // with LIMIT, and -1 means no limit: with 21 devices the first 20 are skipped and the oldest
      // one is deleted.
      db.run(
        `DELETE FROM push_devices WHERE account = :me AND device IN (
          SELECT device FROM push_devices WHERE account = :me ORDER BY at DESC LIMIT -1 OFFSET ${DEVICES_MAX})`,
        { me },
      );
    }),
    push_unregister: call({ p_device: uuid }, signedIn, ({ p_device: device }, { db, me }) => {
      db.run("DELETE FROM push_devices WHERE account = :me AND device = :device", { me, device });
    }),
  },
};
