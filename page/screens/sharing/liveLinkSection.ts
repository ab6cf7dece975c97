// The boat's live link: one switch makes it or cancels it, and a choice says where its track starts.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { asText, isRecord, recordsOf } from "../../../src/json.ts";
import { isFiniteNumber } from "../../../src/numbers.ts";
import type { CallBackend } from "../../backend/backendCall.ts";
import { liveLinkAddress } from "../../elements/productLinks.ts";
import { segments } from "../../elements/segments.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { dateHere, dateTimeHere } from "../../model/timeHere.ts";
import { linkRow } from "./linkRow.ts";

const DAY_MS = 86_400_000;
/**
 * The values of `track_from` that the section knows, in the order of the choice.
 */
const STARTS = ["trip", "since", "all"] as const;
type TrackFrom = (typeof STARTS)[number];
const START_WORDS = {
  trip: "sharing.link.fromTrip",
  since: "sharing.link.fromSince",
  all: "sharing.link.fromAll",
} as const;

export interface LinkTarget {
  readonly account: string;
  readonly vessel: string;
  readonly name: string;
  /** When the boat's track began, wall ms. */
  readonly start: number | null;
}

interface LiveLink {
  readonly id: string;
  readonly token: string;
  readonly from: TrackFrom;
  /** Wall ms. */
  readonly start: number | null;
}

interface Task {
  /** What is said when there is no connection. */
  readonly offline?: string;
  readonly failed: string;
  readonly retry: () => void;
}

/**
 * A row counts only with an id and a token. An unknown start of the track is taken as "trip", and
 * a start that is no finite number as null, so such a row still gives a link that can be shown and
 * cancelled.
 */
function linkOf(value: unknown): LiveLink | null {
  if (!isRecord(value)) return null;
  const [id, token] = [asText(value.id), asText(value.token)];
  const from = STARTS.find((start) => start === value.track_from) ?? "trip";
  return id && token ? { id, token, from, start: isFiniteNumber(value.track_start) ? value.track_start : null } : null;
}

/**
 * Without a boat, or with a name of blanks only, the general word stands in the sentence.
 */
const boatOf = (target: LinkTarget | null): string => target?.name.trim() || t("sharing.boat");
/**
 * The account is part of the key, so links read for one account are not shown to the next one on
 * the same boat.
 */
const keyOf = ({ account, vessel }: LinkTarget): string => `${account} ${vessel}`;

/** As a date field has it. */
function dayField(timeMs: number): string {
  // Goes by the local calendar. Months count from 0, hence the 1, and the padding turns 2026, 5, 1
  // into 2026-05-01, the form a date field takes.
  const day = new Date(timeMs);
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, "0")).join("-");
}

/** The day's first moment here; null for no day. */
function dayStart(day: string): number | null {
  // The time makes the difference: a date with a time and no zone is read as local, a date alone
  // as UTC. An empty day leaves just "T00:00", which is no date and gives null.
  const at = Date.parse(`${day}T00:00`);
  return Number.isNaN(at) ? null : at;
}

/**
 * Holds the links of the boat that `target` names at the moment, and asks for that boat anew each
 * time, because it may change while a call is out. Making, cancelling and changing each go through
 * `begin`, `ask` and `end`; `work` lets one of them run at a time. What comes back is stored by
 * `keep`, which drops answers for a boat no longer shown.
 */
export class LiveLinkSection {
  private readonly call: CallBackend;
  private readonly target: () => LinkTarget | null;
  private readonly changed: () => void;
  private readonly status: StatusLine;
  /**
   * The key tells whose links these are. Read them through `links`, which checks it.
   */
  private kept: { readonly key: string; readonly links: readonly LiveLink[] } | null = null;
  /**
   * Counts while there is no link, and goes into the next one that is made.
   */
  private choice: TrackFrom = "trip";
  private day = dayField(Date.now() - 7 * DAY_MS);
  /** What is being made, cancelled or changed. */
  private work: "switch" | "start" | null = null;
  /** The backend said that another decides. */
  private isRefused = false;
  /** A list that was asked for before a link was made, changed or cancelled does not count. */
  private epoch = 0;

  constructor(call: CallBackend, target: () => LinkTarget | null, changed: () => void) {
    this.call = call;
    this.target = target;
    this.changed = changed;
    this.status = new StatusLine(changed);
  }

  /**
   * The first link stands for all of them in the section, although there may be more, made on
   * other devices.
   */
  get active(): LiveLink | null {
    return this.links[0] ?? null;
  }

  /** The section is shown, or its boat is another one. */
  async shown(): Promise<void> {
    // A refusal holds only until the section is shown again, as the boat or the rights may be
    // others by now.
    this.isRefused = false;
    const target = this.target();
    // For the same boat the known links stay in view while the list is read again; for another one
    // they go at once.
    if (target && this.kept?.key !== keyOf(target)) {
      this.kept = null;
      this.status.say(t("sharing.link.checking"));
    }
    // Cleared only after a good list. Otherwise the message that `list` or `ask` has left would be
    // wiped out.
    if (await this.list()) this.status.clear();
  }

  async turnOn(): Promise<void> {
    const target = this.target();
    const since = this.sinceFor(this.choice);
    // With a day that has not begun, `sinceFor` has already said so; nothing is sent.
    if (!target || this.work || since === undefined) return this.changed();
    this.begin("switch", t("sharing.link.making"));
    const args = { p_vessel: target.vessel, p_start: target.start, p_from: this.choice, p_since: since };
    const answer = await this.ask("live_share_create", args, (data) => linkOf(data) !== null, {
      failed: t("sharing.link.makeFailed"),
      // Starts over with the choice and the day as they are then, not with the values that failed.
      retry: () => void this.turnOn(),
    });
    const link = answer && linkOf(answer.data);
    if (link) {
      // The new link goes first and so becomes the active one. If the backend answers with a link
      // that is already known, it takes the old one's place and is not listed twice.
      this.keep(target, [link, ...this.links.filter(({ id }) => id !== link.id)]);
      this.status.clear();
    }
    this.end();
  }

  async turnOff(): Promise<void> {
    if (this.work) return this.changed();
    // Before the list is asked for: `begin` raises the epoch, and a list asked for earlier would
    // lose its claim. The other way round, this one would drop its own answer.
    this.begin("switch", t("sharing.link.cancelling"));
    const target = this.target();
    // Another device may have made one, too.
    if (target && (await this.list(() => void this.turnOff()))) {
      const left = await this.revokeAll(target);
      // Said only when none is left. If one could not be cancelled, `ask` has already told of it,
      // and these words would cover that.
      if (left === 0) this.status.say(t("sharing.link.cancelled"));
    }
    this.end();
  }

  /**
   * Without a link this only stores the choice for the next one. With a link it changes that link
   * at the backend, and its address stays the same, because the token is carried over.
   */
  async startFrom(from: TrackFrom): Promise<void> {
    const [target, link] = [this.target(), this.active];
    if (this.work) return this.changed();
    if (!target || !link) {
      this.choice = from;
      return this.changed();
    }
    const since = this.sinceFor(from);
    // Choosing the same start again sends nothing, except for "since", where the day may be
    // another one.
    if (since === undefined || (from !== "since" && from === link.from)) return this.changed();
    this.begin("start", t("sharing.link.changingFrom"));
    // Remembered even if the call fails. The row still shows the link's own start, as that goes
    // before the choice while a link is active.
    this.choice = from;
    const args = { p_link: link.id, p_from: from, p_since: since };
    const answer = await this.ask("live_share_set_from", args, isFiniteNumber, {
      offline: t("sharing.link.fromOffline"),
      failed: t("sharing.link.fromFailed"),
      retry: () => void this.startFrom(from),
    });
    if (answer && isFiniteNumber(answer.data)) {
      // The backend answers with the moment at which the track now starts; the link is copied with
      // it, as its fields are read-only.
      const next = { ...link, from, start: answer.data };
      this.keep(
        target,
        this.links.map((one) => (one.id === link.id ? next : one)),
      );
      this.status.clear();
    }
    this.end();
  }

  /** `day`: as a date field has it. */
  chooseDay(day: string): void {
    // Stored first, because `startFrom` reads the day from here.
    this.day = day;
    void this.startFrom("since");
  }

  template(): unknown {
    const target = this.target();
    if (!target) return nothing;
    const boat = boatOf(target);
    const { active } = this;
    const change = ({ target: box }: Event) => {
      if (box instanceof HTMLInputElement) void (box.checked ? this.turnOn() : this.turnOff());
    };
    const isOn = this.work === "switch" ? active === null : active !== null;
    return html`
      <div ?hidden=${this.isRefused}>
        <label class="qm-check">
          <input type="checkbox" role="switch" .checked=${isOn} ?disabled=${this.work !== null} @change=${change} />
          ${t("sharing.link.title")}
        </label>
        <p class="qm-hint">${t("sharing.link.hint", { boat })}</p>
        ${this.startRow(active)}
      </div>
      ${active && this.work !== "switch" ? this.address(active, boat) : nothing} ${this.status.line()}
    `;
  }

  private startRow(active: LiveLink | null): unknown {
    // What the active link really has goes before what was chosen for the next one.
    const from = active?.from ?? this.choice;
    const choices = STARTS.map((value) => ({ value, words: t(START_WORDS[value]) }));
    const choose = (value: TrackFrom) => void this.startFrom(value);
    const takeDay = ({ target }: Event) => target instanceof HTMLInputElement && this.chooseDay(target.value);
    // The field shows the link's own day only when it starts from a day and nothing is running.
    // During a change it shows the day just chosen, so it does not jump back to the old one.
    const isKept = active?.from === "since" && active.start !== null && this.work === null;
    return html`<div class="qm-sharing-start">
      <span>${t("sharing.link.trackStarts")}</span>
      ${segments(t("sharing.link.trackStarts"), choices, from, choose, this.work !== null)}
      <input
        class="qm-input"
        type="date"
        aria-label=${t("sharing.link.sinceLabel")}
        max=${dayField(Date.now())}
        .value=${isKept ? dayField(active.start ?? 0) : this.day}
        ?hidden=${from !== "since"}
        ?disabled=${this.work !== null}
        @change=${takeDay}
      />
      <p class="qm-hint" ?hidden=${active !== null || from !== "trip"}>${t("sharing.link.tripHint")}</p>
    </div>`;
  }

  private address({ token, from, start }: LiveLink, boat: string): unknown {
    // A link without a known start is described like one that shows all, since there is no date to
    // put into the other sentences.
    const shows =
      from === "all" || start === null
        ? t("sharing.link.showsAll")
        : from === "since"
          ? t("sharing.link.showsSince", { date: dateHere(start) })
          : t("sharing.link.showsTrip", { when: dateTimeHere(start) });
    return html`
      ${linkRow(this.status, t("sharing.link.field"), {
        url: liveLinkAddress(token),
        title: t("sharing.link.shareTitle", { name: boat }),
        text: t("sharing.link.shareText", { boat }),
      })}
      <p class="qm-hint">${shows} ${t("sharing.link.ends", { boat })}</p>
    `;
  }

  /**
   * Empty as soon as the boat or the account is another one, even before `shown` has cleared what
   * was kept.
   */
  private get links(): readonly LiveLink[] {
    const target = this.target();
    return target && this.kept?.key === keyOf(target) ? this.kept.links : [];
  }

  /**
   * An answer may come after the user has turned to another boat. Storing it then would replace
   * the links of the boat now shown.
   */
  private keep(target: LinkTarget, links: readonly LiveLink[]): void {
    if (this.isAbout(target)) this.kept = { key: keyOf(target), links };
  }

  /** The section still shows that boat, to the same account. */
  private isAbout(target: LinkTarget): boolean {
    const now = this.target();
    return now !== null && keyOf(now) === keyOf(target);
  }

  private begin(work: "switch" | "start", doing: string): void {
    this.work = work;
    // Makes each list that is still on its way too old. Say one was asked for at epoch 3: making a
    // link raises it to 4, and the old answer, which lacks the new link, is dropped.
    this.epoch += 1;
    this.status.say(doing);
  }

  /**
   * Each task that called `begin` must come here, whether it went well or not; until then the
   * switch and the choice stay disabled.
   */
  private end(): void {
    this.work = null;
    this.changed();
  }

  /** The chosen day's beginning, null where no day is asked for; undefined, and said, for one that has not begun. */
  private sinceFor(from: TrackFrom): number | null | undefined {
    // Null and undefined differ: null goes to the backend as "no day", undefined tells the caller
    // to stop.
    if (from !== "since") return null;
    const since = dayStart(this.day);
    // Today passes, since its first moment is behind us. A day that cannot be read is turned down
    // with the same words as one still to come.
    if (since !== null && since <= Date.now()) return since;
    this.status.fail(t("sharing.link.dayNotBegun"));
    return undefined;
  }

  /**
   * True only when the links were stored from this very answer; callers build on that. `turnOff`
   * hands in its own retry, so that trying again goes on to cancel and does not just read the
   * list.
   */
  private async list(retry = () => void this.shown()): Promise<boolean> {
    const target = this.target();
    if (!target) {
      this.status.say(t("sharing.link.waitingBoat"));
      return false;
    }
    const { epoch } = this;
    // Given to `ask` as well, so that a failure that has become too old says nothing and does not
    // cover a newer message.
    const isCurrent = () => epoch === this.epoch && this.isAbout(target);
    const task = { failed: t("sharing.link.checkFailed"), retry, isCurrent };
    const answer = await this.ask("live_share_list", { p_vessel: target.vessel }, Array.isArray, task);
    if (!answer || !isCurrent()) return false;
    // Rows that make no link are left out; they do not spoil the rest.
    this.keep(
      target,
      recordsOf(answer.data).flatMap((row) => linkOf(row) ?? []),
    );
    return true;
  }

  /** Answers how many are left. */
  private async revokeAll(target: LinkTarget): Promise<number> {
    // The loop runs over the list as it was at the start; giving `left` a new array does not
    // disturb it.
    let left = this.links;
    for (const { id } of left) {
      const answer = await this.ask("live_share_revoke", { p_id: id }, (data) => data === true, {
        failed: t("sharing.link.cancelFailed"),
        retry: () => void this.turnOff(),
      });
      // Stops at the first failure. Of three links with the second refused, one is gone and 2 is
      // the answer.
      if (!answer) break;
      left = left.filter((link) => link.id !== id);
      // After each one, not at the end: if a later one fails, those already cancelled are no
      // longer shown as links.
      this.keep(target, left);
    }
    return left.length;
  }

  /** Null, and said, when it did not go well. */
  private async ask(
    name: string,
    args: object,
    isGood: (data: unknown) => boolean,
    { offline = t("sharing.offline"), failed, retry, isCurrent = () => true }: Task & { isCurrent?: () => boolean },
  ): Promise<{ readonly data: unknown } | null> {
    // Remembered before the call, to be compared with the boat shown after it.
    const target = this.target();
    const { data, problem } = await this.call(name, args);
    // A good answer is handed back even if the boat has changed meanwhile; what becomes of it is
    // up to the caller and `keep`.
    if (!problem && isGood(data)) return { data };
    // A retry would be about the boat that shows by then.
    if (!isCurrent() || !target || !this.isAbout(target)) return null;
    const again = [{ words: t("sharing.retry"), run: retry }];
    if (problem?.isTransport) this.status.fail(offline, again);
    else if (problem?.code === "42501") {
      // Hides the switch and the choice of a start. No retry is offered, unlike after the other
      // failures.
      this.isRefused = true;
      this.status.say(t("sharing.link.ownerOnly", { boat: boatOf(this.target()) }));
    } else this.status.fail(failed, again);
    return null;
  }
}
