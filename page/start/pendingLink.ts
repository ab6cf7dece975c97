// The link that the application was opened with, until somebody is signed in who can follow it.
import { localStash } from "../platform/localStash.ts";

/** The codes in such links are good for minutes or days; who comes back later has forgotten them. */
const KEPT_MS = 60 * 60_000;

export const pendingLink = localStash("quillomarn:join:url", KEPT_MS);
