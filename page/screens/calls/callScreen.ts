// The one call there is: who, how far it has got and for how long, its buttons, and after its end why it ended.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { contactLinks } from "../../../src/account/contactLinks.ts";
import type { ContactMethod } from "../../../src/contacts.ts";
import { t } from "../../../src/i18n/index.ts";
import { keepFocus } from "../../elements/dialogs.ts";
import { type IconName, icon } from "../../elements/icon.ts";
import { face } from "../../elements/photos/face.ts";
import { type Follow, View } from "../../elements/view.ts";
import type { CallController } from "../../model/calls/callController.ts";
import type { CallNews, CallParticipant, CallSnapshot } from "../../model/calls/callSnapshot.ts";
import { pushBack } from "../../run/backStack.ts";
import {
  againWords,
  callLine,
  callTitle,
  clockText,
  contactOf,
  endsQuietly,
  offersOtherWays,
  PEER_STATE_WORDS,
  type ShownCall,
} from "./callWords.ts";
import "./calls.css";

/** How long an end that needs no reading stays. */
const QUIET_CLOSE_MS = 2500;
/**
 * One of these places goes to the count of the rest when more people are present than fit.
 */
const FACES_MAX = 4;

/** Each takes a participant's id. */
export interface CallScreenHooks {
  readonly contactsOf: (id: string) => readonly ContactMethod[];
  readonly photoOf: (id: string) => string | null;
  /** A photo may come after the ring. */
  readonly followPhotos: Follow;
  /** Takes the place of what is said of the end; empty: nothing does. */
  readonly endedNote: (callId: string) => string;
  /** Null: nobody can be called again from here. */
  readonly callAgain: (id: string) => (() => void) | null;
}

/**
 * Just the part of the controller this screen uses, so an object with these few members is enough
 * to drive it.
 */
type ShownController = Pick<
  CallController,
  "current" | "onNews" | "answer" | "decline" | "hangup" | "mute" | "speaker" | "letIn" | "notNow"
>;

/**
 * Each piece of news goes through event() to sync(), which compares its snapshot with the one
 * kept, updates the facts that snapshots do not carry, and then shows or hides the card. The
 * buttons only tell the controller; the phase changes here when news of it arrives.
 */
export class CallScreen {
  private readonly calls: ShownController;
  private readonly hooks: CallScreenHooks;
  private readonly host: HTMLElement;
  private readonly view: View;
  /**
   * The snapshot last seen. sync() compares the next one with it to tell a new call or phase from
   * mere repeats.
   */
  private call: CallSnapshot;
  /** Who rings or rang here; null: this device placed the call. */
  private from: { readonly id: string; readonly name: string } | null = null;
  /**
   * Start of the talk in epoch milliseconds. Kept apart from the snapshot, so that the length can
   * be worked out even if the snapshot of the end has no start.
   */
  private connectedAt: number | null = null;
  /** Also when no voice came. */
  private wasAnswered = false;
  /**
   * Fixed once when the call ends, so later redraws show the same length. Null when the talk never
   * started.
   */
  private lengthMs: number | null = null;
  private clock: ReturnType<typeof setInterval> | undefined;
  private closing: ReturnType<typeof setTimeout> | undefined;
  /**
   * Held from the first show() until hide(), so repeated news registers one entry for Back and not
   * several.
   */
  private releaseBack: (() => void) | null = null;

  /** It stands in `host` while there is a call. */
  constructor(calls: ShownController, host: HTMLElement, hooks: CallScreenHooks) {
    this.calls = calls;
    this.hooks = hooks;
    this.host = host;
    // Something for the first news to be compared with; nothing is drawn until that news comes.
    this.call = calls.current;
    this.view = new View(() => this.page(), { follows: [hooks.followPhotos] });
    const { root } = this.view;
    root.className = "qm-card qm-call";
    root.setAttribute("role", "dialog");
    root.setAttribute("aria-modal", "true");
    // Lets show() focus the card itself when it finds no marked button, without making the card a
    // stop for the Tab key.
    root.tabIndex = -1;
    root.addEventListener("keydown", keepFocus);
    calls.onNews((news) => this.event(news));
  }

  /**
   * The caller must be known before sync(), because sync() draws the name and decides from it
   * whether the call is incoming.
   */
  event(news: CallNews): void {
    if (news.type === "ringing") this.from = { id: news.fromId, name: news.fromName };
    this.sync(news.snapshot);
  }

  private sync(call: CallSnapshot): void {
    const before = this.call;
    this.call = call;
    // A timer from an earlier end could otherwise close the next end too soon. Every snapshot
    // starts the decision anew.
    clearTimeout(this.closing);
    if (call.phase === "idle") {
      this.hide();
      return;
    }
    // A caller left from an earlier ring would make this call count as incoming, since that is
    // read from `from` not being null.
    if (call.phase === "calling") this.from = null;
    // Facts of the former call must go before the lines below take up those of the new one.
    if (before.callId !== call.callId) {
      this.connectedAt = null;
      this.wasAnswered = false;
    }
    if (call.phase === "connecting" || call.phase === "in-call") this.wasAnswered = true;
    if (call.startedAt !== null) this.connectedAt = call.startedAt;
    // Only on the step into this phase, as repeated news of the end would make the call longer.
    // Connected at 10,000 and ended at 71,000 gives 61,000 ms.
    if (call.phase === "ended" && before.phase !== "ended") {
      this.lengthMs = this.connectedAt === null ? null : Date.now() - this.connectedAt;
    }
    // Focus moves only with a new phase, so news such as a changed mute state does not take it
    // from the button in use.
    this.show(before.phase !== call.phase);
    if (call.phase === "ended" && endsQuietly(this.shown)) {
      this.closing = setTimeout(() => this.dismiss(), QUIET_CLOSE_MS);
    }
  }

  /** After a call that has ended. */
  dismiss(): void {
    // Asks the controller and not the kept snapshot, so neither Back nor a late timer can hang up
    // a call that is ringing or on. The card itself goes when the idle news arrives.
    if (this.calls.current.phase === "ended") this.calls.hangup();
  }

  /**
   * Runs for every snapshot that is not idle, so each step must bear repeating: the interval is
   * cleared before it is set, Back is registered once, and the card is added only while it is
   * detached.
   */
  private show(isNewPhase: boolean): void {
    const { root } = this.view;
    root.toggleAttribute("data-ringing", this.call.phase === "ringing");
    clearInterval(this.clock);
    // page() reads the current time, so the clock moves only when something redraws it.
    if (this.call.phase === "in-call") this.clock = setInterval(() => this.view.draw(), 1000);
    // Back leaves a call that has ended, and never one that is on.
    this.releaseBack ??= pushBack(() => this.dismiss());
    if (!root.isConnected) this.host.append(root);
    // Drawn before the focus is set, since the marked button belongs to the markup of the new
    // phase.
    this.view.drawNow();
    if (isNewPhase) (root.querySelector<HTMLElement>("[data-focus]") ?? root).focus({ preventScroll: true });
  }

  /**
   * Undoes what show() set up and forgets the caller and the times, so the next call starts
   * without them. The closing timer has already been cleared by sync().
   */
  private hide(): void {
    clearInterval(this.clock);
    this.releaseBack?.();
    this.releaseBack = null;
    this.view.root.remove();
    this.from = null;
    this.connectedAt = null;
    this.lengthMs = null;
  }

  /**
   * Worked out afresh at each read from the snapshot and the kept facts; it is what the functions
   * for the words and the buttons take.
   */
  private get shown(): ShownCall {
    const { call, from, hooks, wasAnswered, lengthMs } = this;
    const others = call.participants.filter(({ local }) => !local);
    const isGroup = others.length > 1;
    const other = isGroup ? undefined : others[0];
    // The caller comes before the participant, so an incoming call has its person even with an
    // empty list. A crew call has no single person and therefore no contacts.
    const person = isGroup ? undefined : (from?.id ?? other?.id);
    return {
      ...{ call, others, isGroup, lengthMs, isIncoming: from !== null, wasAnswered },
      name: from?.name || other?.name || t("calls.member"),
      contacts: person === undefined ? [] : hooks.contactsOf(person),
      endedNote: call.callId === null ? "" : hooks.endedNote(call.callId),
    };
  }

  private page(): unknown {
    const { call } = this;
    if (call.phase === "idle") return nothing;
    // Here, so that it is worded anew with the rest when another language is chosen.
    this.view.root.setAttribute("aria-label", t("calls.call"));
    const { shown } = this;
    const { isGroup } = shown;
    // Without a start time there is nothing to count from, so the line keeps the words of
    // callLine() and the role of a status.
    const isOn = call.phase === "in-call" && call.startedAt !== null;
    return html`
      <div class="qm-call-who">
        <p class="qm-call-eyebrow">${icon("anchor")} ${isGroup ? t("calls.crewCall") : t("calls.quillomarnCall")}</p>
        <div class="qm-call-faces">${this.faces(shown)}</div>
        <h2>${callTitle(shown)}</h2>
        <p class="qm-call-line" role=${isOn ? "timer" : "status"}>
          ${isOn ? clockText(Date.now() - (call.startedAt ?? 0)) : callLine(shown)}
        </p>
        ${call.playbackBlocked ? html`<p class="qm-call-held" role="status">${t("calls.alarmHolds")}</p>` : nothing}
        ${isGroup && call.phase !== "ended" ? people(shown.others) : nothing}
      </div>
      <div class="qm-call-foot">${this.question()} ${this.buttons(shown)}</div>
    `;
  }

  /**
   * One large face for a single person, with a photo if there is one; small faces without photos
   * for a crew.
   */
  private faces({ isGroup, others, name }: ShownCall): unknown {
    if (!isGroup) {
      const id = this.from?.id ?? others[0]?.id;
      return face(id === undefined ? null : this.hooks.photoOf(id), name, { large: true });
    }
    const here = others.filter(({ state }) => state !== "left");
    // Four people present give four faces; five give three faces and "+2", so the row never has
    // more than four places.
    const first = here.length > FACES_MAX ? here.slice(0, FACES_MAX - 1) : here;
    const more = here.length - first.length;
    return html`${first.map((other) => face(null, other.name || t("calls.member")))}${more > 0 ? html`<span class="qm-face">+${more}</span>` : nothing}`;
  }

  /**
   * Stands beside the buttons in any phase but idle, as long as the snapshot names somebody who
   * asks to join.
   */
  private question(): unknown {
    const { asking } = this.call;
    if (!asking) return nothing;
    return html`<div class="qm-call-asks" role="group" aria-label=${t("calls.wantsToJoin", asking)}>
      <p>${t("calls.wantsToJoin", asking)}</p>
      <button type="button" class="qm-button" @click=${() => this.calls.notNow()}>${t("calls.notNow")}</button>
      <button type="button" class="qm-button" @click=${() => this.calls.letIn()}>${t("calls.letIn")}</button>
    </div>`;
  }

  /**
   * Three sets: the ways on after an end, decline and answer while it rings, and otherwise mute,
   * hang up and perhaps the speaker. A speaker of null leaves its button out, while false shows it
   * unpressed.
   */
  private buttons(shown: ShownCall): unknown {
    const { calls, call } = this;
    if (call.phase === "ended") return this.endButtons(shown);
    if (call.phase === "ringing") {
      return html`<div class="qm-call-buttons">
        ${round({ sign: "phone", words: t("calls.decline"), run: () => calls.decline(), look: "down" })}
        ${round({ sign: "phone", words: t("calls.answer"), run: () => void calls.answer(), look: "primary", focus: true })}
      </div>`;
    }
    const { muted, speaker } = call;
    return html`<div class="qm-call-buttons">
      ${round({
        ...{ sign: muted ? "microphoneOff" : "microphone", words: t(muted ? "calls.unmute" : "calls.mute") },
        ...{ run: () => calls.mute(!muted), pressed: muted },
      })}
      ${round({ sign: "phone", words: t("calls.hangUp"), run: () => calls.hangup(), look: "down", focus: true })}
      ${
        speaker === null
          ? nothing
          : round({ sign: "voice", words: t("calls.speaker"), run: () => calls.speaker(!speaker), pressed: speaker })
      }
    </div>`;
  }

  private endButtons(shown: ShownCall): unknown {
    // Phone comes first, then WhatsApp. A kind is dropped when the person has no such contact or
    // its first link has no address to open.
    const ways = offersOtherWays(shown)
      ? (["phone", "whatsapp"] as const).flatMap((kind) => {
          const method = contactOf(shown, kind);
          const action = method && contactLinks(method)[0];
          return action && "href" in action ? [{ kind, href: action.href }] : [];
        })
      : [];
    const person = this.from?.id ?? shown.others[0]?.id;
    const words = againWords(shown);
    // Null when the end gives no words for it, when no person is known, or when the hook refuses;
    // the button is then left out.
    const callAgain = words === null || person === undefined ? null : this.hooks.callAgain(person);
    // The ended call is dismissed before the new one starts. The function to call was fetched
    // while drawing, so it still works after hide() has cleared the caller.
    const again = () => {
      this.dismiss();
      callAgain?.();
    };
    // "Done" is the primary button only when it is the sole choice. It still takes the focus
    // whenever calling again is not offered, even beside a phone link.
    const isPlain = ways.length > 0 || callAgain !== null;
    return html`<div class="qm-actions">
      ${ways.map(
        ({ kind, href }) => html`<a class="qm-button" href=${href} target="_blank" rel="noopener noreferrer"
          >${kind === "phone" ? t("calls.phone") : "WhatsApp"}</a
        >`,
      )}
      <button type="button" class="qm-button ${isPlain ? "" : "primary"}" ?data-focus=${!callAgain} @click=${() => this.dismiss()}>
        ${t("calls.done")}
      </button>
      ${callAgain ? html`<button type="button" class="qm-button primary" data-focus @click=${again}>${words}</button>` : nothing}
    </div>`;
  }
}

interface RoundButton {
  readonly sign: IconName;
  readonly words: string;
  readonly run: () => void;
  /** "down": ends the call. */
  readonly look?: "primary" | "down";
  /** Of one that stays pressed. */
  readonly pressed?: boolean;
  /**
   * Marks the button that show() focuses when the phase changes; each set above marks one.
   */
  readonly focus?: boolean;
}

/**
 * An undefined `pressed` removes aria-pressed, while false writes it, so a toggle that is off is
 * still announced as a toggle. The visible words are hidden from screen readers because the label
 * already says them.
 */
const round = ({ sign, words, run, look, pressed, focus = false }: RoundButton) => html`<div class="qm-call-button">
  <button
    type="button"
    class="qm-button ${look ?? ""}"
    aria-label=${words}
    aria-pressed=${pressed ?? nothing}
    ?data-focus=${focus}
    @click=${run}
  >
    ${icon(sign)}
  </button>
  <span aria-hidden="true">${words}</span>
</div>`;

/**
 * Rows are keyed by id, so a row stays with its person when others join or the order changes.
 * People who left stay listed with their state, unlike in faces().
 */
const people = (others: readonly CallParticipant[]) => html`<ul class="qm-rows" aria-label=${t("calls.inThisCall")}>
  ${repeat(
    others,
    ({ id }) => id,
    ({ name, state }) => html`<li class="qm-row" data-state=${state}>
      ${face(null, name || t("calls.member"))}<span>${name || t("calls.member")}</span>
      <span class="qm-hint">${t(PEER_STATE_WORDS[state] as "calls.peer.left")}</span>
    </li>`,
  )}
</ul>`;
