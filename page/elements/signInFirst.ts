// Stands in place of what only who is signed in can see.
import { html, type TemplateResult } from "lit-html";
import { t } from "../../src/i18n/index.ts";

export const signInFirst = (signIn: () => void): TemplateResult => html`
  <p>${t("account.error.signInFirst")}</p>
  <div class="qm-actions">
    <button type="button" class="qm-button primary" @click=${signIn}>${t("account.signIn")}</button>
  </div>
`;
