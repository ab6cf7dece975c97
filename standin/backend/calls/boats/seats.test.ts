/*
 * These tests put calls to a made backend as two accounts, ann and ben, and check who gets a seat,
 * who owns the boat, who gets a relay ticket and which crews count as ended. Each test makes a
 * backend of its own, so boat v1 starts without owner or seats. Within a test the order of calls
 * matters, as each claim builds on the seats and proofs left by those before. The last test lets
 * classes of the watch core write the requests themselves and feeds them the backend's real
 * answers.
 */
import { expect, it } from "vitest";
import { fromB64url } from "../../../../src/bytes.ts";
import { CrewEnds } from "../../../../src/watch/crew/joining/crewEnds.ts";
import { CrewPeopleTeller } from "../../../../src/watch/crew/joining/peopleTeller.ts";
import { CrewSeatReader } from "../../../../src/watch/crew/joining/seatReader.ts";
import type { HttpRequest } from "../../../../src/watch/request.ts";
import { madeBackend } from "../../../../test/made/madeBackend.ts";
import { madeCrewDoc, written, wrote } from "../../../../test/made/madeCrewDoc.ts";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { readBoatTicket } from "../../relay/boatTickets.ts";

/**
 * Claims are made as a guest unless captain is merged in after this.
 */
const boat = { p_vessel: "v1", p_name: "Wild Duck", p_captain: false };
const captain = { p_captain: true };
const [phone, tablet] = [{ p_device: "0a0a0a0a0a0a" }, { p_device: "0b0b0b0b0b0b" }];
/**
 * Two keys of the crew, one after the other. The backend accepts only 64 hex digits as a proof and
 * 12 as a device.
 */
const [first, second] = [{ p_proof: "1".repeat(64) }, { p_proof: "2".repeat(64) }];

it("gives a seat to who has the crew's proof; a device aboard brings the next one, and each device of her owner", async () => {
  const { ann, ben } = await madeBackend();
  // Later objects override earlier ones, so captain wins over the p_captain in boat.
  const claim = async (who: typeof ann, ...args: readonly object[]) =>
    (await who.rpc("claim_boat", Object.assign({}, boat, ...args))).body;
  const [laptop, third] = [{ p_device: "0c0c0c0c0c0c" }, { p_proof: "3".repeat(64) }];
  // Ann claims as captain and so becomes the owner, on which her last claim below rests.
  expect(await claim(ann, phone, first, captain)).toBe(true);
  // Ben's tablet is refused with a proof that the boat does not know, and let in with the one Ann
  // brought.
  expect([await claim(ben, tablet, second), await claim(ben, tablet, first)]).toEqual([false, true]);
  // Now that the tablet has a seat, it may bring the second proof. From then on the first one, now
  // old, lets no new device in.
  expect([await claim(ben, tablet, second), await claim(ben, laptop, first)]).toEqual([true, false]);
  // Ann gets her seat with a proof that nobody brought before, because she owns the boat.
  expect([await claim(ben, laptop, second), await claim(ann, laptop, third)]).toEqual([true, true]);
});

it("gives a boat to her captain, also where a guest was heard first or has left since", async () => {
  const { backend, ann, ben } = await madeBackend();
  const claim = async (who: typeof ann, ...args: readonly object[]) => {
    const { body } = await who.rpc("claim_boat", Object.assign({}, boat, ...args));
    // Read straight from the table, as the answer to a claim does not tell the owner. There is
    // just one boat, so no condition is needed.
    return [body, backend.perform(({ db }) => db.get("SELECT owner FROM boats"))];
  };
  const owned = (account: string | null) => [true, { owner: account }];
  expect(await claim(ben, tablet, first)).toEqual(owned(null));
  // Bringing a newer proof does not make a guest the owner either.
  expect(await claim(ben, tablet, second)).toEqual(owned(null));
  await ben.rpc("release_boat", { p_vessel: "v1", ...tablet });
  // Ann comes with the older proof and after the guest has left, and still becomes the owner,
  // because the boat had none.
  expect(await claim(ann, phone, first, captain)).toEqual(owned(ann.id));
  // A guest's later claim leaves the owner as she is.
  expect(await claim(ben, tablet, first)).toEqual(owned(ann.id));
});

it("tells a device whose its seat is", async () => {
  const { ann, ben } = await madeBackend();
  const seat = async (who: typeof ann) =>
    (await who.rpc("crew_device_seat", { p_vessel: "v1", ...phone, ...first })).body;
  expect(await seat(ann)).toBe("none");
  await ann.rpc("claim_boat", { ...boat, ...phone, ...first });
  // Both ask about the same phone with the same proof, so only the account makes the difference.
  expect([await seat(ann), await seat(ben)]).toEqual(["mine", "other"]);
  // Ben cannot give up a seat that is Ann's, as the next line shows.
  await ben.rpc("release_boat", { p_vessel: "v1", ...phone });
  expect(await seat(ann)).toBe("mine");
  // After her own release the phone stays without a seat, although it still sends a valid proof:
  // asking does not bring it back aboard.
  await ann.rpc("release_boat", { p_vessel: "v1", ...phone });
  expect(await seat(ann)).toBe("none");
});

it("gives tickets for the boat's topic to her crew alone", async () => {
  const { backend, ann, ben } = await madeBackend();
  await ann.rpc("claim_boat", { ...boat, ...phone, ...first });
  // Both requests are under way at once and are awaited further down.
  const [given, refused] = [ann, ben].map((who) => who.rpc("relay_ticket", { p_topic: "boat-v1" }));
  // Read with the secret of the same name that relay_ticket signs with; under another name the
  // ticket could not be read.
  const ticket = readBoatTicket(
    fromB64url((await given)?.body),
    backend.accounts.ownSecret("boat tickets"),
    Date.now(),
  );
  // toMatchObject lets the ticket's end time be there without being compared.
  expect([ticket, (await refused)?.status]).toMatchObject([{ vessel: "v1", account: ann.id }, 403]);
});

it("remembers the crews that ended, also for who is not signed in", async () => {
  const { ann, nobody } = await madeBackend();
  // 43 characters, the length that the backend demands of such a token.
  const args = { p_token: "t".repeat(43) };
  const ended = async () => (await nobody.rpc("crew_ended", args)).body;
  // Anybody may ask whether a crew ended, but ending one takes an account.
  expect([await ended(), (await nobody.rpc("end_crew", args)).status]).toEqual([false, 401]);
  // The second time the token is there already, which must not be an error: a device may repeat
  // its report.
  for (const _ of [1, 2]) expect((await ann.rpc("end_crew", args)).status).toBe(200);
  expect(await ended()).toBe(true);
});

it("understands the watch core's own questions", async () => {
  const { backend, ann, ben } = await madeBackend();
  const c = new MadeStep();
  c.t = Date.now();
  const session = { accessToken: ann.token, refreshToken: "", expiresAt: c.t + 3_600_000 };
  const access = { url: backend.origin, anonKey: backend.accounts.key };
  const transport = { server: { session, backend: access, online: true, joined: true } };
  /** The backend's answers to what was asked, as a host gives them. */
  const answers = () =>
    Promise.all(
      (c.requests.splice(0) as HttpRequest[]).map(async ({ id, url, method = "", headers = {}, body = "" }) => {
        // fetch does not throw on a refusal, so a status such as 403 reaches the classes as an
        // answer too.
        const answer = await fetch(url, { method, headers, body });
        return { kind: "fetched", id, ok: answer.ok, status: answer.status, body: await answer.text() };
      }),
    );

  await ann.rpc("claim_boat", { ...boat, ...phone, ...first });
  const crew = { crewId: "c1", vesselId: "v1", boatProof: first.p_proof, isAnchored: false, hearsOwner: () => false };
  // The reader works in two steps: without an answer it puts its question, and with one it tells
  // whose seat it is.
  const seats = new CrewSeatReader(phone.p_device, transport);
  seats.step(c, crew, null);
  expect((await answers()).map((answer) => seats.step(c, crew, answer))).toEqual(["mine"]);

  // Ben is aboard, and was taken off as their devices have it.
  await ben.rpc("claim_boat", { ...boat, ...tablet, ...first });
  const people = new CrewPeopleTeller(phone.p_device, transport, () => ({
    ...{ boatHeardM: () => c.m, keyToPass: () => ({ doc: {}, proofs: {} }) },
  }));
  // The document is built up by rising stamps, 10, 11 and then the present time, so Ben's removal
  // is the latest word on him.
  const signedIn = wrote(madeCrewDoc("ann", "ben"), "ben", { account: ben.id }, 10);
  const aboard = written(signedIn, { t: "captain-settings", values: { vesselId: "v1" } }, 11, "ann");
  const doc = written(aboard, { t: "member", id: "ben", status: "removed" }, c.t, "ann");
  // Told under the second proof, though the phone claimed with the first: a crew's key changes
  // when somebody is taken off.
  people.step(c, doc, second.p_proof, null);
  expect((await answers()).map(({ status }) => status)).toEqual([200]);
  // Ben had a seat by his claim above. The 200 alone would not show that the removal took effect;
  // the refused ticket does.
  expect((await ben.rpc("relay_ticket", { p_topic: "boat-v1" })).status).toBe(403);

  const ends = new CrewEnds(c, transport);
  const tokens = { end: "e".repeat(43), removed: "r".repeat(43) };
  // Only the first of the two tokens is reported as ended.
  ends.ended(c, [tokens.end]);
  ends.step(c, null, null);
  for (const answer of await answers()) ends.step(c, null, answer);
  // With that report answered, the class is now given both tokens to ask about.
  ends.step(c, tokens, null);
  for (const answer of await answers()) ends.step(c, tokens, answer);
  // The others could have given it a newer key.
  ends.step(c.pass(60_000), tokens, null);
  // A minute later it asks again. One token is known as ended and the other is not, so one answer
  // gives "ended" and the other null.
  expect((await answers()).map((answer) => ends.step(c, tokens, answer))).toEqual(["ended", null]);
});
