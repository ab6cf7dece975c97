// Two phones and a laptop in one crew, over the boat's network alone.
import "../made/pageGlobals.ts";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { NodeTimers } from "../../node/nodeTimers.ts";
import { webMono } from "../../node/webMono.ts";
import type { CrewDevice } from "../../scripts/crewDevice.ts";
import { LocalCrew } from "../../scripts/localCrew.ts";
import { buildPhoneScripts } from "../../scripts/phoneScripts.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { Phone } from "../../standin/phone/phone.ts";
import { type PhonePrograms, phonePrograms } from "../../standin/phone/phoneEngine.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { until } from "../service/runningService.ts";

/**
 * Each wait may take this long, but the whole test has 300 s: five waits that run to their end use
 * that up.
 */
const JOIN_MS = 60_000;

/** The engine of a phone is gone, with all that it had not stored, in the step that first sounds a siren. */
function endingAtTheSiren(programs: PhonePrograms, ended: () => void): PhonePrograms {
  // Shared by all engines made from these programs, so only one of them dies and its successor may
  // sound the siren.
  let isFirst = true;
  return {
    ...programs,
    loop: (io, ...told) => {
      let isGone = false;
      // The flag is read before the call, so that a dead engine's loop is not run again, and after
      // it, because output may have set it meanwhile.
      const alive = <Answer>(call: () => Answer): Answer => {
        const answer = isGone ? undefined : call();
        if (isGone) throw new Error("the engine was killed");
        return answer as Answer;
      };
      const output: typeof io.output = (text, ...news) => {
        // Once an engine has died, isFirst is false and the text is no longer parsed. The siren's
        // text itself is not passed on to the phone.
        isGone = isFirst && JSON.parse(text).sound?.tone === "siren";
        if (!isGone) return io.output(text, ...news);
        isFirst = false;
        ended();
        throw new Error("the engine was killed");
      };
      const loop = programs.loop({ ...io, output }, ...told);
      return {
        drain: (raws, flags) => alive(() => loop.drain(raws, flags)),
        carry: () => alive(() => loop.carry()),
        failed: () => alive(() => loop.failed()),
      };
    },
  };
}

let crew: LocalCrew;
let laptop: CrewDevice;
let phones: readonly Phone[];
/**
 * Counted by the callback in beforeAll and read in the test, to tell that the kill really took
 * place.
 */
let endings = 0;

beforeAll(async () => {
  const folder = madeFolder();
  crew = await LocalCrew.start({ folder, names: ["laptop"] });
  laptop = crew.devices.get("laptop") as CrewDevice;
  const programs = phonePrograms(await buildPhoneScripts());
  const sick = endingAtTheSiren(programs, () => {
    endings += 1;
  });
  // The number names the phone's folder and ends its address; only phone 9 gets the programs whose
  // engine dies.
  phones = [8, 9].map((n) => {
    const own = join(folder, `phone${n}`);
    mkdirSync(own);
    return new Phone({
      ...{ programs: n === 9 ? sick : programs, folder: own },
      ...{ timers: new NodeTimers(), clock: { now: Date.now, mono: webMono } },
      // Swaps the digits that end the laptop's address for 8 or 9, so the rest of the address
      // stays the same for all three.
      addresses: () => [laptop.options.address.replace(/\d+$/, String(n))],
      place: () => crew.boat.boat.at(Date.now()),
      say: () => {},
    });
  });
}, 240_000);

afterAll(async () => {
  for (const phone of phones) phone.close();
  await crew.close();
});

/**
 * A cast alone: nothing checks the state, so fields that may not be there yet are read with care.
 */
const stateOf = (phone: Phone) => phone.state as unknown as WatchState;
const command = (phone: Phone, type: string, more: object = {}) =>
  phone.pageInput({ kind: "command", cmd: { type, ...more } });

// One long story in which each stage needs the one before: crew, positions, anchor, sirens,
// Silence, Raise, and then an anchor from a full phone.
test("each takes the others' positions and the anchor, all sound, and Silence and Raise on one reach them, also once it is full", {
  timeout: 300_000,
}, async () => {
  await crew.type("relay off");
  await crew.type("laptop start Wild Duck");
  await until(() => laptop.crew?.crew?.vessel != null, "a crew", JOIN_MS);
  for (const phone of phones) {
    // Taken before the invitation. Without it, the second phone could be given the first one's
    // code, if that is still shown.
    const last = laptop.crew?.pairing.attempt;
    await crew.type("laptop invite");
    const pairing = () => laptop.crew?.pairing;
    await until(() => pairing()?.code != null && pairing()?.attempt !== last, "a code", JOIN_MS);
    command(phone, "crew.join", { code: pairing()?.code });
    // The next invitation waits until this phone sees a live member.
    await until(() => stateOf(phone).crew?.members.some(({ live }) => live) === true, "a phone is aboard", JOIN_MS);
  }
  // The laptop has no place of its own: it tells the boat's, from her instruments.
  const placesOf = (view: WatchState["crew"]) => view?.members.filter(({ fix }) => fix !== null).length;
  // Laptop first: it counts both phones, and each phone counts the other, hence "2,1,1". A device
  // without a crew gives undefined, which join turns into an empty place.
  const places = () => [laptop.crew, ...phones.map((phone) => stateOf(phone).crew)].map(placesOf).join();
  // A wait that fails tells the last counts too, which show whose view lacks a position.
  await until(() => places() === "2,1,1", "the phones' positions", JOIN_MS).catch((error) => {
    throw new Error(`${error.message}, but ${places()}`);
  });
  await until(() => phones.every((phone) => stateOf(phone).instruments?.depth !== undefined), "her depth", JOIN_MS);

  await crew.type("laptop drop 30");
  await until(() => phones.every((phone) => stateOf(phone).drag?.radius === 30), "the anchor", JOIN_MS);
  const watch = { title: "", body: "", anchor: true, grounding: false, sounder: false, source: null, sourceKey: null };
  for (const phone of phones) {
    command(phone, "anchor.alarm", { on: true });
    // Null means that the phone does not refuse the watch.
    expect(phone.arm(watch)).toBeNull();
    phone.command("lock");
  }
  await crew.type("drag 6");
  // Three answers, the phones' sirens and the laptop's drag state. Every one must be true for the
  // alarm, and none for the quiet after it.
  const dragging = () => phones.map(({ sounds }) => sounds === "siren").concat(laptop.state?.drag?.dragging === true);
  await until(() => dragging().every(Boolean), "all sirens", JOIN_MS);
  // Without this, a siren from an engine that was never killed would pass as well.
  expect(endings).toBe(1);
  // Pressed at once, it would not count for a siren that began a moment later.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  phones[0]?.command("silence");
  await until(() => !dragging().some(Boolean), "quiet everywhere", JOIN_MS);
  // Silence came from the first phone and Raise comes from the second, so both are shown to send
  // commands to the others.
  phones[1]?.command("raise");
  const watching = () => phones.map(({ isWatching }) => isWatching).concat(laptop.state?.drag?.anchor != null);
  await until(() => !watching().some(Boolean), "no watch", JOIN_MS);
  const sounding = () => phones.map(({ sounds }) => sounds);
  // The other phone, whose alarm was on, tells the end by a chime.
  expect(sounding()).not.toContain("siren");
  await until(() => !sounding().some(Boolean), "the end of the chime", JOIN_MS);

  const [full] = phones as [Phone];
  full.command("full");
  // A radius other than the 30 m of before, so that the laptop cannot meet the wait with what it
  // knew of the first anchor.
  command(full, "anchor.drop", { ...crew.boat.boat.at(Date.now()), radius: 45 });
  await until(() => laptop.state?.drag?.radius === 45, "the anchor of a full phone", JOIN_MS);
  command(full, "anchor.raise");
  await until(() => laptop.state?.drag?.anchor == null, "the end of that anchor", JOIN_MS);
});
