/*
 * Sends a phone's recorded logs to a made backend over real HTTP, in one test through the core's
 * background upload and in the other through the page's. Each test builds its own log folder,
 * key-value store and backend, which outlast the single runs. The runs are cut short or disturbed
 * while the logs grow, so a later run must go on from what was kept. At the end the hash that was
 * acknowledged for each file must equal that of the file on disk.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { isRecord, type JsonRecord, recordOf } from "../../src/json.ts";
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { madeBackend } from "../../test/made/madeBackend.ts";
import { MadeClock } from "../../test/made/madeClock.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";

// A build for a backend on this machine.
vi.stubGlobal("__QM_RELAY_URL__", "ws://127.0.0.1:9000/v1");
/**
 * Static imports would be evaluated before the stub above, so the modules under test are loaded
 * here, once the global is set.
 */
const { BackgroundLogUpload } = await import("../../src/watch/social/logUpload/backgroundLogUpload.ts");
const { createLogPolicy } = await import("../../src/watch/host/log/logPolicy.ts");
const { LogUpload } = await import("../../page/model/reports/logUpload.ts");
const { PhoneLogs } = await import("./phoneLogs.ts");

/** A phone's logs, and a service that takes them. */
async function phoneWithLogs() {
  const { backend, ann } = await madeBackend();
  const folder = madeFolder();
  const store = new Map<string, string>();
  const kv = {
    kvGet: (key: string) => store.get(key),
    // A Map's set answers the map itself, so each put reports success. A null is stored as a text
    // and the key stays.
    kvPut: (key: string, value?: string | null) => Boolean(store.set(key, value ?? "")),
    random: (count: number) => new Uint8Array(count),
  };
  const policy = createLogPolicy(kv);
  const clock = new MadeClock(0);
  const warn = (words: string) => expect.fail(words);
  const logs = new PhoneLogs({ ask: (request) => policy(request), folder, clock, warn });
  for (let i = 0; i < 500; i += 1) logs.sentence(`$GPRMC,${i}*00`);
  logs.event("alarm-raised", {});
  /** The service has the very bytes of each file. */
  const expectSent = async () => {
    const days = recordOf(recordOf(await logs.upload({ action: "list" })).result).days as JsonRecord[];
    // Sentences and events make two kinds of file. Without this check an empty list would pass the
    // loop below.
    expect(new Set(days.map(({ kind }) => kind)).size).toBe(2);
    for (const { kind, name, ledger } of days) {
      const sha256 = createHash("sha256")
        .update(readFileSync(join(folder, String(kind), String(name))))
        .digest("hex");
      const { ack } = recordOf(JSON.parse(String(ledger)));
      // A day without an acknowledgement yields false here, which equals no hash, so an unsent
      // file fails.
      expect(isRecord(ack) && ack.sha256).toBe(sha256);
    }
  };
  return { backend, ann, kv, clock, logs, url: `${backend.origin}/services/logs`, expectSent };
}

test("logs reach the upload service whole, through refusals, lost answers and a core that dies", {
  timeout: 120_000,
}, async () => {
  const { backend, ann, kv, clock, logs, url, expectSent } = await phoneWithLogs();
  let core = new BackgroundLogUpload();
  let requests: CoreRequest[] = [];
  const rows: JsonRecord[] = [];
  const step = (input: CoreInput) => {
    const log = (kind: string, fields?: object) => rows.push({ kind, ...fields });
    const c = {
      ...kv,
      t: clock.now(),
      m: clock.mono(),
      log,
      request: (request: CoreRequest) => requests.push(request),
    };
    const session = { accessToken: ann.token, refreshToken: "", expiresAt: clock.now() + 1e9 };
    core.step(c, input, { front: false, charging: true }, session);
  };
  // Plays the phone around the core: log requests go to PhoneLogs, HTTP ones really go out. An
  // error status still comes back as ok: true with its number; a fetch that throws becomes ok:
  // false.
  const perform = async (request: CoreRequest): Promise<CoreInput> => {
    if (request.kind !== "http") return { kind: "log-upload", ...(await logs.upload(request)) };
    const { id, url, method, headers, body } = request as CoreRequest & {
      url: string;
      headers: Record<string, string>;
    };
    try {
      const answer = await fetch(url, { method: String(method), headers, body: String(body) });
      return { kind: "fetched", id, ok: true, status: answer.status, body: await answer.text() };
    } catch {
      return { kind: "fetched", id, ok: false, error: "line lost" };
    }
  };
  /** A run four hours later, of which the core sees that many answers. */
  const run = async (answers: number) => {
    step({ kind: "net", online: true, internetPath: "wifi", metered: false });
    clock.pass(4 * 3_600_000);
    step({ kind: "wake" });
    // An answer may queue further requests, which the same loop takes up. With an empty queue a
    // turn does nothing, so 100 leaves room to finish, while a small count breaks off midway.
    for (let count = 0; count < answers; count += 1) {
      const request = requests.shift();
      if (request) step(await perform(request));
    }
  };

  step({ kind: "command", cmd: { type: "log-upload.policy", on: true, owner: ann.id, url } });
  // Each round ends with a new core and an emptied queue, so the next one can go on only from what
  // kv, the logs and the service hold.
  for (const answers of [1, 3, 5, 7, 8, 9]) {
    await run(answers);
    core = new BackgroundLogUpload();
    requests = [];
  }
  for (const [call, kind] of [
    ["logs", "refuse"],
    ["logs", "nonsense"],
    ["logs/range", "lose"],
  ] as const) {
    backend.faults.set(call, { kind });
    logs.sentence("$GPRMC,more*00");
    await run(100);
  }
  // Three rows in all, so the six runs broken off above logged none. The refusal and the nonsense
  // count one failure each; the lost answer is overcome within its own run.
  expect(rows.map(({ failed }) => failed)).toEqual([1, 1, 0]);
  logs.sentence("$GPRMC,last*00");
  await run(100);
  expect(rows.at(-1)).toMatchObject({ kind: "log-upload-background", failed: 0 });

  // Whoever deletes what was sent does not end the sending of the logs that go on.
  await fetch(url, { method: "DELETE", headers: { authorization: `Bearer ${ann.token}` } });
  logs.sentence("$GPRMC,after*00");
  await run(100);
  expect(rows.at(-1)).toMatchObject({ kind: "log-upload-background", failed: 0 });

  await expectSent();
});

/** A phone that is switched off while it sends. */
async function putHalf({ url, headers }: JsonRecord): Promise<never> {
  // The header promises 5000 bytes and half of them are written, so the body ends too early for
  // the service.
  const put = request(String(url), { method: "PUT", headers: { ...recordOf(headers), "content-length": 5000 } });
  // Destroying the request can raise an error event, which Node throws if nobody listens.
  put.on("error", () => {});
  put.write("x".repeat(2500));
  await new Promise((resolve) => setTimeout(resolve, 100));
  put.destroy();
  throw new Error("switched off");
}

test("the page sends them too while somebody looks at it, goes on after a range that was cut off, and says how it stands", async () => {
  const { ann, kv, logs, url, expectSent } = await phoneWithLogs();
  let looks = 0;
  let isCut = false;
  const upload = new LogUpload({
    logs: async () => (await logs.upload({ action: "list" })).result,
    async step(opts) {
      if (isCut && opts.action === "put") return putHalf(opts);
      const { ok, result, error } = await logs.upload({ action: "day", opts });
      if (ok !== true) throw new Error(String(error));
      return result;
    },
    async ask(question, token) {
      const headers = { authorization: `Bearer ${token}` };
      const answer = await fetch(url, { method: "POST", headers, body: JSON.stringify(question) });
      if (!answer.ok) throw new Error(String(answer.status));
      return answer.json();
    },
    ...{ owner: () => ann.id, token: () => ann.token },
    // Counts down before it answers: with looks at 4 it says yes three times and no the fourth
    // time.
    mayGo: () => {
      looks -= 1;
      return looks > 0;
    },
  });
  for (const steps of [4, 7, 8, 9]) {
    looks = steps;
    await upload.run();
  }
  expect(upload.words).toMatch(/^\d instrument log files? waiting to send$/);
  expect(kv.kvGet("log-upload.upload-policy.tapes")).toContain("keep-unsent");
  for (let i = 0; i < 500; i += 1) logs.sentence(`$GPRMC,later ${i}*00`);
  // isCut turns over in each round: the first breaks the puts off and must report failure, the
  // second lets them through, with the same upload object going on from there.
  for (const words of [/Sending failed; it tries again by itself/, /^All instrument logs sent/]) {
    isCut = !isCut;
    looks = 100;
    await upload.run();
    expect(upload.words).toMatch(words);
  }
  await expectSent();
});
