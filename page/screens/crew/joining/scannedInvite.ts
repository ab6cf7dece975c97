// Reads a text that was scanned, pasted or typed as an invite to a crew.
import { t } from "../../../../src/i18n/index.ts";
import { type CrewInvite, decodeCrewInvite } from "../../../../src/watch/crew/joining/inviteCode.ts";
import { readProductLink } from "../../../elements/productLinks.ts";

export type ScannedInvite =
  | { readonly code: string; readonly invite: CrewInvite }
  /** In words. */
  | { readonly problem: string };

/** What a code of ours never has; the address of some other thing does. */
const FOREIGN = /[^0-9A-Za-z$%*+\-./:\s]|^https?:/i;

export function readScannedInvite(text: string): ScannedInvite {
  const link = readProductLink(text);
  if (link ? link.kind !== "crew" : FOREIGN.test(text)) return { problem: t("crew.scan.notQuillomarn") };
  const code = link?.code ?? text;
  try {
    return { code, invite: decodeCrewInvite(code) };
  } catch (error) {
    return { problem: (error instanceof Error && error.message) || t("crew.scan.codeFailed") };
  }
}
