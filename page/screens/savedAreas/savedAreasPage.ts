// The menu's page "Charts offline": the areas that stay on the device, how much of each is there, and a new one.

import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { Bbox, LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { type SavedArea, type SavedAreas, sizeWords } from "../../../storage/savedAreas.ts";
import { icon } from "../../elements/icon.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import "../routes/routes.css";
import "./savedAreas.css";

/**
 * Supplies the menu with a page that lists the saved areas, each with its name and how much of it
 * is held. The list is read from the store at each draw, and the page follows both the store and
 * its own signal for names that arrive late. Showing an area and choosing a new one are handed to
 * the callbacks, while a retry or a removal goes straight to the store.
 */
export interface SavedAreasPageOptions {
  readonly areas: SavedAreas;
  /** The nearest place with a name; null where there is none near. */
  readonly nameOf: (at: LatLon) => Promise<string | null>;
  readonly show: (area: SavedArea) => void;
  /** The user chooses another area on the chart. */
  readonly choose: () => void;
}

/**
 * A box whose east is less than its west crosses the 180° meridian, so east is taken a full turn
 * further. From 170 to -170 the middle is (170 + 190) / 2 = 180; without the turn it would be 0,
 * on the other side of the globe.
 */
const middleOf = ([west, south, east, north]: Bbox): LatLon => ({
  lat: (south + north) / 2,
  lon: (west + (east < west ? east + 360 : east)) / 2,
});

export class SavedAreasPage {
  private readonly options: SavedAreasPageOptions;
  /** By the area's box: one that is moved lies somewhere else. */
  private readonly names = new Map<string, string>();
  private readonly changed = new Listeners<void>();

  constructor(options: SavedAreasPageOptions) {
    this.options = options;
  }

  get menuPage(): MenuPage {
    const { areas } = this.options;
    return {
      ...{ name: "saved-areas", icon: "chart", titleKey: "data.offline.title" },
      // A function and not a ready text, so that the count is read when the menu asks for it.
      summary: () => {
        const { length: n } = areas.list;
        return n === 0 ? t("data.offline.none") : t("data.offline.count", { n });
      },
      template: () => this.template(),
      follows: [(changed) => areas.changed.add(changed), (changed) => this.changed.add(changed)],
    };
  }

  private template(): TemplateResult {
    const { areas, choose } = this.options;
    return html`
      <p class="qm-hint">${t("data.offline.lead")}</p>
      <div class="qm-item-actions">
        <button type="button" class="qm-button primary" @click=${choose}>
          ${icon("plus")}${t("data.offline.save")}
        </button>
      </div>
      <ul class="qm-rows">
        ${repeat(
          areas.list,
          ({ id }) => id,
          (area) => this.row(area),
        )}
      </ul>
    `;
  }

  private row(area: SavedArea): TemplateResult {
    const { areas, show } = this.options;
    const { id, bbox, failed } = area;
    // Saves under the same id and box, so a retry concerns this area and does not ask for a new
    // one. It is put in the row only when the area has failed.
    const again = html`<button type="button" class="qm-button" @click=${() => areas.save(id, bbox)}>
      ${t("places.tryAgain")}
    </button>`;
    return html`<li class="qm-row qm-saved-area">
      <button type="button" class="qm-row qm-menu-row" @click=${() => show(area)}>
        <span><strong>${this.nameOf(bbox)}</strong><span ?data-warn=${failed}>${stateWords(area)}</span></span>
      </button>
      ${failed ? again : nothing}
      <button type="button" class="qm-button" @click=${() => areas.remove(id)}>${t("placeEdits.remove")}</button>
    </li>`;
  }

  /**
   * Answers at once, with the position until a name is known. The name comes later and causes one
   * more draw, which then finds it in the map.
   */
  private nameOf(bbox: Bbox): string {
    const key = bbox.join();
    const middle = middleOf(bbox);
    const known = this.names.get(key);
    if (known !== undefined) return known;
    const position = positionTexts(middle).join(" ");
    // Stored before the lookup starts, so that draws during the wait do not ask again. If the
    // lookup fails or finds nothing, the position stays for as long as this page object lives.
    this.names.set(key, position);
    const named = this.options.nameOf(middle).catch(() => null);
    void named.then((name) => {
      if (name === null) return;
      this.names.set(key, name);
      this.changed.tell();
    });
    return position;
  }
}

/**
 * A failure comes first, whatever is held. Then a total that is missing or 0 counts as still being
 * planned. After that the counts decide: 100 held of 100 is whole, 40 of 100 is a part. The words
 * themselves give sizes in bytes.
 */
function stateWords({ progress, failed }: SavedArea): string {
  const there = progress && progress.total > 0 ? progress : null;
  // Null only when there is no progress, and the lines that use size run only when there is some.
  // The empty strings below merely satisfy the type.
  const size = there && sizeWords(there.totalBytes);
  if (failed)
    return there
      ? t("data.offline.failedPart", { have: sizeWords(there.heldBytes), size: size ?? "", why: failed })
      : failed;
  if (!there) return t("data.offline.planning");
  if (there.held >= there.total) return t("data.offline.whole", { size: size ?? "" });
  return t("data.offline.part", { have: sizeWords(there.heldBytes), size: size ?? "" });
}
