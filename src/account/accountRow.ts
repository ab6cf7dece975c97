// Who is signed in, as the way to the account's page names it.
import { t } from "../i18n/index.ts";

export interface AccountRowFacts {
  /** Null: nobody is signed in. */
  readonly user: { readonly email: string | null } | null;
  readonly displayName: string | null | undefined;
  /** The crew's server takes this sign-in no more. */
  readonly isRefused: boolean;
}

export function accountRowWords({ user, displayName, isRefused }: AccountRowFacts): string {
  if (!user || isRefused) return t("account.signIn");
  return displayName?.trim() || user.email || t("account.title");
}
