/*
 * Builds a ProfileChoice over a stubbed backend call, presses the buttons found in its template
 * and watches its state. The reads settle asynchronously, so the expectations on them poll. The
 * first case changes the account while a save is under way; the second lets a read fail and then
 * retries it.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { pressesIn, said } from "../../../test/made/said.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { BackendError } from "../../backend/backendError.ts";
import { ProfileHandle } from "../../model/account/profileHandle.ts";
import { ProfileChoice } from "./profileChoice.ts";

function made(call: CallBackend, account: () => string): ProfileChoice {
  const nothing = () => {};
  return new ProfileChoice(
    {
      ...{ call, account, name: () => "", inFlotilla: () => false, blockedCount: async () => 0 },
      ...{ openProfile: nothing, editProfile: nothing, openBlocked: nothing },
      handle: new ProfileHandle(account, call),
    },
    nothing,
  );
}

it("reads the choice of whoever signs in while another one's is sent", async () => {
  let account = "ann";
  const call: CallBackend = async (_, args) => {
    // A save carries `p_all` and a read does not, so the account changes while the save runs.
    // shown() then forgets the old value, but starts no read while the status is busy.
    if ("p_all" in args) {
      account = "ben";
      choice.shown();
    }
    return { data: true, problem: null };
  };
  const choice = made(call, () => account);
  choice.shown();
  await expect.poll(() => choice.state).toBe("ready");
  pressesIn(choice.template())[1]?.();
  expect(account).toBe("ben");
  expect(choice.state).toBe("reading");
  await expect.poll(() => choice.state).toBe("ready");
});

it("says that the choice could not be read, and reads it again", async () => {
  let problem: BackendError | null = new BackendError("offline");
  const choice = made(
    async () => ({ data: true, problem }),
    () => "ann",
  );
  choice.shown();
  await expect.poll(() => said(choice.template())).toContain("Could not read your sharing. Retry");
  problem = null;
  // The two choices come first among the presses, so index 2 is Retry.
  pressesIn(choice.template())[2]?.();
  await expect.poll(() => choice.state).toBe("ready");
});
