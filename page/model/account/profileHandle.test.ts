/*
 * Sets a profile name through `ProfileHandle` for two people of one made backend, and reads the
 * profile back through `nobody`. Both handles share that backend, so a name that one takes is
 * refused to the other.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { madeCall } from "../../../test/made/madeCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import { ProfileHandle } from "./profileHandle.ts";
import { readPublicProfile } from "./publicProfile.ts";

it("opens the profile for anybody under the chosen name, unless it is for friends alone", async () => {
  const { ann, ben, nobody } = await madeBackend();
  const [anns, bens] = [ann, ben].map((person) => new ProfileHandle(() => person.id, madeCall(person)));
  await anns?.read();
  // Null, not undefined: it was read, and no name is chosen.
  expect(anns?.value).toBeNull();
  // "an" has two letters and fails the pattern before a call is made.
  expect([await anns?.set("an"), await anns?.set("ann-sails"), anns?.value]).toEqual([
    ...[{ ok: false, message: "Use 3 to 30 letters, numbers or hyphens." }, { ok: true }, "ann-sails"],
  ]);
  expect(await bens?.set("ann-sails")).toEqual({ ok: false, message: "That address is taken. Try another." });

  // Its problem carries no known hint, so the words come from `problemWords`.
  const offline = new ProfileHandle(
    () => ann.id,
    async () => ({ data: null, problem: new BackendError("no connection") }),
  );
  expect(await offline.set("ann-sails-on")).toMatchObject({ ok: false, message: expect.stringMatching(/connection/) });

  const seen = async () => readPublicProfile((await nobody.rpc("public_profile", { p_handle: "ann-sails" })).body);
  expect(await seen()).toMatchObject({ name: "Ann", boats: [], trips: [] });
  await ann.rpc("profile_shown", { p_all: false });
  expect(await seen()).toBeNull();
});
