/*
 * Feeds hand-made DNS records to an MdnsBrowser and compares the changes that it reports. No
 * socket or clock takes part: sender and time in milliseconds are arguments of the calls. Each
 * test starts with a fresh browser and an empty `news`.
 */
import type { Answer } from "dns-packet";
import { beforeEach, expect, it } from "vitest";
import { MdnsBrowser } from "./mdnsBrowser.ts";

const NAME = "Anna's boat._crew._tcp.local";
const ptr = (ttl = 4500): Answer => ({ type: "PTR", name: "_crew._tcp.local", ttl, data: NAME });
const srv = (port: number, target = "anna.local"): Answer => ({
  type: "SRV",
  name: NAME,
  ttl: 120,
  data: { target, port },
});
/**
 * Written with a capital, unlike the target in `srv`, so a match shows that case does not count.
 */
const a = (data: string): Answer => ({ type: "A", name: "Anna.local", ttl: 120, data });

let news: string[];
let browser: MdnsBrowser;
beforeEach(() => {
  news = [];
  browser = new MdnsBrowser(["crew"], {
    up: ({ name, host, port }) => news.push(`${name} ${host}:${port}`),
    down: (name) => news.push(`${name} gone`),
  });
});

it.each([
  ["its own address", [ptr(), srv(7), a("10.0.0.2"), a("10.0.0.3")], "10.0.0.9", ["Anna's boat 10.0.0.2:7"]],
  ["its sender's address when it names none", [srv(7)], "10.0.0.9", ["Anna's boat 10.0.0.9:7"]],
  ["nothing that IPv4 does not reach", [srv(7)], "fe80::1", []],
  ["nothing without a port", [srv(0), a("10.0.0.2")], "10.0.0.9", []],
  ["no other type", [{ ...srv(7), name: "x._other._tcp.local" } as Answer], "10.0.0.9", []],
])("takes %s", (_, records, sender, expected) => {
  browser.take(records, sender, 0);
  expect(news).toEqual(expected);
});

it("asks for what an answer leaves open, tells changes once, and lets go who says nothing more", () => {
  expect(browser.take([ptr()], "10.0.0.9", 0)).toEqual([NAME]);
  // The first 7 is news, the second changes nothing, and 8 is news again. Each answer brings its
  // own SRV, so nothing is left open.
  for (const port of [7, 7, 8]) expect(browser.take([ptr(), srv(port), a("10.0.0.2")], "10.0.0.9", 0)).toEqual([]);
  // Its word ends before the next question may be answered.
  expect([59_999, 60_000].map((nowM) => browser.take([ptr()], "10.0.0.9", nowM))).toEqual([[], [NAME]]);
  // Ten seconds is less than RENEW_MS, yet the name is not asked for, because this same answer
  // holds its SRV.
  expect(browser.take([ptr(), { ...srv(8), ttl: 10 } as Answer], "10.0.0.9", 0)).toEqual([]);
  // Moves the end to 120000. The target is unchanged, so the host known from before is kept and
  // nothing is news.
  browser.take([srv(8)], "10.0.0.9", 0);
  browser.expire(120_000);
  expect(news).toEqual(["Anna's boat 10.0.0.2:7", "Anna's boat 10.0.0.2:8"]);
  browser.expire(120_001);
  // The dropped service took its known host with it, so now the sender's address is used.
  browser.take([srv(8)], "10.0.0.9", 130_000);
  browser.take([ptr(0)], "10.0.0.9", 130_000);
  expect(news.slice(2)).toEqual(["Anna's boat gone", "Anna's boat 10.0.0.9:8", "Anna's boat gone"]);
});
