// The card of another vessel: who she is, how she moves, how close she comes, and who heard her.
import { html, nothing } from "lit-html";
import type { ShownAisTarget } from "../../../src/data/ais/aisShown.ts";
import { type AisTarget, aisStaleS } from "../../../src/data/ais/aisTarget.ts";
import { aisTypeName } from "../../../src/data/ais/aisTypeName.ts";
import { durationText } from "../../../src/i18n/dateWords.ts";
import { t } from "../../../src/i18n/index.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import { fmtLen0, fmtSpeed, KNOT_MPS } from "../../../src/units.ts";
import { View } from "../../elements/view.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import "./ais.css";

export interface VesselCardFacts extends ShownAisTarget {
  /** Why she is red: how she passes, and why she needs room. Null: she is not. */
  readonly danger: { readonly pass: string | null; readonly why: string } | null;
  /** Null where the watch does not judge her. */
  readonly closest: string | null;
}

/** What is shown of her photos. */
export type PhotosOf = (target: AisTarget, isDanger: boolean) => unknown;

const TASK = "vessel";
const NONE = "—";

export const vesselTitle = ({ name, mmsi }: Pick<AisTarget, "name" | "mmsi">): string =>
  name ?? t("cards.ais.title", { mmsi: String(mmsi) });

/**
 * Shared reports are named as such whatever `via` says. For any other source, a missing `via`
 * means this device's own receiver, and a present one names what passed the report on.
 */
export function heardBy({ source, via }: AisTarget): string {
  if (source === "crowd") return t("data.ais.sharedReceivers");
  return via === undefined
    ? t("data.ais.ownReceiver")
    : t("cards.ais.via", { source: t("data.ais.boatReceiver"), via });
}

/**
 * Shows one vessel at a time in the task panel. open fills the card, refresh keeps it current, and
 * closing always ends in the panel's onClose handler, which is where the state is reset.
 */
export class AisTargetCard {
  private readonly tasks: TaskPanel;
  private readonly photos: PhotosOf;
  /** Her photos come above what is read, and so does a danger. */
  private readonly view = new View(() => this.template(), { rows: "dt, p" });
  /**
   * Null exactly while the card is closed; `mmsi` and refresh rely on that.
   */
  private facts: VesselCardFacts | null = null;
  private title = "";
  private options: TaskOptions = {};

  /** `left`: the card has closed. */
  constructor(tasks: TaskPanel, left: () => void, photos: PhotosOf) {
    this.tasks = tasks;
    this.photos = photos;
    this.view.root.className = "qm-ais-card";
    // The view starts closed, and open wakes it when there is a vessel to show.
    this.view.close();
    // Runs whenever the panel closes this task, not only through close below. The facts are
    // cleared before `left` is called, so a caller that asks for `mmsi` from there already gets
    // null.
    tasks.onClose(TASK, () => {
      this.facts = null;
      this.view.close();
      left();
    });
  }

  get mmsi(): number | null {
    return this.facts?.target.mmsi ?? null;
  }

  open(facts: VesselCardFacts, options: TaskOptions = {}): void {
    this.facts = facts;
    this.options = options;
    this.view.open();
    // Drawn at once and not later, so that the panel receives a root that already has this
    // vessel's content. The facts must be set before, as the template reads them.
    this.view.drawNow();
    // Remembered so that refresh can tell when the heading no longer fits.
    this.title = vesselTitle(facts.target);
    this.tasks.open(TASK, this.title, [this.view.root], options);
  }

  /** As she is now; null: nobody hears her any more. */
  refresh(facts: VesselCardFacts | null): void {
    // A refresh that arrives after the card was closed must not bring it back.
    if (this.facts === null) return;
    if (!facts) {
      this.close();
      return;
    }
    // Her name may only have come now.
    if (vesselTitle(facts.target) !== this.title) this.open(facts, this.options);
    this.facts = facts;
    this.view.draw();
  }

  close(): void {
    // The panel is shared with other tasks, so it is closed only while this card is the one in it.
    if (this.tasks.current === TASK) this.tasks.close();
  }

  private template(): unknown {
    const { facts } = this;
    if (!facts) return nothing;
    const { target, ageS, danger, closest } = facts;
    const { cls, sog, cog, callsign, type, dim, mmsi, source } = target;
    const from = [heardBy(target), ...(cls ? [t("cards.ais.class", { cls })] : [])].join(" · ");
    // Zero is a finite number, so a vessel lying still shows a speed of nought. The dash is left
    // for a speed that was not reported.
    const speed = isFiniteNumber(sog) ? fmtSpeed(sog * KNOT_MPS) : NONE;
    // The remainder is taken after rounding: 359.7 rounds to 360 and becomes "000°", not "360°". A
    // course of 7.2 is padded to "007°".
    const course = isFiniteNumber(cog) ? `${String(Math.round(cog) % 360).padStart(3, "0")}°` : NONE;
    const isStale = ageS >= aisStaleS(target);
    // The `data-least` block keeps the danger and the source together at the top, ahead of the
    // photos. The MMSI gets a row only for a vessel with a name, since without one the number is
    // already in the title.
    return html`
      <div data-least>
        ${danger ? html`<p class="qm-ais-danger" role="status">${[danger.pass, danger.why].map(line)}</p>` : nothing}
        <p class="qm-line">${from}</p>
      </div>
      ${this.photos(target, danger !== null)}
      <dl class="qm-facts">
        ${row(t("cards.ais.closest"), closest)} ${row(t("cards.ais.speed"), speed)}
        ${row(t("cards.ais.course"), course)}
        ${row(t("cards.ais.type"), aisTypeName(type) ?? t("cards.ais.notReported"))}
        ${row(t("cards.ais.size"), dim && sizeText(dim))} ${row(t("cards.ais.callsign"), callsign)}
        ${row("MMSI", target.name === null ? null : String(mmsi))}
        ${row(t("cards.ais.age"), t("format.ago", { time: durationText(ageS) }), isStale)}
      </dl>
      <p class="qm-hint">${t(source === "local" ? "cards.ais.footerLocal" : "cards.ais.footerInternet")}</p>
    `;
  }
}

const line = (words: string | null) => (words === null ? nothing : html`<span>${words}</span>`);

/**
 * Null leaves out the whole row, name included. A value that should keep its row when unknown,
 * like speed or course, has to pass a dash.
 */
const row = (name: string, words: string | null, isWarning = false): unknown =>
  words === null ? nothing : html`<dt>${name}</dt><dd ?data-warn=${isWarning}>${words}</dd>`;

/**
 * The four numbers are distances from one point aboard to each side of the hull, so opposite ones
 * add up: 60, 20, 8 and 7 give a length of 80 and a beam of 15. With a beam of 0 only the length
 * is told.
 */
function sizeText([bow, stern, port, starboard]: NonNullable<AisTarget["dim"]>): string {
  const [length, beam] = [bow + stern, port + starboard];
  return beam > 0 ? `${fmtLen0(length)} × ${fmtLen0(beam)}` : fmtLen0(length);
}
