// Tells when somebody else is signed in, or nobody; and when what was left on the page is nobody's any more.
import { accountStore } from "./accountStore.ts";

export function onOtherAccount(hear: (account: string | null) => void): void {
  const accountNow = () => accountStore.snapshot.user?.id ?? null;
  let known = accountNow();
  accountStore.subscribe(() => {
    const now = accountNow();
    if (now === known) return;
    known = now;
    hear(now);
  });
}

/** The account was left, or another one follows it. A sign-in that merely ended takes nothing from whoever signs in again. */
export function onAccountLeft(hear: () => void): void {
  accountStore.afterAccountExit(hear);
  let last = accountStore.snapshot.user?.id ?? null;
  onOtherAccount((account) => {
    if (account === null) return;
    if (last !== null && account !== last) hear();
    last = account;
  });
}
