import "../../../test/made/pageGlobals.ts";
import { expect, it } from "vitest";
import { pressesIn } from "../../../test/made/said.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { ProfileHandle } from "../../model/account/profileHandle.ts";
import { ProfileChoice } from "./profileChoice.ts";

it("reads the choice of whoever signs in while another one's is sent", async () => {
  let account = "ann";
  const call: CallBackend = async (_, args) => {
    if ("p_all" in args) {
      account = "ben";
      choice.shown();
    }
    return { data: true, problem: null };
  };
  const nothing = () => {};
  const choice = new ProfileChoice(
    {
      ...{ call, account: () => account, name: () => "", inFlotilla: () => false, blockedCount: async () => 0 },
      ...{ openProfile: nothing, editProfile: nothing, openBlocked: nothing },
      handle: new ProfileHandle(() => account, call),
    },
    nothing,
  );
  choice.shown();
  await expect.poll(() => choice.state).toBe("ready");
  pressesIn(choice.template())[1]?.();
  expect(account).toBe("ben");
  expect(choice.state).toBe("reading");
  await expect.poll(() => choice.state).toBe("ready");
});
