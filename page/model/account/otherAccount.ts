// Tells when somebody else is signed in, or nobody.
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
