// Two boats that share no crew: one rings the other out of their flotilla, and a friend is called wherever he is.
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { addSamplePhoto } from "../../standin/backend/samples/samplePhoto.ts";
import { knownBoat } from "./accountPage.ts";
import { SLOW_MS } from "./builtPage.ts";
import { inFlotillas, sendFlotilla, TOGETHER } from "./flotillaPage.ts";
import { servedApplication } from "./servedApplication.ts";
import { followVoices, heard, VOICE_ARGS } from "./voices.ts";

// Without a chart the pages leave the machine to the calls.
const served = servedApplication({ args: ["--disable-3d-apis", ...VOICE_ARGS], isCharted: false });

/**
 * Text has to match the whole label here, so "Call" does not find "Call Wild Duck on Quillomarn".
 * Patterns match as they are written. Of several matches the first is taken.
 */
const button = (page: Page, name: string | RegExp) =>
  page.getByRole("button", { name, exact: typeof name === "string" }).first();

async function boat(who: "account" | "second", name: string): Promise<Page> {
  const page = await inFlotillas(served, who, name);
  // The context comes ready-made with the page, so the permissions are added to it afterwards, but
  // before any call needs the microphone.
  await page.context().grantPermissions(["geolocation", "microphone"]);
  await followVoices(page);
  await knownBoat(served.application, "seats", name.toLowerCase());
  return page;
}

/** Answers, until both have heard the other; then the caller hangs up. */
async function talk(caller: Page, called: Page): Promise<void> {
  // Needs a call that already rings at the called one. It ends when the dialog is gone on both
  // pages, so another call can follow at once.
  await button(called, "Answer").click();
  for (const page of [caller, called]) await expect.poll(() => heard(page), { timeout: 2 * SLOW_MS }).toBe(1);
  await button(caller, "Hang up").click();
  for (const page of [caller, called]) {
    await page.getByRole("dialog", { name: "Call" }).waitFor({ state: "detached" });
  }
}

test(
  "a live boat of the flotilla is rung, and so is a friend",
  async () => {
    const { account, second, backend } = served.application;
    // Makes the two friends directly in the database, as an accepted request from the first
    // account to the second. The mail addresses narrow all pairs of accounts to this one.
    backend.db.run(
      `INSERT INTO friendships (requester_id, addressee_id, status)
        SELECT one.id, other.id, 'accepted' FROM accounts one, accounts other
        WHERE one.email = :account AND other.email = :second`,
      { account: account.email, second: second.email },
    );
    // Gives Ben a portrait, which the second half of the test waits for in Ann's call dialog.
    backend.perform((asked) => {
      const ben = asked.db.get<{ id: string }>("SELECT id FROM accounts WHERE email = :email", second);
      addSamplePhoto(asked, { author: ben?.id ?? "", kind: "person", seed: 1 });
    });
    const [ann, ben] = [await boat("account", "Wild Duck"), await boat("second", "Gannet")];
    await sendFlotilla(ann, "New flotilla name", TOGETHER, "Create");
    await button(ann, "Invite").click();
    // The code is read while the dialog is open, as "Done" comes next.
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    await button(ann, "Done").click();
    await knownBoat(served.application, "boat_live", "wild duck");
    await sendFlotilla(ben, "Join code", code, "Join");
    await button(ben, "Call Wild Duck on Quillomarn").click();
    await button(ann, "Answer").waitFor();
    // He hangs up before she answers, so that she has a call to return.
    await button(ben, "Hang up").click();
    // The pattern leaves open which name stands between the two words.
    await button(ann, /^Call .* back$/).click();
    // Ann returned the call, so she is the caller here: Ben answers and she hangs up.
    await talk(ann, ben);

    // Her list has him by now, though she did nothing.
    await button(ann, /Ben Bower/).click();
    await button(ann, "Call").click();
    // The picture is in the dialog only if Ben's portrait came along with the friend.
    await ann.getByRole("dialog", { name: "Call" }).locator(".qm-face img").waitFor();
    // Each must again hear exactly one voice, so nothing of the first talk may still be counted.
    await talk(ann, ben);
  },
  20 * SLOW_MS,
);
