import { expect, test, vi } from "vitest";
import { CREW_COMMANDS, type CrewCommand, type CrewCommandType, readCrewCommand } from "./crewCommand.ts";

const SESSION = { accessToken: "a", refreshToken: "r", expiresAt: 9 };
const SILENCE = { drag: { d: 40 }, weather: [] };
const SPAN = { start: 5, end: 9, gaps: [[6, 7]], vessel: "v" } as const;

/** One command of each type as a page sends it: it must come through as it is. */
const SENT: { readonly [Type in CrewCommandType]: Omit<CrewCommand<Type>, "type"> } = {
  "crew.person-name": { name: "Ann Lee" },
  "crew.device-name": { name: "Bridge" },
  "crew.name-asked": {},
  "crew.contacts": { contacts: { methods: [{ kind: "vhf", value: "DA1234", label: "" }], emergency: null } },
  "crew.device": { kind: "iPad" },
  "crew.track-share": { on: false },
  "crew.from-bow": { fromBow: { drop: null, set: 12.5 } },
  "crew.backend": { url: "https://backend.example", anonKey: "k" },
  "crew.session": { session: SESSION, signedOut: false },
  "crew.refresh-session": {},
  "crew.hello": {},
  "crew.invite": {},
  "crew.join": { code: "ABC" },
  "crew.cancel-pairing": {},
  "crew.replace-refused": { id: "m1" },
  "crew.start": { vesselId: "v", name: "Wild Duck" },
  "crew.leave": {},
  "crew.remove": { id: "m1" },
  "crew.disband": {},
  "crew.make-captain": { id: "m1" },
  "crew.captain-settings": { values: { scope: 5 } },
  "crew.vessel": { id: "v", name: "Wild Duck", values: { loa: 12, draft: null }, at: "2026-01-02" },
  "crew.raise": {},
  "crew.silence": { silence: SILENCE },
  "crew.track": { on: true, start: 5 },
  "crew.track-start": { id: "t1", start: 0 },
  "crew.track-restart": { id: "t1", from: 8, saved: SPAN },
  "crew.history": { to: "m1", b: "{}" },
  "crew.history-seen": { startId: "s", fixes: 3, msgs: 4 },
  "crew.camera-share": { on: true },
  "crew.camera-watch": { to: "m1", id: "s1", camera: "c", offer: "sdp" },
  "crew.camera-unwatch": { to: "m1", id: "s1" },
  "crew.signals-seen": { n: 5 },
  "crew.call-start": { members: ["m1", "m2"] },
  "crew.call-answer": { id: "c1" },
  "crew.call-decline": { id: "c1" },
  "crew.call-hangup": { id: null },
  "crew.call-media": { id: "c1", to: "m1", media: { t: "ice", line: "x" } },
  "crew.call-media-seen": { ids: ["a", "b"] },
  "crew.ring-seen": { id: "c1", answered: true },
};

test("every command comes through as it was sent, without fields of its sender's own", () => {
  expect(Object.keys(SENT).sort()).toEqual(Object.keys(CREW_COMMANDS).sort());
  for (const [type, fields] of Object.entries(SENT)) {
    expect(readCrewCommand({ type, ...fields, extra: 1 })).toEqual({ type, ...fields });
  }
});

test.each([
  ["crew.sink", {}],
  ["toString", {}],
  ["crew.track-share", { on: 1 }],
  ["crew.from-bow", { fromBow: { drop: 3 } }],
  ["crew.from-bow", { fromBow: { drop: 3, set: 1001 } }],
  ["crew.backend", { url: "http://backend.example", anonKey: "k" }],
  ["crew.backend", { url: "http://127.0.0.1:8080", anonKey: "k" }],
  ["crew.join", { code: 7 }],
  ["crew.captain-settings", { values: "scope" }],
  ["crew.vessel", { id: "", name: "Wild Duck", values: {} }],
  ["crew.vessel", { id: "v", name: "Wild Duck", values: { loa: { m: 12 } } }],
  ["crew.silence", { silence: { drag: null, weather: [] } }],
  ["crew.track-start", { id: "t1", start: -1 }],
  ["crew.track-restart", { id: "t1", from: 1.5 }],
  ["crew.history", { to: "m1" }],
  ["crew.camera-watch", { to: "m1", id: "s1", camera: "c" }],
  ["crew.call-media", { id: "c1", to: "m1", media: {} }],
])("%s with %o is dropped", (type, fields) => {
  expect(readCrewCommand({ type, ...fields })).toBeNull();
});

test.each([
  ["crew.person-name", { name: "  Ann \n Lee " }, { name: "Ann Lee" }],
  ["crew.session", { session: { accessToken: "a" }, signedOut: "yes" }, { session: null, signedOut: false }],
  ["crew.start", { vesselId: "" }, { vesselId: null, name: "" }],
  ["crew.track", { on: false, start: "now" }, { on: false }],
  ["crew.track-restart", { id: "t1", from: 8, saved: { ...SPAN, end: 1 } }, { id: "t1", from: 8, saved: null }],
  ["crew.remove", {}, { id: "" }],
  ["crew.call-start", { members: ["m1", 2] }, { members: ["m1"] }],
])("%s is cleaned", (type, sent, read) => {
  expect(readCrewCommand({ type, ...sent })).toEqual({ type, ...read });
});

test("only a build whose relay is on this machine takes a backend there", async () => {
  vi.stubGlobal("__QM_RELAY_URL__", "ws://127.0.0.1:9000/v1");
  vi.resetModules();
  const local = await import("./crewCommand.ts");
  const takes = (url: string) => local.readCrewCommand({ type: "crew.backend", url, anonKey: "k" }) !== null;
  expect(takes("http://127.0.0.1:9000")).toBe(true);
  expect(takes("http://127.0.0.1:9000@elsewhere.example")).toBe(false);
  expect(takes("http://elsewhere.example")).toBe(false);
  vi.unstubAllGlobals();
});
