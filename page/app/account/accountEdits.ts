// The user's own changes of name, words and contacts, from whichever page they are made.
import { backendClient } from "../../backend/backendClient.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { ProfileEdits } from "../../model/account/profileEdits.ts";
import { ProfileHandle } from "../../model/account/profileHandle.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";

export const accountEdits = new ProfileEdits({
  ...{ account: accountStore, client: backendClient, texts: deviceTexts },
  online: () => navigator.onLine,
});

export const profileHandle = new ProfileHandle(() => accountStore.snapshot.user?.id ?? null);
