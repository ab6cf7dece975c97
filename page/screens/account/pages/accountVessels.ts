// The page of the account's vessels: their names, and taking one off the account.
import { html, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../../src/i18n/index.ts";
import type { Vessel } from "../../../../src/settings/vessels/vessel.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { confirmDialog } from "../../../elements/dialogs.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { PageSettings } from "../../../model/pageSettings.ts";
import type { BoatSettingsSync } from "../../../model/vessels/boatSettingsSync.ts";
import type { MenuPage } from "../../settings/menuPages.ts";
import "./account.css";

const NAME_MAX = 40;

/**
 * Draws its rows straight from the settings' vessel list and holds no list of its own. A new name
 * is written to those settings, while a removal goes through `sync`; the page is redrawn when the
 * list or its own status line changes.
 */
export class AccountVessels {
  private readonly settings: PageSettings;
  private readonly sync: Pick<BoatSettingsSync, "remove" | "syncNow">;
  private readonly changes = new Listeners<void>();
  private readonly status = new StatusLine(() => this.changes.tell());

  constructor(settings: PageSettings, sync: Pick<BoatSettingsSync, "remove" | "syncNow">) {
    this.settings = settings;
    this.sync = sync;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "account-vessels", under: "account", icon: "boat", titleKey: "menu.vessels" },
      summary: () => this.settings.vessels.active?.name ?? "",
      template: () => this.template(),
      follows: [(changed) => this.settings.vessels.onListChange(changed), (changed) => this.changes.add(changed)],
      opened: () => void this.sync.syncNow(),
      left: () => this.status.clear(),
    };
  }

  private template(): TemplateResult {
    // Archived vessels are neither shown nor counted. With two vessels of which one is archived,
    // the length is 1 and the remaining row hides its remove button.
    const vessels = this.settings.vessels.vessels.filter(({ archived }) => !archived);
    return html`
      <p class="qm-hint">${t("account.vessel.lead")}</p>
      <ul class="qm-rows">
        ${repeat(
          vessels,
          ({ id }) => id,
          (vessel) => this.row(vessel, vessels.length > 1),
        )}
      </ul>
      ${this.status.line()}
    `;
  }

  /** The last one stays: without any there would be nothing to set the alarms for. */
  private row(vessel: Vessel, mayRemove: boolean): TemplateResult {
    const { vessels } = this.settings;
    const { id, name } = vessel;
    // Runs on `change`, so a name is stored when the field is left or confirmed, not at each key.
    // Nothing refuses a blank one: "  " is stored as an empty name, and the field then shows its
    // placeholder.
    const rename = ({ target }: Event) => {
      if (target instanceof HTMLInputElement) vessels.update(id, { values: { name: target.value.trim() } });
    };
    // The name is bound to `defaultValue`, which does not overwrite a field that the user has
    // edited, so a redraw in the middle of typing leaves the words alone.
    return html`<li class="qm-row qm-vessel">
      <label class="qm-field">
        ${vessels.active?.id === id ? t("account.vessel.inUseHere") : t("account.name")}
        <input
          class="qm-input"
          maxlength=${NAME_MAX}
          placeholder=${t("account.vessel.unnamed")}
          ?disabled=${vessels.locked(id)}
          .defaultValue=${name}
          @change=${rename}
        />
      </label>
      <button
        type="button"
        class="qm-button danger"
        ?hidden=${!mayRemove}
        ?disabled=${this.status.busy}
        @click=${() => this.remove(vessel)}
      >
        ${t("account.vessel.remove")}
      </button>
    </li>`;
  }

  /**
   * Works with the id and name from the row that was clicked, so a list that changes while the
   * dialog is open cannot shift the removal to another vessel. An unnamed vessel is called by the
   * placeholder's words in the title.
   */
  private async remove({ id, name }: Vessel): Promise<void> {
    const title = t("account.vessel.removeTitle", { name: name || t("account.vessel.unnamed") });
    const question = { title, lead: t("account.vessel.removeLead"), yes: t("account.vessel.remove"), danger: true };
    if (!(await confirmDialog(question))) return;
    await runAction(this.status, { failed: t("account.vessel.failed") }, () => this.sync.remove(id));
  }
}
