/*
 * Checks how a URL's path is turned into a file under the served folder, and how status, headers
 * and body follow from the method, the range and that file. The files are written once beforehand
 * and only read afterwards, so the cases don't depend on their order. One file lies beside the
 * served folder, so that a path that climbed out would have something to find.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { madeFolder } from "../test/made/madeFolder.ts";
import { bundleResponse, resolveFile } from "./bundleOrigin.ts";

const outside = madeFolder();
const root = join(outside, "page");

beforeAll(() => {
  mkdirSync(join(root, "assets"), { recursive: true });
  writeFileSync(join(outside, "secret"), "secret");
  writeFileSync(join(root, "index.html"), "<p>index");
  writeFileSync(join(root, "thousand.BIN"), Buffer.alloc(1000));
  writeFileSync(join(root, "empty.txt"), "");
  writeFileSync(join(root, "assets/a b.js"), "1");
});

const index = "index.html";

// The path is decoded and then normalised from "/", so "/../secret" ends as "secret" inside the
// root. Nothing is there and it has no extension, so it counts as a route and gets the index. With
// an extension, as in "passwd.txt", the same climb finds nothing.
test.each([
  ["/", index],
  ["/settings", index],
  ["/assets", index],
  ["/../secret", index],
  ["/%2e%2e/secret", index],
  ["/..%2fsecret", index],
  ["/assets/a%20b.js", "assets/a b.js"],
  ["//assets/./a b.js", "assets/a b.js"],
  ["/missing.png", undefined],
  ["/..%2f..%2fetc/passwd.txt", undefined],
  ["/index.html%00", undefined],
  ["/%zz", undefined],
])("%s is %s", async (path, file) => {
  expect(await resolveFile(root, path)).toBe(file && join(root, file));
});

// The file's last offset is 999, and an end beyond it is cut to that. A suffix longer than the
// file starts at 0 but is still a 206. Several ranges at once aren't honoured and give the whole
// file.
test.each([
  [undefined, 200, undefined, "1000"],
  ["bytes=0-99", 206, "bytes 0-99/1000", "100"],
  ["bytes=900-5000", 206, "bytes 900-999/1000", "100"],
  ["bytes=-100", 206, "bytes 900-999/1000", "100"],
  ["bytes=-5000", 206, "bytes 0-999/1000", "1000"],
  ["bytes=1000-", 416, "bytes */1000", undefined],
  ["bytes=-0", 416, "bytes */1000", undefined],
  ["bytes=0-1,5-6", 200, undefined, "1000"],
  ["bytes=-", 200, undefined, "1000"],
])("the range %s", async (range, status, contentRange, length) => {
  const asked = { url: "https://localhost:8443/thousand.BIN", headers: range === undefined ? {} : { range } };
  const answer = await bundleResponse(root, { ...asked, method: "GET" });
  const { "Content-Range": given, "Content-Length": bytes } = answer.headers;
  expect([answer.status, given, bytes]).toEqual([status, contentRange, length]);
  expect(await bundleResponse(root, { ...asked, method: "HEAD" })).toEqual({ ...answer, body: null });
});

test("what is no file to read", async () => {
  const ask = async (method: string, path: string) => {
    const { status, body } = await bundleResponse(root, { method, url: `https://localhost${path}`, headers: {} });
    return [status, body instanceof Uint8Array ? new TextDecoder().decode(body) : body];
  };
  expect(await ask("GET", "/empty.txt")).toEqual([200, null]);
  expect(await ask("GET", "/missing.png")).toEqual([404, "Not found"]);
  expect(await ask("POST", "/")).toEqual([405, null]);
});
