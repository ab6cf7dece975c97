/*
 * Drives the core through its public surface: `create` builds one from options, a restart record
 * and a host, `step` feeds it an input, and the returned output or `snapshot` is checked. The host
 * is an in-memory fake, so writes can be counted or refused. State builds up across steps of one
 * core, so the order of inputs within a test matters, while a fresh core and host keep tests
 * apart.
 */
import { afterEach, expect, test } from "vitest";
import { useCoreLang } from "../../i18n/coreLangs.ts";
import type { CoreHost } from "../context.ts";
import type { CoreInput } from "../input.ts";
import { create, version } from "./idleWatchCore.ts";

// `useCoreLang` takes no core, so its setting outlives the one that changed it; the reset stops
// "de" from reaching later tests.
afterEach(() => {
  useCoreLang("en");
});

function host(refuses = false) {
  const store = new Map<string, string>();
  const writes: string[] = [];
  const made: CoreHost = {
    kvGet: (key) => store.get(key),
    kvPut: (key, value) => {
      // Recorded before the refusal check, so `writes` lists attempts, while `store` holds only
      // accepted strings.
      writes.push(key);
      if (refuses) return false;
      if (typeof value === "string") store.set(key, value);
      return true;
    },
    // A new `Uint8Array` is all zeros, which keeps runs repeatable.
    random: (count) => new Uint8Array(count),
  };
  return { store, writes, made };
}

/**
 * Both readings move together: `at(50)` gives `m` 50 and a `t` 50 above the base.
 */
const at = (m: number) => ({ t: 1_750_000_000_000 + m, m });
const command = (type: string, fields: object, m = 1): CoreInput => ({
  kind: "command",
  cmd: { type, ...fields },
  ...at(m),
});

test("a new core starts from nothing, and malformed restart records do not harm it", () => {
  const { made } = host();
  expect(create({}, null, made).snapshot()).toMatchObject({ version, stepCount: 0, lastInputKind: null, lang: "en" });
  // Each field has the wrong type; the string "5" must give a `stepCount` of 0, not be converted
  // to 5.
  const broken = {
    stepCount: "5",
    vesselRuns: 1,
    lang: 7,
    voice: {},
    instruments: [],
    position: "x",
    lastInputKind: 2,
  };
  expect(create({ version: "" }, broken, made).snapshot()).toMatchObject({ version, stepCount: 0, vesselRuns: null });
  expect(create({ version: "9" }, "text", made).snapshot().version).toBe("9");
});

test("an input without a clock is counted and logged, and asks for no wake", () => {
  const { made } = host();
  const core = create({}, null, made);
  core.step({ kind: "wake", ...at(50) });
  const out = core.step({ kind: "host", event: "storage-kept" });
  // The second input has no `m`, so the reading of 50 from the wake before it must survive.
  expect(out.state).toMatchObject({ stepCount: 2, lastInputKind: "host", lastMonotonicMs: 50 });
  expect(out.log).toEqual([{ kind: "host-storage-kept", event: "storage-kept" }]);
  expect(out).toMatchObject({ wakeAt: null, watchLine: "", persist: false });
});

test("a core has all its parts", () => {
  const { log } = create({}, null, host().made).step({ kind: "wake", ...at(1) });
  expect(log.filter(({ kind }) => kind === "parts-missing")).toEqual([]);
});

test("a change of language is kept durably, once", () => {
  const core = create({}, null, host().made);
  expect(core.step(command("i18n.lang", { lang: "de", voice: "fr-CA" })).persist).toBe("durable");
  // The same command again changes nothing, so there is nothing to persist.
  expect(core.step(command("i18n.lang", { lang: "de", voice: "fr-CA" })).persist).toBe(false);
  expect(core.snapshot()).toMatchObject({ lang: "de", voice: "fr-CA" });
});

test("a fix without a satellite time sets the clock by its own", () => {
  const core = create({}, null, host().made);
  const { t } = at(1);
  const { state } = core.step({ kind: "fix", source: "gps", fixTime: t - 300, gpsTime: null, ...at(1) });
  // `fixTime` is 300 below `t`, yet `gpsTime` is expected to equal `t`: the input's own reading
  // wins.
  expect(state.observationClock).toEqual({ gpsTime: t, uncertaintyMs: 1000, at: t });
});

test("a wake that a debugging page asks for is rounded up", () => {
  const core = create({}, null, host().made);
  // Rounding 1000.2 down to 1000 would wake before the requested time.
  expect(core.step(command("watch-core.debug-wake", { wakeAt: 1000.2 })).wakeAt).toBe(1001);
});

test("what the host runs is written when it changed, and again after a refusal", () => {
  const power = (running: unknown, m: number): CoreInput => ({ kind: "power", front: true, running, ...at(m) });
  const kept = host();
  const core = create({}, null, kept.made);
  // `entries()` supplies the index as `m`, from 0 to 3. The repeated record and the malformed "no
  // record" add no write, leaving two.
  for (const [m, running] of [{ gps: 1 }, { gps: 1 }, { gps: 2 }, "no record"].entries()) core.step(power(running, m));
  expect(kept.writes).toEqual(["service.running", "service.running"]);
  expect(kept.store.get("service.running")).toBe('{"gps":2}');

  const refusing = host(true);
  const refused = create({}, null, refusing.made);
  // The record is the same both times, so a second row shows that a refused write is not
  // remembered as done.
  const rows = [1, 2].flatMap((m) => refused.step(power({ gps: 1 }, m)).log.map(({ kind }) => kind));
  expect(rows.filter((kind) => kind === "running-record-refused")).toHaveLength(2);
});
