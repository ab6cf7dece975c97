// What is wrong between the page and the backend, in words.
import { t } from "../../src/i18n/index.ts";
import type { BackendError } from "./backendError.ts";

export type ProblemKind = "network" | "auth" | "server";

const SIGN_IN_CODE = /^PGRST30\d$/;

export function problemKind({ status, code, isTransport }: BackendError): ProblemKind {
  if (status === 401 || SIGN_IN_CODE.test(code)) return "auth";
  return isTransport ? "network" : "server";
}

/** `own`: the backend's own words may be shown where it has any. */
export function problemWords(
  problem: BackendError,
  fallback = t("social.error.refusedPlain"),
  { own = false } = {},
): string {
  const kind = problemKind(problem);
  if (kind === "network") return t("social.error.offline");
  if (kind === "auth") return t("social.error.signInAgain");
  return (own && problem.message) || fallback;
}
