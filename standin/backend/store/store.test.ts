/*
 * Tries the store through a running backend and, for locks and schema steps, through `Database`
 * itself. The tests cover synced rows, files and their signed addresses, the undoing of refused
 * requests, old locks, and a file that an earlier schema wrote. Each test makes a backend or
 * folder of its own, but `BUCKETS` and `seats` are shared by the whole process. Whatever a test
 * changes in those two has to be put back.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { madeFolder } from "../../../test/made/madeFolder.ts";
import { seats } from "../calls/boats/seats.ts";
import { refused } from "../refusal.ts";
import { BackendServer } from "../server.ts";
import { BUCKETS, CALLS } from "../subjects.ts";
import { Database } from "./database.ts";
import { jpegType } from "./files.ts";

const at = (second: number): string => new Date(1_700_000_000_000 + second * 1000).toISOString();
/**
 * Only `updated_at` differs between versions of a plan, and it decides which one stands.
 */
const plan = (id: string, name: string, second: number) => ({ id, name, created_at: at(0), updated_at: at(second) });
const ALL = { columns: ["id", "name", "deleted", "server_updated_at"], order: [["server_updated_at", "asc"]] };

test("of a synced row the newer version stands, for its account alone, and each write gets a later stamp", async () => {
  // The clock stands still, so the rising stamps below cannot come from time passing.
  const { backend, ann, ben } = await madeBackend({ now: () => 1_800_000_000_000 });
  const told: unknown[] = [];
  backend.realtime.tell = (...news) => told.push(news);
  const first = await ann.insert("plans", [plan("1", "west", 5), plan("2", "east", 5)]);
  expect(first.body).toMatchObject([{ name: "west", user_id: ann.id, deleted: false, graph: null }, { name: "east" }]);
  // Second 4 is older than the stored second 5, so the row stays and the answer shows the one that
  // stands.
  expect((await ann.insert("plans", [plan("1", "late", 4)])).body).toMatchObject([{ name: "west" }]);
  await ann.insert("plans", [plan("1", "north", 6)]);
  const { body } = await ann.select("plans", ALL);
  expect(body.map(({ name }: { name: string }) => name)).toEqual(["east", "north"]);
  // The stamp of "east" serves as a cursor. "north" was written after it, so asking for later rows
  // gives that one alone.
  const since = body[0].server_updated_at;
  const later = {
    ...ALL,
    where: [
      ["user_id", "eq", ann.id],
      ["server_updated_at", "gt", since],
    ],
  };
  expect((await ann.select("plans", later)).body).toHaveLength(1);
  expect((await ben.select("plans", ALL)).body).toEqual([]);
  // Being newer does not help: a row that names another account is refused.
  expect((await ben.insert("plans", { ...plan("1", "mine", 9), user_id: ann.id })).status).toBe(403);
  expect((await ann.insert("plans", { id: "3", name: "no time" })).body.code).toBe("23502");
  const delta = { v: 1, epoch: "1", cursor: expect.any(Number), family: "records", stream: "plans", data: null };
  // Of five writes only two are told: the first, with both its rows in one message, and the one
  // that made "north". The outdated one and the two refused ones are not news.
  expect(told).toEqual([
    [`inbox-${ann.id}`, "delta", delta],
    [`inbox-${ann.id}`, "delta", delta],
  ]);
});

test("rows of the same millisecond come in the order that was asked for: the newest first, or the oldest", async () => {
  const { ann } = await madeBackend();
  for (const note of ["first", "second", "third"]) {
    // The same `sent_at` for all three leaves their order to the order of writing, which has to
    // turn round with the direction. The ids are random and so give no order to rely on.
    await ann.insert("problem_reports", { id: randomUUID(), note, context: "", sent_at: at(0) });
  }
  const notes = async (direction: string) => {
    const { body } = await ann.select("problem_reports", { columns: ["note"], order: [["sent_at", direction]] });
    return body.map(({ note }: { note: string }) => note);
  };
  expect(await notes("desc")).toEqual(["third", "second", "first"]);
  expect(await notes("asc")).toEqual(["first", "second", "third"]);
});

const JPEG = Uint8Array.of(0xff, 0xd8, 0xff, 1, 2, 3);

test("a file is taken once and opened by an address, for who may see it and as long as it says", async () => {
  let now = Date.now();
  const { backend, ann, ben } = await madeBackend({ now: () => now });
  // `takeFile` asks for the right, then the size, then the kind, and the refusals below come in
  // that order. The limit of 10 bytes leaves room for the six of `JPEG`.
  BUCKETS.set("made", {
    ...{ maxBytes: 10, typeOf: jpegType },
    mayPut: (path, { me }) => path.startsWith(me),
    maySee: (path, { me }) => path.startsWith(me),
  });
  const path = `${ann.id}/f.jpg`;
  const send = (who: typeof ann, bytes: Uint8Array, to = path) =>
    who.send("POST", `storage/v1/object/made/${to}`, bytes);
  expect((await send(ben, JPEG)).status).toBe(403);
  // Eleven bytes are one too many. They are no JPEG either, but the size is looked at first.
  expect((await send(ann, new Uint8Array(11).fill(0xff))).status).toBe(413);
  expect((await send(ann, Uint8Array.of(60, 104))).body.hint).toBe("file_type");
  // Left open which refusal it is, since the dots may be resolved on the way, before `Files` sees
  // the path.
  expect((await send(ann, JPEG, `${ann.id}/../../x`)).status).not.toBe(200);
  expect((await send(ann, JPEG)).status).toBe(200);
  expect((await send(ann, JPEG)).body.code).toBe("23505");

  const sign = (who: typeof ann) => who.send("POST", "storage/v1/sign/made", { paths: [path, "none"], seconds: 60 });
  // Ben cannot tell a file that he may not see from one that does not exist.
  expect((await sign(ben)).body).toEqual([
    { path, signedUrl: null },
    { path: "none", signedUrl: null },
  ]);
  const { signedUrl } = (await sign(ann)).body[0];
  const opened = await fetch(signedUrl);
  expect([opened.headers.get("content-type"), new Uint8Array(await opened.arrayBuffer())]).toEqual([
    "image/jpeg",
    JPEG,
  ]);
  // The seal covers bucket and path, so a token for one file does not open its neighbour, whether
  // or not that exists.
  expect((await fetch(signedUrl.replace("f.jpg", "t.jpg"))).status).toBe(403);
  // One second beyond the 60 that were asked for.
  now += 61_000;
  expect((await fetch(signedUrl)).status).toBe(403);
  backend.perform(({ files }) => files.remove("made", path));
  expect((await sign(ann)).body[0].signedUrl).toBeNull();
});

// The map outlives a test. For the tests that add no bucket this does nothing.
afterEach(() => void BUCKETS.delete("made"));

test("a request that is refused leaves nothing behind", async () => {
  const { backend } = await madeBackend();
  const work = () =>
    backend.perform(({ db }) => {
      // The deletion goes through before the refusal is thrown, so the two accounts are there
      // afterwards only because it was rolled back.
      db.run("DELETE FROM accounts");
      throw refused("no");
    });
  expect(work).toThrow("Refused: no");
  expect(backend.accounts.all).toHaveLength(2);
});

// The old lock is removed at once. The fresh one is first watched for what is left of two seconds:
// at an age of 300 ms, for 1700 ms more. Its time is taken when the tests are collected, not when
// this one runs.
test.each([
  ["long ago", 1],
  ["just now", Date.now() / 1000],
])("the lock of a program that was killed %s keeps nobody out", (_, atS) => {
  const path = join(madeFolder(), "a.sqlite");
  new Database(path).close();
  mkdirSync(`${path}.lock`);
  utimesSync(`${path}.lock`, atS, atS);
  const again = new Database(path);
  again.migrate("made", ["CREATE TABLE made (id TEXT)"]);
  // One step is recorded as done, so only the second runs. Running the first again would fail,
  // because the table exists.
  again.migrate("made", ["CREATE TABLE made (id TEXT)", "INSERT INTO made VALUES ('second step')"]);
  expect([again.all("SELECT * FROM made"), existsSync(`${path}.lock`)]).toEqual([[{ id: "second step" }], false]);
  again.close();
});

test("a file of an earlier build keeps who is aboard, and who was taken off or sold the boat", async () => {
  const folder = madeFolder();
  const { schema = [] } = seats;
  const STEPS_THEN = 18;
  Object.assign(seats, { schema: schema.slice(0, STEPS_THEN) });
  // Cuts the schema to its first 18 steps while the backend starts, which leaves a file as it was
  // then. `finally` puts the full list back even if the start fails, and the second start needs it
  // to run the remaining steps.
  const earlier = await BackendServer.start({ folder }).finally(() => Object.assign(seats, { schema }));
  const idOf = (name: string) => earlier.accounts.ensure(`${name}@boats.example`, "correct horse", name);
  const [ann, ben, cara, dan] = [await idOf("ann"), await idOf("ben"), await idOf("cara"), await idOf("dan")];
  const [slept, present, next] = ["1".repeat(64), "2".repeat(64), "3".repeat(64)];
  const [annsPhone, bensPhone, another] = ["0a0a0a0a0a0a", "0b0b0b0b0b0b", "0c0c0c0c0c0c"];
  for (const [table, row] of [
    ["boats (vessel, name, owner)", ["duck", "Duck", ann]],
    ["crew_proofs", ["duck", slept, 1, 0, slept]],
    ["crew_proofs", ["duck", present, 0, 0, slept]],
    ["seats", ["duck", annsPhone, ann, 1, 0, present]],
    ["seats", ["duck", bensPhone, ben, 0, 0, slept]],
    ["told_people", ["duck", ben, "crew", annsPhone, ann, 0, "4", 4]],
    ["told_people", ["duck", cara, "crew", annsPhone, ann, 1, "5", 5]],
    ["crew_stays", ["duck", dan, 0, 1, 1, null, 0]],
    ["sold_proofs", ["duck", present]],
  ] as const) {
    // Turns a row into numbered parameters: three values become `:v0, :v1, :v2`. Tables named
    // without columns take them in the order of the earlier schema, so these rows fit only that
    // one.
    const values = Object.fromEntries(row.map((value, i) => [`v${i}`, value]));
    earlier.db.run(`INSERT INTO ${table} VALUES (${row.map((_, i) => `:v${i}`)})`, values);
  }
  await earlier.close();

  const backend = await BackendServer.start({ folder });
  const ask = (me: string, name: string, p_device: string, args: object) =>
    backend.perform((asked) => CALLS.get(name)?.answer({ p_vessel: "duck", p_device, ...args }, { ...asked, me }));
  const claim = (me: string, p_proof: string) =>
    ask(me, "claim_boat", another, { p_name: "Duck", p_proof, p_captain: false });
  // `present` is listed in `sold_proofs`, and neither of the two gets aboard with it.
  expect([claim(cara, present), claim(dan, present)]).toEqual([false, false]);
  const tell = (p_proof: string, aboard: readonly string[]) => {
    const p_people = aboard.map((account) => ({ account, word: "aboard" }));
    ask(ann, "crew_people", annsPhone, { p_crew: "crew", p_proof, p_people });
  };
  tell(present, [ann]);
  tell(next, [ann, ben, cara, dan]);
  // Ann's seat moves on to the new proof, while ben's keeps the one it had. Cara and dan have no
  // seat yet, since their claims failed.
  expect(backend.db.all("SELECT account, proof FROM seats ORDER BY proof DESC")).toEqual([
    { account: ann, proof: next },
    { account: ben, proof: slept },
  ]);
  // The same two people and the same device succeed once ann has named them under the new proof.
  expect([claim(cara, next), claim(dan, next)]).toEqual([true, true]);
  await backend.close();
});
