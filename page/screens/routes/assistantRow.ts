// At the foot of the plans: how an AI assistant that plans a trip is joined to the account.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { assistantUrl, siteRoot } from "../../backend/buildSettings.ts";
import { runAction, type StatusLine } from "../../elements/statusLine.ts";

const STEPS_PAGE = `${siteRoot}/assistants`;

const copyAddress = (status: StatusLine): void =>
  void runAction(status, { failed: t("plans.ai.copyFailed") }, async () => {
    await navigator.clipboard.writeText(assistantUrl);
    return { ok: true, message: t("plans.ai.copied") };
  });

/** Nothing in a build that names no server for assistants. */
export function assistantRow(status: StatusLine): unknown {
  if (assistantUrl === "") return nothing;
  return html`<details class="qm-plan-assistant">
    <summary>${t("plans.ai.row")}</summary>
    <p class="qm-line">${t("plans.ai.what")}</p>
    <dl class="qm-plan-facts">
      <dt>${t("plans.ai.address")}</dt>
      <dd>
        ${assistantUrl}
        <button type="button" class="qm-link" @click=${() => copyAddress(status)}>${t("plans.ai.copy")}</button>
      </dd>
      <dt>${t("plans.ai.signIn")}</dt>
      <dd>${t("plans.ai.signInValue")}</dd>
      <dt>${t("plans.ai.client")}</dt>
      <dd>${t("plans.ai.clientValue")}</dd>
    </dl>
    <p class="qm-hint">
      ${t("plans.ai.account")}
      <a class="qm-link" href=${STEPS_PAGE} target="_blank" rel="noopener">${t("plans.ai.steps")}</a>
    </p>
    ${status.line()}
  </details>`;
}
