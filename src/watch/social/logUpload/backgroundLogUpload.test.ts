/*
 * Drives the background upload through a simulated phone whose clock, store, network, host and
 * upload service are plain fields. A step of the core queues requests; `settle` answers them one
 * by one, and each answer is a new step that may queue the next. The maps for files, ledgers and
 * held bytes outlive `die`, which replaces the core and drops the queue, so a test can cut a run
 * at a chosen request and compare what the service holds with the file. Time moves only through
 * `pass`.
 */
import { createHash } from "node:crypto";
import { beforeEach, expect, test } from "vitest";
import { b64url, utf8 } from "../../../bytes.ts";
import { isRecord, type JsonRecord, recordOf } from "../../../json.ts";
import type { CoreInput } from "../../input.ts";
import type { CoreRequest } from "../../request.ts";
import { BackgroundLogUpload } from "./backgroundLogUpload.ts";
import { putHeaders } from "./sendSource.ts";

const MIB = 1024 * 1024;
/**
 * The middle part names the account, and it has to equal the policy's owner or no run starts.
 */
const TOKEN = `head.${b64url(utf8('{"sub":"ann"}'))}.seal`;
const sha = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");
const POLICY = { type: "log-upload.policy", on: true, owner: "ann", url: "https://logs.example/upload", tapes: true };

/** A phone's logs, the service that gets them, and a core that may die at any request. */
class Phone {
  readonly files = new Map<string, Uint8Array>();
  readonly ledgers = new Map<string, string>();
  /**
   * Bytes the service has committed, by day. A put lands in `stored` first and moves here with the
   * commit.
   */
  readonly held = new Map<string, Uint8Array>();
  readonly stored = new Map<string, Uint8Array>();
  readonly kv = new Map<string, string>();
  readonly asked: JsonRecord[] = [];
  readonly rows: JsonRecord[] = [];
  readonly puts: number[] = [];
  power: JsonRecord = { front: false, charging: true };
  planUrl = "https://store.example/1";
  losesPuts = false;
  storeAnswers = true;
  isFull = false;
  sessionMs = 3_600_000;
  core = new BackgroundLogUpload();
  m = 0;
  private requests: CoreRequest[] = [];

  step(input: CoreInput): void {
    // Wall and monotonic time advance together, from different origins.
    const c = {
      ...{ t: 1e12 + this.m, m: this.m },
      kvGet: (key: string) => {
        if (!this.storeAnswers) throw new Error("the store does not answer");
        return this.kv.get(key);
      },
      // A full phone answers false and writes nothing, which the core must take as not kept.
      kvPut: (key: string, value?: string | null) => !this.isFull && Boolean(this.kv.set(key, value ?? "")),
      request: (request: CoreRequest) => this.requests.push(request),
      log: (kind: string, fields?: object) => this.rows.push({ kind, ...fields }),
    };
    // The expiry is set anew from the current time, so a sign-in does not run out while a test
    // passes minutes.
    const session = { accessToken: TOKEN, refreshToken: "", expiresAt: c.t + this.sessionMs };
    this.core.step(c, input, this.power, session);
  }

  /** Answers every request until there are no more, or that many. */
  settle(most = Number.POSITIVE_INFINITY): void {
    // Answering may queue another request, so the loop runs until the queue is empty. With a
    // limit, the request that follows the last answer stays queued.
    for (let count = 0; count < most; count += 1) {
      const request = this.requests.shift();
      if (!request) return;
      this.asked.push(request);
      this.step(request.kind === "http" ? this.service(request) : this.host(request));
    }
  }

  pass(minutes: number): void {
    this.m += minutes * 60_000;
    this.step({ kind: "wake" });
  }

  /**
   * Ten minutes is exactly the time the core wants the app to be away, counted from the first step
   * that saw it leave the front. For a new core that is the network step here.
   */
  away(): void {
    this.step({ kind: "net", online: true, internetPath: "wifi", metered: false });
    this.pass(10);
  }

  /** A new core, and whatever was asked is lost. */
  die(): void {
    this.core = new BackgroundLogUpload();
    this.requests = [];
  }

  private host({ id, action, opts }: CoreRequest): CoreInput {
    const answer = (result: object) => ({ kind: "log-upload", id, ok: true, result });
    if (action === "list") {
      const days = [...this.files].map(([day, { length: sourceSize }]) => {
        const kind = day.startsWith("tape") ? "tape" : "alarm-log";
        return { kind, day, sourceSize, ledger: this.ledgers.get(day) };
      });
      return answer({ deviceId: "d1", days });
    }
    const step = recordOf(opts);
    const day = String(step.day);
    const file = this.files.get(day) as Uint8Array;
    const [offset, length] = [Number(step.offset), Number(step.length)];
    const range = file.subarray(offset, offset + length);
    // What is kept here comes back as `ledger` in the next list, which is how a new core learns
    // where to go on.
    if (step.action === "ledger") this.ledgers.set(day, JSON.parse(String(step.value)).state);
    if (step.action === "put") {
      // Noted before the loss, so `puts` also counts attempts whose bytes never arrived.
      this.puts.push(length);
      if (this.losesPuts) return { kind: "log-upload", id, ok: false, error: "line lost" };
      this.stored.set(day, range);
    }
    const meta = { prefixSha256: sha(file.subarray(0, offset)) };
    if (length === 0) return answer({ meta });
    const facts = { sha256: sha(range), endSha256: sha(file.subarray(0, offset + length)) };
    // Counts the bytes up to and including the last line feed, so 0 means that the range has none.
    return answer({ meta: { ...meta, ...facts, lastNewline: range.lastIndexOf(10) + 1 } });
  }

  private service({ id, body }: CoreRequest): CoreInput {
    const { day, op, offset, length } = JSON.parse(String(body));
    const before = this.held.get(day) ?? new Uint8Array();
    const stored = this.stored.get(day);
    // A range that is already held gets no plan but the ack below. This is the case when a core
    // died after the commit and before it saved the receipt.
    if (op === "plan" && before.length < offset + length) {
      const plan = { url: this.planUrl, headers: { Host: "x", "X-Key": "k" } };
      return { kind: "fetched", id, ok: true, status: 200, body: JSON.stringify(plan) };
    }
    if (op === "commit" && stored) {
      // The stored range is removed after it is appended, so a repeated commit cannot add it
      // twice.
      this.held.set(day, Buffer.concat([before, stored]));
      this.stored.delete(day);
    }
    const held = this.held.get(day) ?? before;
    const ack = { offset: held.length, sha256: sha(held) };
    return { kind: "fetched", id, ok: true, status: 200, body: JSON.stringify({ ack }) };
  }
}

/**
 * Every `line`th byte is a line feed (10), the rest are "A" (65).
 */
const lines = (bytes: number, line: number) => new Uint8Array(bytes).map((_, at) => (at % line === line - 1 ? 10 : 65));

let phone = new Phone();
// The command also writes the policy to `kv`, where a core made by `die` finds it.
beforeEach(() => {
  phone = new Phone();
  phone.files.set("2026-12-30", lines(3 * MIB, 100));
  phone.step({ kind: "command", cmd: POLICY });
});

test("a log goes in ranges that end with a line, and a line longer than a range goes whole", () => {
  phone.files.set("tape-1", lines(10 * MIB, 9 * MIB));
  phone.away();
  phone.settle();
  // A 1 MiB range holds 10,485 whole lines of 100 bytes, so it is cut to 1,048,500 bytes. Three of
  // these leave 228 bytes for the last put. The tape has no line feed in its first 4 or 8 MiB, so
  // its range grows to all 10 MiB.
  const whole = 100 * Math.floor(MIB / 100);
  expect(phone.puts).toEqual([whole, whole, whole, 3 * MIB - 3 * whole, 10 * MIB]);
  for (const [day, file] of phone.files) expect(sha(phone.held.get(day) as Uint8Array)).toBe(sha(file));
  expect(phone.rows).toMatchObject([{ sources: 2, ranges: 5, bytes: 13 * MIB, failed: 0, path: "wifi" }]);
  const asked = phone.asked.length;
  // The next run is due 30 minutes after the start of the last one. Both ledgers say sent, so it
  // ends after the list.
  phone.pass(30);
  phone.settle();
  expect(phone.asked.slice(asked)).toMatchObject([{ action: "list" }]);
});

test("a core that dies at any request goes on where it stopped, and no byte comes twice", () => {
  // Each number is how many answers the core gets before it dies, so the cuts fall at different
  // places in the sequence.
  for (const death of [1, 2, 3, 4, 5, 6, 7, 8, 9, 8, 7, 6, 5]) {
    phone.away();
    phone.settle(death);
    phone.die();
  }
  phone.away();
  phone.settle();
  // The service appends what it commits, so a repeated or missing range would change the sum.
  expect(sha(phone.held.get("2026-12-30") as Uint8Array)).toBe(sha(phone.files.get("2026-12-30") as Uint8Array));
});

test.each<[string, (phone: Phone) => void]>([
  ["in front", (p) => Object.assign(p.power, { front: true })],
  [
    "over a paid line and on battery",
    (p) => {
      p.power = { front: false, charging: false };
      p.step({ kind: "net", online: true, internetPath: "cellular", metered: true });
    },
  ],
  ["with a sign-in that ends", (p) => Object.assign(p, { sessionMs: 59_000 })],
  ["for another account", (p) => p.step({ kind: "command", cmd: { ...POLICY, owner: "bob" } })],
  [
    "to an address that anybody can read",
    (p) => p.step({ kind: "command", cmd: { ...POLICY, url: "http://l.example" } }),
  ],
])("nothing is sent %s", (_, change) => {
  phone.step({ kind: "net", online: true, internetPath: "wifi", metered: false });
  change(phone);
  // The full ten minutes pass, so what holds the run back is the changed condition and not the
  // wait.
  phone.pass(9);
  phone.pass(1);
  phone.settle();
  expect(phone.asked).toEqual([]);
});

test("a failed run is tried again later and later; a new command stops one without a failure", () => {
  // An address without TLS fails the log before its put.
  phone.planUrl = "http://store.example/1";
  phone.away();
  phone.settle();
  expect(phone.puts).toEqual([]);
  expect(phone.rows).toMatchObject([{ failed: 1 }]);
  phone.planUrl = "https://store.example/1";
  phone.losesPuts = true;
  phone.pass(30);
  phone.settle();
  expect(phone.rows).toMatchObject([{}, { failed: 1, ranges: 0 }]);
  phone.losesPuts = false;
  // The second failure in a row waits 60 minutes: nothing starts at 59, and the run comes with the
  // next minute.
  phone.pass(59);
  phone.settle();
  expect(phone.rows).toHaveLength(2);
  phone.pass(1);
  phone.settle(3);
  // The same words in a new command still stop the run, since the core compares the policy object
  // and not its text.
  phone.step({ kind: "command", cmd: POLICY });
  phone.settle();
  expect(phone.rows[2]).toMatchObject({ why: "stopped", failed: 0 });
  phone.pass(30);
  // Five minutes without an answer to the list reach the step's time limit.
  phone.pass(5);
  phone.settle(0);
  expect(phone.rows[3]).toMatchObject({ why: "timeout" });
});

test("what is heard while the store does not answer counts once it does", () => {
  phone.die();
  phone.storeAnswers = false;
  // The throw comes from the network step, after the core has noted the line and the time away.
  // The later ten minutes suffice only because both were kept.
  expect(() => phone.away()).toThrow("the store does not answer");
  phone.storeAnswers = true;
  phone.pass(10);
  phone.settle(1);
  expect(phone.asked).toMatchObject([{ action: "list" }]);
});

test("sending that was switched off on a full phone stays off after a restart", () => {
  phone.isFull = true;
  phone.step({ kind: "command", cmd: { ...POLICY, on: false } });
  phone.isFull = false;
  phone.power = { front: true, charging: true };
  // Coming to the front makes the core write the refused policy again. Without that, the store
  // would still hold the one that is on.
  phone.pass(1);
  phone.die();
  phone.power = { front: false, charging: true };
  phone.away();
  phone.away();
  phone.settle();
  expect(phone.asked).toEqual([]);
});

test("the storage gets the plan's headers and the sum of the bytes", () => {
  const sum = "ff".repeat(32);
  // 32 bytes of 0xff give 42 slashes, then "8" for the last four bits, and one "=" of padding.
  // Host, length and the value that is no string are dropped.
  expect(putHeaders({ Host: "a", "Content-Length": "4", "X-Key": "k", n: 4 }, sum)).toEqual({
    "X-Key": "k",
    "x-amz-checksum-sha256": `${"/".repeat(42)}8=`,
  });
  // A sum that the plan brings under another letter case is kept, and no second one is added.
  expect(putHeaders({ "X-Amz-Checksum-Sha256": "own" }, sum)).toEqual({ "X-Amz-Checksum-Sha256": "own" });
  expect(isRecord(putHeaders(null, sum))).toBe(true);
});
