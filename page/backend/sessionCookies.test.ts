/*
 * Runs the session storage against a made cookie jar and a map that stands for the device's
 * storage. Each call of the helper builds a new storage object over the same jar and map, so what
 * a test reads back has come through these two and not out of an object's memory.
 */
import { beforeEach, expect, test } from "vitest";
import { MadeCookies } from "../../test/made/pageGlobals.ts";
import { CookieSessionStorage } from "./sessionCookies.ts";

const KEY = "quillomarn:session";
/**
 * "é" takes two bytes in UTF-8, so this makes 15012 bytes, 20016 characters of base64 and, with
 * the end mark, seven cookies of at most 3200.
 */
const LONG = JSON.stringify({ token: "é;=,".repeat(3000) });

let jar: MadeCookies;
let texts: Map<string, string>;

beforeEach(() => {
  jar = new MadeCookies();
  texts = new Map();
});

function storage(mirror = false): CookieSessionStorage {
  const store = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
    removeItem: (key: string) => void texts.delete(key),
  };
  return new CookieSessionStorage({ mirror, jar, store, secure: true });
}

const count = () => jar.cookie.split("; ").filter((pair) => pair !== "").length;

test("a long value comes back whole, and a shorter one leaves nothing of it", () => {
  storage().setItem(KEY, LONG);
  expect(count()).toBeGreaterThan(5);
  expect(storage().getItem(KEY)).toBe(LONG);
  storage().setItem(KEY, "short");
  expect([storage().getItem(KEY), count()]).toEqual(["short", 1]);
});

test("a value with lost cookies is none, and they are cleared away", () => {
  storage().setItem(KEY, LONG);
  const last = jar.cookie.split("; ").at(-1)?.split("=")[0];
  // Without the last chunk the joined text has no end mark, so the rest must not pass for a whole
  // value.
  jar.cookie = `${last}=; max-age=0`;
  expect(storage().getItem(KEY)).toBeNull();
  expect(count()).toBe(0);
});

test("the mirror brings lost cookies back, but no session that was signed out", () => {
  storage(true).setItem(KEY, "kept");
  jar = new MadeCookies();
  expect(storage(true).getItem(KEY)).toBe("kept");
  expect(count()).toBe(1);
  storage(true).removeItem(KEY);
  // The removal mark in the jar has to win over this copy, which is erased as well.
  texts.set(KEY, "older copy");
  expect(storage(true).getItem(KEY)).toBeNull();
  expect(texts.size).toBe(0);
  storage(true).setItem(KEY, "new");
  expect([storage(true).getItem(KEY), count()]).toEqual(["new", 1]);
});
