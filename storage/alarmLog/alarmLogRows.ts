// The page's own rows of the alarm and event log: in a database, or in memory where there is none.
import type { DBSchema } from "idb";
import { openVersionedDb } from "../database.ts";
import type { AlarmLogEvent, AlarmLogRows } from "./alarmLogPages.ts";
import { fullWindow, PageCollector } from "./alarmLogPages.ts";

const ALARM_LOG = "quillomarn-alarm-log";
/** Rows in memory are for a look back, not for keeps. */
const MAX_MEMORY_ROWS = 5000;
/** These stay whatever their age: a clock that ran ahead once makes every row look old. */
const NEWEST_KEPT = 1000;

interface AlarmLogSchema extends DBSchema {
  events: { key: number; value: AlarmLogEvent; indexes: { "by-time": number } };
}

export function databaseRows(name = ALARM_LOG): AlarmLogRows {
  const open = openVersionedDb<AlarmLogSchema>(
    name,
    1,
    (database) => {
      // Times may repeat, so an automatic id is the key. The index orders rows by time and equal
      // times by id, the order that memoryRows sorts by.
      database.createObjectStore("events", { keyPath: "id", autoIncrement: true }).createIndex("by-time", "t");
    },
    { failed: "Alarm log database could not open" },
  );
  return {
    add: async (event) => {
      await (await open()).add("events", event);
    },
    page: async (window) => {
      const full = fullWindow(window);
      const page = new PageCollector(full);
      const index = (await open()).transaction("events").store.index("by-time");
      try {
        // Both ends are included. A lower bound above the upper one makes IndexedDB throw, so
        // since 500 with before 300 becomes the range 500 to 500.
        const range = IDBKeyRange.bound(full.since, Math.max(full.since, full.before));
        let cursor = await index.openCursor(range, "prev");
        while (cursor) {
          // The stored value also carries its id, which is left out of the page.
          const { t, kind, source, data } = cursor.value;
          if (!page.take({ t, kind, source, data })) break;
          cursor = await cursor.continue();
        }
      } catch (error) {
        throw new Error("Alarm log cursor failed", { cause: error });
      }
      return page.page();
    },
    prune: async (before) => {
      const transaction = (await open()).transaction("events", "readwrite");
      try {
        const old = await transaction.store.index("by-time").getAllKeys(IDBKeyRange.upperBound(before, true));
        // The index gives keys oldest first, so the cut spares the newest. Of 1200 rows with 500
        // old ones, the oldest 200 go. With 900 rows the difference is -100, and without the floor
        // of 0 slice would still drop old rows.
        const going = old.slice(0, Math.max(0, (await transaction.store.count()) - NEWEST_KEPT));
        await Promise.all([...going.map((key) => transaction.store.delete(key)), transaction.done]);
      } catch (error) {
        throw new Error("Alarm log prune failed", { cause: error });
      }
    },
  };
}

export function memoryRows(): AlarmLogRows {
  let rows: { readonly id: number; readonly event: AlarmLogEvent }[] = [];
  let lastId = 0;
  return {
    add: async (event) => {
      lastId += 1;
      rows.push({ id: lastId, event });
      rows.sort((a, b) => a.event.t - b.event.t || a.id - b.id);
      // Cuts the oldest by time, not by arrival: in a full log, an event older than all others is
      // dropped as soon as it is added.
      rows = rows.slice(-MAX_MEMORY_ROWS);
    },
    page: async (window) => {
      const page = new PageCollector(fullWindow(window));
      for (const { event } of rows.toReversed()) if (!page.take(event)) break;
      return page.page();
    },
    prune: async (before) => {
      const firstKept = rows.length - NEWEST_KEPT;
      // With 1200 rows firstKept is 200, so only indexes 0 to 199 can go, and only if older than
      // `before`. Below 1000 rows it is negative and all stay.
      rows = rows.filter(({ event }, i) => event.t >= before || i >= firstKept);
    },
  };
}

/** For rows that take no more, as when the disk is full: what follows is kept in memory, and both are read as one. */
export function continuedInMemory(kept: AlarmLogRows): AlarmLogRows {
  const later = memoryRows();
  return {
    add: later.add,
    page: async (window) => {
      const full = fullWindow(window);
      // How the skipped rows divide between the two sources shows only after merging. Each is
      // therefore read without a skip and for limit plus skip rows, 70 for a limit of 50 and a
      // skip of 20, and the collector below applies the real window.
      const whole = { ...window, beforeTimeSkip: 0, limit: full.limit + full.skip, maxBytes: Number.POSITIVE_INFINITY };
      const pages = [
        await later.page(whole),
        ...(await kept.page(whole).then(
          (page) => [page],
          () => [],
        )),
      ];
      const page = new PageCollector(full);
      // The sort is stable: at equal times memory rows stay ahead of kept ones, so a skip counts
      // through the same order on the next page.
      const entries = pages.flatMap(({ entries }) => entries).sort((a, b) => b.t - a.t);
      for (const entry of entries) if (!page.take(entry)) break;
      const joined = page.page();
      return { ...joined, hasMore: joined.hasMore || pages.some(({ hasMore }) => hasMore) };
    },
    prune: async (before) => {
      await later.prune(before);
      await kept.prune(before);
    },
  };
}
