/*
 * Runs `BoatClaim` against a scripted backend, a text store in memory and a clock set by hand.
 * Each test changes the boat, the account, the time or the backend's answers, syncs, and compares
 * the calls that went out with what the claim then says of its seat. Handing the same texts to a
 * second `made` stands for a restart: the new claim knows just what the first one stored.
 */
import { expect, it } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { BoatClaim, type BoatIdentity } from "./boatClaim.ts";

/**
 * Same crew, proof "p" and captain unless `more` says otherwise, so a test names just the field it
 * turns on.
 */
const boat = (vesselId: string, more: Partial<BoatIdentity> = {}): BoatIdentity => ({
  ...{ vesselId, crewId: "c", name: vesselId, proof: "p", captain: true },
  ...more,
});

/**
 * The host's callbacks read `now` and `answers` at each call, so a test can change them between
 * syncs. An answer may be a value or a function of the call's arguments.
 */
function made(texts = new Map<string, string>()) {
  const now = { ms: 0, boat: boat("A") as BoatIdentity | null, account: "ann" as string | null };
  const calls: string[] = [];
  const answers: Record<string, unknown> = { claim_boat: true, release_boat: null };
  const host = {
    account: () => now.account,
    deviceId: () => "d",
    identity: () => now.boat,
    changed: () => {},
    gone: (vesselId: string) => void calls.push(`gone ${vesselId}`),
    call: async (name: string, args: object) => {
      // Keeps the word before the underscore: `claim_boat` for boat A is logged as "claim A".
      calls.push(`${name.split("_")[0]} ${(args as { p_vessel: string }).p_vessel}`);
      const given = answers[name];
      const answer = typeof given === "function" ? given(args) : given;
      // A `BackendError` comes back as `problem` and is not thrown, so these tests cover failures
      // that are returned.
      return answer instanceof BackendError ? { data: null, problem: answer } : { data: answer, problem: null };
    },
  };
  const store = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (k: string, v: string) => void texts.set(k, v),
  };
  const claim = new BoatClaim(host, store, () => now.ms);
  claim.start();
  // Two passes, so that work left over by the first shows too. The splice empties the log, and
  // each result holds just the calls since the one before.
  const sync = async () => {
    await claim.sync();
    await claim.sync();
    return calls.splice(0);
  };
  return { claim, now, answers, sync, texts, calls };
}

it("releases the boat that was left before it claims another, also after a restart, and renews a claim after a while", async () => {
  const first = made();
  // The array is filled from left to right, so `isNew` is read before the first claim goes out.
  expect([first.claim.isNew("A"), await first.sync()]).toEqual([true, ["claim A"]]);
  const { now, answers, sync, claim } = made(first.texts);
  expect(claim.isNew("A")).toBe(false);
  now.boat = boat("B");
  answers.release_boat = new BackendError("offline");
  // One failed release for each pass, and no claim for B: while the release of A is owed, the
  // device holds no seat.
  expect([await sync(), claim.vessel]).toEqual([["release A", "release A"], null]);
  answers.release_boat = null;
  expect([await sync(), claim.vessel]).toEqual([["release A", "claim B"], "B"]);
  now.ms += 600_000;
  expect(await sync()).toEqual(["claim B"]);
});

// The release failed twice and is still owed when A comes back with another proof. Sending it then
// could free a seat just taken, so the claim alone goes out.
it("gives nothing back once it is aboard again: its core may have taken the seat anew", async () => {
  const { now, answers, sync } = made();
  await sync();
  now.boat = null;
  answers.release_boat = new BackendError("offline");
  expect(await sync()).toEqual(["release A", "release A"]);
  now.boat = boat("A", { proof: "q" });
  expect(await sync()).toEqual(["claim A"]);
});

it("gives back the seats of the account's devices that left with it, also after a restart", async () => {
  const first = made();
  await first.sync();
  first.claim.leaveWith(["tablet"]);
  const { now, answers, sync } = made(first.texts);
  const released: unknown[] = [];
  answers.release_boat = ({ p_device }: { readonly p_device: string }) => void released.push(p_device);
  now.boat = null;
  await sync();
  // Sorted because the order of the releases does not matter here, just that both devices are
  // given back, and once.
  expect(released.sort()).toEqual(["d", "tablet"]);
  expect(await sync()).toEqual([]);
});

it("goes on to the next boat when the server refuses to release one: its crew took this device off", async () => {
  const { now, answers, sync, claim } = made();
  await sync();
  now.boat = boat("B");
  // Unlike "offline", which holds the next claim back, this refusal settles the release, and B is
  // claimed in the same sync.
  answers.release_boat = new BackendError("not yours", 403, "42501");
  expect([await sync(), claim.vessel]).toEqual([["release A", "claim B"], "B"]);
});

it("asks ever more rarely for a seat that is refused, and at once when something about the boat changed", async () => {
  const { now, answers, sync, claim } = made();
  answers.claim_boat = "gone";
  expect([await sync(), claim.vessel]).toEqual([["claim A", "gone A"], null]);
  answers.claim_boat = false;
  now.ms = 15_000;
  expect([await sync(), claim.isRefused("A")]).toEqual([["claim A"], true]);
  // It never had one.
  expect(claim.isOut("A")).toBe(false);
  // 29 s after the refusal at 15 s there is still no new question, though 15 s were enough after
  // the first answer. The new name below then brings one without any wait.
  now.ms = 44_000;
  expect(await sync()).toEqual([]);
  now.boat = boat("A", { name: "Gannet" });
  answers.claim_boat = true;
  expect([await sync(), claim.isRefused("A")]).toEqual([["claim A"], false]);
  // Sold while this device is aboard.
  answers.claim_boat = false;
  // The clock has not moved since the claim that succeeded, so it is `doubt` that brings the next
  // one.
  claim.doubt("A");
  expect([await sync(), claim.isRefused("A"), claim.isOut("A")]).toEqual([["claim A"], true, false]);
  // One refusal does not yet put a device out that had a seat; the one repeated 15 s later does.
  now.ms += 15_000;
  expect([await sync(), claim.isOut("A")]).toEqual([["claim A"], true]);
});

it("keeps the boat on the charts when the one who owns her left with the key: the new captain brings the next proof", async () => {
  const first = made();
  first.now.boat = boat("A", { captain: false });
  await first.sync();
  const { now, answers, sync, claim } = made(first.texts);
  const server = { proof: "p", isCaptain: false };
  answers.claim_boat = ({ p_proof, p_captain }: { readonly p_proof: string; readonly p_captain: boolean }) => {
    // "q" passes only after a captain's claim with "p" has set `isCaptain`. The seat can thus be
    // had just by presenting the earlier proof, kept in the texts, before the present one.
    const mayClaim = p_proof === server.proof || server.isCaptain;
    if (mayClaim) Object.assign(server, { proof: p_proof, isCaptain: p_captain });
    return mayClaim;
  };
  now.boat = boat("A", { proof: "q", captain: false });
  expect([await sync(), claim.vessel]).toEqual([["claim A"], null]);
  now.boat = boat("A", { proof: "q" });
  expect([await sync(), claim.vessel]).toEqual([["claim A", "claim A", "claim A"], "A"]);
});

it.each([
  ["and the present one is refused", false, ["claim A", "claim A", "gone A"]],
  ["unless the present one gets the seat", true, ["claim A", "claim A"]],
])("tells that the boat's id is gone where it is for an earlier key of her crew, %s", async (_, answer, expected) => {
  const { now, answers, sync } = made();
  now.account = null;
  await sync();
  now.account = "ann";
  now.boat = boat("A", { proof: "q" });
  // "gone" for the earlier proof "p" is not passed on at once: `gone` is told only when "q" is
  // refused as well.
  answers.claim_boat = ({ p_proof }: { readonly p_proof: string }) => (p_proof === "p" ? "gone" : answer);
  expect(await sync()).toEqual(expected);
});

it("gives everything back before the account is left, and claims again when that failed", async () => {
  const { claim, sync, calls } = made();
  await sync();
  await claim.leaveAccount();
  expect([calls.splice(0), claim.vessel, await sync()]).toEqual([["release A"], null, []]);
  // Leaving the account ends the claiming, as the empty sync above shows, until `start` is called
  // again.
  claim.start();
  expect([await sync(), claim.vessel]).toEqual([["claim A"], "A"]);
});

it("tells the backend the keys before too when it had no seat as the crew's key changed", async () => {
  const first = made();
  first.now.account = null;
  // Two keys go by without an account, so both are still to be told when the third one comes.
  for (const proof of ["p", "q"]) {
    first.now.boat = boat("A", { proof });
    await first.sync();
  }
  const { now, answers, sync } = made(first.texts);
  now.boat = boat("A", { proof: "r" });
  const told: string[] = [];
  let isOnline = false;
  answers.claim_boat = ({ p_proof }: { readonly p_proof: string }) => {
    told.push(p_proof);
    // "p" is accepted while "q" and "r" fail as offline, yet once online just the present key "r"
    // is sent again.
    return isOnline || p_proof === "p" ? true : new BackendError("offline");
  };
  await sync();
  // What was told is not told again: it would bring back whom the crew took off.
  isOnline = true;
  expect([told.splice(0), await sync(), told.splice(0)]).toEqual([["p", "q", "r"], ["claim A"], ["r"]]);
  // Another crew on the same boat leaves this one as it is.
  now.account = "ben";
  now.boat = boat("A", { crewId: "d", proof: "s" });
  await sync();
  expect(told).toEqual(["s"]);
});
