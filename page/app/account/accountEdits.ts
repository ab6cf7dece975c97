// The user's own changes of name, words and contacts, from whichever page they are made.
import { openKvStore, STRICT_DURABILITY } from "../../../storage/database.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { ProfileEdits } from "../../model/account/profileEdits.ts";
import { ProfileHandle } from "../../model/account/profileHandle.ts";
import { deviceTexts } from "../../platform/deviceTexts.ts";
import { aloneAs } from "../../run/oneTab.ts";

/**
 * One instance serves every importer, so the editors and the list of unsent writes see the same
 * waiting edits.
 */
export const accountEdits = new ProfileEdits({
  ...{ account: accountStore, client: backendClient, texts: deviceTexts },
  kv: openKvStore("quillomarn-profile-edits", globalThis.indexedDB, STRICT_DURABILITY.durability),
  alone: aloneAs("quillomarn-profile-edits"),
  // Asked at each call, since the connection comes and goes; true means there is a network, not
  // that the backend answers.
  online: () => navigator.onLine,
});

/**
 * The id is read when asked for, and is null while nobody is signed in.
 */
export const profileHandle = new ProfileHandle(() => accountStore.snapshot.user?.id ?? null);
