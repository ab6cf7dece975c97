/*
 * Runs nativeFetch against a host object that records each call and answers internetRequest as the
 * test decides. The tests compare what the host was handed with the Response or error that came
 * back: time allowance, size limits, encoding and cancelling.
 */
import "../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import type { JsonRecord } from "../../src/json.ts";
import { nativeFetch } from "./nativeFetch.ts";

/**
 * A POST to this path is measured by the report limit, which lets through a length that is refused
 * for another address below.
 */
const URL_ = "https://account.backend.quillomarn.example/rest/v1/problem_reports";

function hostWith(answer: () => Promise<unknown>) {
  const calls: [method: string, args: JsonRecord][] = [];
  const call = (method: string, args: JsonRecord = {}) => {
    calls.push([method, args]);
    return method === "internetRequest" ? answer() : Promise.resolve(null);
  };
  return { calls, host: { call, on: async () => {} } };
}

test("a request goes through the phone's host, which is given time for its body", async () => {
  const { calls, host } = hostWith(async () => ({ status: 201, headers: { "x-a": "b" }, body: "made" }));
  const body = "x".repeat(163_840);
  const answer = await nativeFetch(URL_, { method: "POST", body, headers: { ApiKey: "k" } }, { host });
  expect([answer.status, answer.headers.get("x-a"), await answer.text()]).toEqual([201, "b", "made"]);
  const [, asked] = calls[0] ?? [];
  // 163,840 bytes at 16,384 a second add 10 s to the 30 s that each call has.
  expect(asked).toMatchObject({ method: "POST", url: URL_, body, callTimeoutMs: 40_000, maxBytes: 4_194_304 });
  expect(asked?.headers).toMatchObject({ apikey: "k", "x-quillomarn-build": expect.stringContaining("page/") });
});

test("bytes travel as text both ways, and a file is given the time that a weak network takes", async () => {
  const { calls, host } = hostWith(async () => ({ status: 200, headers: {}, bodyB64: "+/8=" }));
  const options = { method: "POST", body: new Uint8Array([255, 0]) };
  const answer = await nativeFetch(URL_, options, { host, binary: true });
  expect(new Uint8Array(await answer.arrayBuffer())).toEqual(new Uint8Array([251, 255]));
  // 30,000 ms, 1 for the two bytes sent, rounded up, and 256,000 for an answer of up to 4,194,304
  // bytes at 16,384 a second.
  expect(calls[0]?.[1]).toMatchObject({ bodyB64: "_wA", binary: true, callTimeoutMs: 286_001 });
});

test("what the host can't send or take is refused in words", async () => {
  const { calls, host } = hostWith(() => Promise.reject(Object.assign(new Error("x"), { code: "HTTP_TOO_LARGE" })));
  const send = (url: string, length: number) =>
    nativeFetch(url, { method: "POST", body: "x".repeat(length) }, { host });
  await expect(send("http://a.example/", 1)).rejects.toThrow("Internet requests require HTTPS");
  await expect(send("https://a.example/", 2_097_153)).rejects.toThrow("Internet request too large");
  // Both were stopped before the host was called. The next one reaches it, and the host's error
  // code is turned into words.
  expect(calls).toEqual([]);
  await expect(send(URL_, 2_097_153)).rejects.toThrow("Internet response too large");
});

test("a request given up is cancelled at the host", async () => {
  const { calls, host } = hostWith(() => new Promise(() => {}));
  const stop = new AbortController();
  const asked = nativeFetch(URL_, { signal: stop.signal }, { host });
  // The body step is awaited before the host is called: a signal that ended sooner would fail the
  // request with nothing to cancel.
  while (calls.length === 0) await new Promise((resolve) => setImmediate(resolve));
  stop.abort(new Error("left"));
  await expect(asked).rejects.toThrow("left");
  expect(calls[1]).toEqual(["internetCancel", { id: calls[0]?.[1].id }]);
  await expect(nativeFetch(URL_, { signal: stop.signal }, { host })).rejects.toThrow("left");
});
