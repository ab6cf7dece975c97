// Joins the watch core to the account: it learns where the backend is, and has the page's sign-in.
import { backendClient } from "../../backend/backendClient.ts";
import { backendSettings } from "../../backend/buildSettings.ts";
import { CoreSignIn } from "../../model/account/coreSignIn.ts";
import type { PageParts } from "../pageParts.ts";

export function joinCoreSession({ watch: { core } }: PageParts): void {
  const { url, key: anonKey } = backendSettings;
  const tell = () => core.command({ type: "crew.backend", url, anonKey });
  tell();
  // What is said while another tab watches is dropped.
  core.onStanding(({ state }) => {
    if (state === "running") tell();
  });
  new CoreSignIn(core, backendClient).start();
}
