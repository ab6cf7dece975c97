// The page that invites lead to: it keeps the link and opens the application, which may have to sign in first.
import { pendingLink } from "./pendingLink.ts";

pendingLink.stash(location.hash, null);
location.replace(`./${location.hash}`);
