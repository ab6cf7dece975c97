// Who sees where the boat is: four answers, each of which includes those before it, and what the chosen one means now.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { isSeenBy, SHARES, SHARING, type Share } from "../../../src/social/sharingRules.ts";
import type { SharingStatus } from "../../../src/social/sharingStatus.ts";
import { type BoatWords, boatWords, type NowPiece, sharingNowLines } from "../../../src/social/sharingWords.ts";
import { fmtRange } from "../../../src/units.ts";
import { BackendError } from "../../backend/backendError.ts";
import { segments } from "../../elements/segments.ts";
import { runAction, StatusLine } from "../../elements/statusLine.ts";
import type { BoatSharingState } from "../../model/boats/boatSharingState.ts";
import type { OwnBoat } from "../../model/boats/ownBoatShare.ts";
import { dateHere } from "../../model/timeHere.ts";

export interface BoatChoiceHost {
  readonly sharing: BoatSharingState;
  /** Asks before all sailors see her. Answers whether they do now. */
  readonly confirmPublic: (boat: OwnBoat) => Promise<boolean>;
  /** Shows her as other sailors see her. */
  readonly seeAsOthers: (boat: OwnBoat) => void;
  readonly openFriends: () => void;
  readonly openFlotilla: (id: string) => void;
}

/**
 * Draws the choice from what `sharing` holds at that moment; the only answer kept here is the one
 * being saved. A press goes to `choose`, which hands "everyone" to the host's question and writes
 * the other answers itself.
 */
export class BoatChoice {
  private readonly host: BoatChoiceHost;
  private readonly status: StatusLine;
  /** Shown as chosen until the backend has answered. */
  private saving: { readonly vessel: string; readonly share: Share } | null = null;

  constructor(host: BoatChoiceHost, changed: () => void) {
    this.host = host;
    this.status = new StatusLine(changed);
  }

  /**
   * A message about the last attempt would otherwise still stand there when the choice is shown
   * again. A write that is under way is not stopped.
   */
  left(): void {
    this.status.clear();
  }

  /**
   * The early returns go in order: still reading, failed to read, another crew's boat. Only after
   * them is there a choice to draw, so the code below need not ask about these states again.
   */
  template(boat: OwnBoat): unknown {
    const { sharing } = this.host;
    const { state, status, hasOtherCrew } = sharing.of(boat.id);
    const words = boatWords(boat.name);
    if (state === "reading") return html`<p class="qm-line" role="status">${t("sharing.boat.reading", words)}</p>`;
    if (state === "failed") {
      return html`<p class="qm-line" role="status">
        ${t("sharing.boat.readFailed", words)}
        <button type="button" class="qm-link" @click=${() => void sharing.read(boat.id)}>${t("sharing.retry")}</button>
      </p>`;
    }
    if (hasOtherCrew) return html`<p class="qm-line">${t("sharing.boat.otherCrew", { boat: words.first })}</p>`;
    // Without a status the choice shows `nearby` and can be changed. The defaults are for drawing
    // only: the line on who sees her now and the link to the others' view both ask for a real
    // status.
    const { share = "nearby", editor = true } = status ?? {};
    // The answer being saved counts for its own boat only. If the user turns to a second boat
    // meanwhile, that one shows its own share.
    const shown = this.saving?.vessel === boat.id ? this.saving.share : share;
    const choices = SHARES.map((value) => ({ value, words: t(`sharing.who.${value}`) }));
    const choose = (value: Share) => void this.choose(boat, value);
    const label = t("sharing.who.label", words);
    return html`
      <h4>${label}</h4>
      <div class="qm-sharing-who">${segments(label, choices, shown, choose, !editor || this.status.busy)}</div>
      ${editor ? nothing : html`<p class="qm-line">${ownerChooses(status, words)}</p>`}
      ${consequences(shown, status, words).map((line) => html`<p class="qm-hint">${line}</p>`)}
      ${status && this.saving === null ? this.now(status, boat.name) : nothing} ${this.status.line()}
      ${
        status && isSeenBy("nearby", shown)
          ? html`<p>
              <button type="button" class="qm-link" @click=${() => this.host.seeAsOthers(boat)}>
                ${t("sharing.who.asOthers", words)}
              </button>
            </p>`
          : nothing
      }
    `;
  }

  /**
   * Turns the pieces of the sentence into text and links. A string stays plain text; a piece with
   * a flotilla's id opens that flotilla, and one with null opens the friends.
   */
  private now(status: SharingStatus, name: string): unknown {
    const { openFriends, openFlotilla } = this.host;
    const piece = (one: NowPiece) => {
      if (typeof one === "string") return one;
      const { words, flotilla } = one;
      const open = () => (flotilla === null ? openFriends() : openFlotilla(flotilla));
      return html`<button type="button" class="qm-link" @click=${open}>${words}</button>`;
    };
    const pieces = sharingNowLines(status, name, Date.now(), (at) => dateHere(at));
    return html`<p class="qm-sharing-now">${pieces.map(piece)}</p>`;
  }

  private async choose(boat: OwnBoat, share: Share): Promise<void> {
    const { confirmPublic, sharing } = this.host;
    // A press that comes while an action is still running is dropped, so a second write does not
    // start beside the first.
    if (this.status.busy) return;
    // Nothing is written here for this answer, and `saving` stays unset, so the choice does not
    // jump to "everyone" while the question is open. What `confirmPublic` answers is not used: the
    // next drawing reads the share from `sharing`.
    if (share === "everyone") {
      this.status.clear();
      await confirmPublic(boat);
      return;
    }
    // Set before the write begins, so that a drawing during it shows the new answer, and leaves
    // out the line on who sees her now, which still tells of the old one.
    this.saving = { vessel: boat.id, share };
    await runAction(this.status, { failed: t("sharing.who.saveFailed") }, async () => {
      try {
        await sharing.write(boat.id, share);
        return undefined;
      } catch (error) {
        // The error ends here as a result with its own words, so that a lost connection is told
        // apart from a backend that refused.
        const isOffline = BackendError.of(error).isTransport;
        return { ok: false, message: t(isOffline ? "sharing.page.noConnection" : "sharing.who.saveFailed") };
      } finally {
        // Runs after success and failure alike. From then on the share in `sharing` counts again:
        // after a failed write the choice goes back to the old answer by itself.
        this.saving = null;
      }
    });
  }
}

/**
 * A missing status, a missing owner and an empty name all lead to the words without a name.
 */
function ownerChooses(status: SharingStatus | null, { boat, first }: BoatWords): string {
  const owner = status?.owner?.name;
  return owner ? t("sharing.who.ownerChooses", { owner, boat }) : t("sharing.who.ownerChoosesUnnamed", { boat: first });
}

/** What an answer means, whoever is there to see her now. */
function consequences(share: Share, status: SharingStatus | null, { boat, first }: BoatWords): readonly string[] {
  // The crew's answer has a single line; the line on when she is seen goes with the wider answers
  // only.
  if (share === "crew") return [t("sharing.who.crewLine", { boat })];
  const when = t("sharing.who.when", { boat: first });
  if (share === "everyone") return [`${t("sharing.who.everyoneLine")} ${t("sharing.who.everyoneName")}`, when];
  if (share === "nearby") {
    // The distance comes from the rule itself, so the words follow when the rule changes.
    const line = t("sharing.who.nearbyLine", { range: fmtRange(SHARING.nearbyM) });
    return [`${line} ${t("sharing.who.nearbyName")}`, `${when} ${t("sharing.who.whenNearby")}`];
  }
  // A missing audience counts as no crew and no flotillas. With a crew of 2 and one flotilla, the
  // line speaks of the crew and names the flotilla; with two flotillas it speaks of them without a
  // name; with none, the second sentence is left out.
  const { crew = 0, flotillas = [] } = status?.audience ?? {};
  const [one] = flotillas;
  const friends = t(crew === 0 ? "sharing.who.friendsAlone" : "sharing.who.friendsCrew", { boat });
  if (!one) return [friends, when];
  const fleet =
    flotillas.length > 1 ? t("sharing.who.friendsFlotillas") : t("sharing.who.friendsFlotilla", { flotilla: one.name });
  return [`${friends} ${fleet}`, when];
}
