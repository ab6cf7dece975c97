// The one question before an account first publishes anything: that others see it with the account's name.
import { t } from "../../../src/i18n/index.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { outbox } from "../../model/outbox/outbox.ts";

/** Asked right before sending. False: nothing may be sent now. */
export async function askFirstContribution(): Promise<boolean> {
  const isKnown = accountStore.snapshot.profile?.contributor_since || outbox.items("set_contributor_since").length > 0;
  if (isKnown) return true;
  const isAgreed = await confirmDialog({
    title: t("places.first.title"),
    lead: t("places.first.lead"),
    yes: t("places.first.ok"),
    no: t("places.first.notNow"),
  });
  if (!isAgreed) return false;
  // First: where the device can't keep the answer, it is asked for again.
  await outbox.add("set_contributor_since", {});
  accountStore.setProfile({ contributor_since: new Date().toISOString() });
  return true;
}
