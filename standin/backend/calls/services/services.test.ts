/*
 * Asks a made backend over HTTP, as two signed-in people, and checks what one of them gets to see
 * of what the other sent. The first test follows the relay of vessels from the samples through a
 * repeated request to a report that is posted and then read by the other person. The second does
 * the same for names, through the page's own exchange. The third walks a log through plan, upload,
 * commit and status, where each step builds on the bytes acknowledged before it, so the order of
 * its lines matters.
 */
import { createHash } from "node:crypto";
import { gzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { aisStaticsExchange } from "../../../../page/model/ais/aisStaticsExchange.ts";
import { type MadePerson, madeBackend } from "../../../../test/made/madeBackend.ts";

/**
 * `headers` stands after the spread of `more`, so the merged set wins and the bearer token is not
 * lost when a test adds a header. A 304 carries no body, and reading it as JSON would throw.
 */
async function ask(origin: string, who: MadePerson, method: string, path: string, more: RequestInit = {}) {
  const headers = { authorization: `Bearer ${who.token}`, ...more.headers };
  const answer = await fetch(`${origin}/services/${path}`, { method, ...more, headers });
  const body = answer.status === 304 ? null : await answer.json();
  return { status: answer.status, etag: answer.headers.get("etag"), body };
}

it("gives the vessels of an area, and only says so when nothing changed", async () => {
  // The clock stands still, so the samples do not move between two requests and the etag can
  // match. Noon is also a whole ten-second step, which makes `t` exactly `now / 1000`.
  const now = Date.parse("2026-05-01T12:00:00Z");
  const { backend, ann, ben } = await madeBackend({ now: () => now });
  const area = "ais/?bbox=-30.3,46.6,-29.5,47&statics=299000101";
  const first = await ask(backend.origin, ben, "GET", area);
  const { r, p, s, i } = first.body;
  expect([first.etag, p.length, s.length]).toEqual([`W/"${r}"`, 5, 5]);
  // Six bits of the mask are set and six values follow it. The bit at position 3 is clear: the
  // sample has no value for that field, and the row leaves it out instead of sending null.
  expect(p[0]).toEqual([
    299000101,
    expect.any(Number),
    expect.any(Number),
    now / 1000,
    "A",
    0b1110111,
    12,
    expect.any(Number),
    expect.any(Number),
    0,
    true,
    "crowd",
  ]);
  expect(i).toEqual([[299000101, "HOLLIN STAR", "ZZHS", 60, [22, 8, 4, 4], now]]);
  const again = await ask(backend.origin, ben, "GET", area, { headers: { "if-none-match": first.etag ?? "" } });
  expect(again).toEqual({ status: 304, etag: first.etag, body: null });

  // The second target has a number but no position, so it is dropped without spoiling the batch:
  // one is taken of two.
  const targets = [{ mmsi: 299000777, lat: 46.8, lon: -30, t: now / 1000, cls: "B", sog: 4 }, { mmsi: 7 }];
  const body = gzipSync(JSON.stringify({ targets }));
  expect((await ask(backend.origin, ann, "POST", "ais/ingest", { body })).body).toEqual({ taken: 1 });
  expect((await ask(backend.origin, ann, "POST", "ais/ingest", { body: "no gzip" })).status).toBe(400);
  // The five samples and the one vessel that the other person posted make six.
  expect((await ask(backend.origin, ben, "GET", area)).body.p).toHaveLength(6);
});

it("tells a page the names of ships that another one's receiver heard", async () => {
  const { backend, ann, ben } = await madeBackend();
  const of = ({ token }: MadePerson) =>
    aisStaticsExchange({ url: `${backend.origin}/services/ais/statics`, token: () => token, fetch });
  // This backend runs on the real clock, so the time is taken from it too.
  const heard = { mmsi: 299000888, time: Date.now(), name: "LONE STAR", callsign: "ZZLS", type: 70, dim: null };
  expect(await of(ann).send([heard])).toBe(true);
  // The second number was never sent, and it is simply absent from the answer.
  expect(await of(ben).read([heard.mmsi, 299000889])).toEqual([heard]);
});

it("takes a log range by range, and acknowledges only the device's own bytes", async () => {
  const { backend, ann, ben } = await madeBackend();
  const sha = (text: string) => createHash("sha256").update(text).digest("hex");
  // Device, kind and day stay the same in each call, so whose log is meant depends on `who` alone.
  const control = (op: string, more: object = {}, who = ann) =>
    ask(backend.origin, who, "POST", "logs", {
      body: JSON.stringify({ device_id: "d", kind: "nmea", day: "2026-05-01", op, ...more }),
    });
  const none = { offset: 0, sha256: sha("") };
  expect((await control("status")).body).toEqual({ ack: none });
  // Describes the bytes that come after `before`: for "one\n" and then "two\n" the offset is 4 and
  // the length 4. Text length serves as byte count only because these texts are plain ASCII.
  const range = (before: string, bytes: string) => ({
    ...{ offset: before.length, length: bytes.length },
    meta: { prefixSha256: sha(before), sha256: sha(bytes), endSha256: sha(before + bytes), lastNewline: bytes.length },
  });
  // `claimed` lets the checksum speak of other bytes than those sent, to play an upload that was
  // damaged on its way.
  const put = async (
    { url, headers }: { url: string; headers: Record<string, string> },
    bytes: string,
    claimed = bytes,
  ) => {
    const checksum = createHash("sha256").update(claimed).digest("base64");
    return (
      await fetch(url, { method: "PUT", body: bytes, headers: { ...headers, "x-amz-checksum-sha256": checksum } })
    ).status;
  };
  const first = range("", "one\n");
  const plan = (await control("plan", first)).body;
  // The array is evaluated in order: the damaged upload is refused first, and the commit then
  // finds nothing to acknowledge.
  expect([await put(plan, "two\n", "one\n"), (await control("commit", first)).status]).toEqual([400, 409]);
  expect(await put(plan, "one\n")).toBe(200);
  // Once the bytes have arrived, a new plan says so instead of handing out an upload address, so a
  // device that lost the answer need not send them again.
  expect((await control("plan", first)).body).toEqual({ stored: true });
  const ack = { offset: 4, sha256: sha("one\n") };
  // After the commit, repeating any step gives the same acknowledgement, so a retry does not add
  // the range twice.
  for (const op of ["commit", "commit", "plan", "status"]) expect((await control(op, first)).body).toEqual({ ack });
  const second = range("one\n", "two\n");
  // The prefix has the right length but another hash, so the range does not continue the
  // acknowledged log and is refused.
  expect((await control("plan", range("One\n", "two\n"))).status).toBe(409);
  await put((await control("plan", second)).body, "two\n");
  expect((await control("commit", second)).body).toEqual({ ack: { offset: 8, sha256: sha("one\ntwo\n") } });
  // The other person uses the same device id, kind and day and still finds an empty log, so logs
  // are kept apart by account.
  expect((await control("status", {}, ben)).body).toEqual({ ack: none });
  await ask(backend.origin, ann, "DELETE", "logs");
  expect((await control("status")).body).toEqual({ ack: none });
});
