// The menus that open over the task bar: ways to anchor, and who is aboard what.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { DOWN, moveFocus, TO_ENDS } from "../../elements/focusKeys.ts";
import { type IconName, icon } from "../../elements/icon.ts";
import { View } from "../../elements/view.ts";
import { BackStep } from "../../run/backStack.ts";
import type { AnchoringMode } from "../anchoring/anchoringState.ts";

/**
 * What a subclass hands to the menu for one line of it; entry() turns it into a button.
 */
interface MenuEntry {
  readonly icon: IconName;
  readonly title: string;
  readonly sub?: string;
  readonly danger?: boolean;
  /** A line above it. */
  readonly apart?: boolean;
  /** An entry whose guard fails does nothing and leaves the menu open. */
  readonly guard?: () => boolean;
  readonly run: () => void;
}

/**
 * The empty kinds let a list say `condition && entry`; template() drops them before drawing.
 */
type Entry = MenuEntry | null | false | undefined;

/** One that opens at a button; Back, Escape and a press beside it close it. */
abstract class ConsoleMenu {
  protected readonly view = new View(() => this.template());
  /**
   * The `hidden` of this element is the whole state of open and closed; no flag is kept beside it
   * that could disagree.
   */
  readonly root = this.view.root;
  private readonly changed: () => void;
  /**
   * Back closes the menu through close(), the same way as every other ending, so the listener and
   * the focus are dealt with there too.
   */
  private readonly back = new BackStep(() => this.close());
  private opener: Element | null = null;
  /**
   * An arrow function held in a field, because removeEventListener needs the very function that
   * was added. A press on the opener is let pass: closing here would make the click that follows
   * open the menu again.
   */
  private readonly beside = (event: Event) => {
    const { target } = event;
    if (target instanceof Node && !this.root.contains(target) && !this.opener?.contains(target)) this.close();
  };

  /** `changed` draws the button. */
  constructor(changed: () => void) {
    // Subclass fields are set only after this constructor has returned. So label() and entries(),
    // which may read them, must not be called here; the label waits for open().
    this.changed = changed;
    this.root.className = "qm-menu";
    this.root.setAttribute("role", "menu");
    this.root.hidden = true;
    // The items are looked up at each key, since entries come and go between drawings.
    this.root.addEventListener("keydown", (event) => void moveFocus(event, { ...DOWN, ...TO_ENDS }, this.items()));
  }

  protected abstract label(): string;
  protected abstract entries(): readonly Entry[];
  protected foot(): unknown {
    return nothing;
  }

  get isOpen(): boolean {
    return !this.root.hidden;
  }

  toggle(opener: Element | null): void {
    if (this.isOpen) this.close();
    else this.open(opener);
  }

  /**
   * The order counts: the root must be visible and its entries drawn at once, or there would be no
   * item that could take the focus. The state is already "open" when `changed` draws the button.
   */
  open(opener: Element | null): void {
    if (this.isOpen) return;
    this.opener = opener;
    this.root.hidden = false;
    this.root.setAttribute("aria-label", this.label());
    this.view.drawNow();
    this.back.set(true);
    // Listens in the capture phase, so a press is heard even where an element stops it from
    // bubbling. close() must pass the same `true`, or the listener would stay.
    window.addEventListener("pointerdown", this.beside, true);
    this.items()[0]?.focus({ preventScroll: true });
    this.changed();
  }

  /**
   * May be called at any time; a closed menu returns at once. The root is hidden before the Back
   * step is given up, so a call that came back here from that would find nothing left to do.
   */
  close(): void {
    if (!this.isOpen) return;
    // Asked before hiding, because a hidden element can lose the focus. It goes back to the opener
    // only if it was in the menu, so a user who has moved on elsewhere is not pulled back.
    const hadFocus = this.root.contains(document.activeElement);
    this.root.hidden = true;
    this.back.set(false);
    window.removeEventListener("pointerdown", this.beside, true);
    if (hadFocus && this.opener instanceof HTMLElement) this.opener.focus({ preventScroll: true });
    this.changed();
  }

  private items(): NodeListOf<HTMLElement> {
    return this.root.querySelectorAll<HTMLElement>("[role=menuitem]");
  }

  private template(): unknown {
    // Only the empty kinds go; the rest keep their order.
    const entries = this.entries().filter((entry) => entry !== null && entry !== false && entry !== undefined);
    return html`${entries.map((entry) => this.entry(entry))}${this.foot()}`;
  }

  private entry({ icon: name, title, sub, danger = false, apart = false, guard, run }: MenuEntry): unknown {
    const choose = () => {
      // Asked at the press, not at the drawing, so it judges the facts of that moment.
      if (guard && !guard()) return;
      // Closes first, so run() starts with the focus already handed back and the Back step given
      // up; whatever run() opens or focuses then stands undisturbed.
      this.close();
      run();
    };
    return html`${apart ? html`<hr />` : nothing}<button
        type="button"
        class="qm-menu-item"
        role="menuitem"
        ?data-danger=${danger}
        @click=${choose}
      >${icon(name)}<span>${title}${sub === undefined ? nothing : html`<small>${sub}</small>`}</span></button>`;
  }
}

export interface AnchorMenuCallbacks {
  readonly onAnchorContinue: () => void;
  readonly onCancelAnchoring: () => void;
  readonly onReanchor: () => void;
  readonly onStartAnchoring: () => void;
  readonly onAlreadyDown: () => void;
  readonly onSternTo?: () => void;
  readonly onHelp?: () => void;
}

/**
 * Its facts are pushed in one by one through the setters, each of which draws anew; entries() puts
 * them together. The callbacks are fixed for its life.
 */
export class AnchorMenu extends ConsoleMenu {
  private readonly callbacks: AnchorMenuCallbacks;
  private mode: AnchoringMode = "chart";
  /**
   * Null when no step waits; an empty string is a waiting step without a name, which gets the
   * plain "continue".
   */
  private step: string | null = null;
  private canCancel = false;
  private previous: { readonly place: string | null } | null = null;
  private isDropOnTrack = false;

  constructor(callbacks: AnchorMenuCallbacks, changed: () => void) {
    super(changed);
    this.callbacks = callbacks;
  }

  setMode(mode: AnchoringMode): void {
    this.mode = mode;
    // The ways to anchor belong to the chart, so a menu still open when a step begins goes away.
    if (mode !== "chart") this.close();
    this.view.draw();
  }

  /** The step that was folded away, and whether there is an anchoring to cancel. */
  setContinue(step: string | null, canCancel: boolean): void {
    this.step = step;
    this.canCancel = canCancel;
    this.view.draw();
  }

  /** A raised anchor can be set again, at a place with that name; none: it can't. */
  setPrevious(previous: { readonly place: string | null } | null): void {
    this.previous = previous;
    this.view.draw();
  }

  /** The drop of an anchor that is down can be looked for on the boat's track. */
  setDropOnTrack(on: boolean): void {
    this.isDropOnTrack = on;
    this.view.draw();
  }

  /** A step waits: the menu says how to go on with it. */
  get hasFolded(): boolean {
    return this.step !== null;
  }

  get canReanchor(): boolean {
    return this.previous !== null;
  }

  protected label(): string {
    return t("anchorConsole.anchorMenu");
  }

  protected entries(): readonly Entry[] {
    const { callbacks, step, previous } = this;
    // Null for no previous anchor and for one without a name; only the second reaches the title,
    // as the entry needs `previous`.
    const place = previous?.place ?? null;
    return [
      step !== null && {
        icon: "play",
        title: step === "" ? t("anchorConsole.continue") : t("anchorConsole.continueStep", { step }),
        run: callbacks.onAnchorContinue,
      },
      this.canCancel && {
        icon: "cross",
        title: t("anchorConsole.cancelAnchoring"),
        danger: true,
        apart: step !== null,
        run: callbacks.onCancelAnchoring,
      },
      previous && {
        icon: "again",
        title: place === null ? t("anchorConsole.reanchorLastSpot") : t("anchorConsole.reanchorAt", { place }),
        sub: t("anchorConsole.reanchorSub"),
        // Reads the field and not the `previous` above, which is the value from the time of
        // drawing.
        guard: () => this.previous !== null,
        run: callbacks.onReanchor,
      },
      {
        icon: "anchor",
        title: t("anchorConsole.startAnchor"),
        sub: t("anchorConsole.startAnchorSub"),
        apart: step !== null || this.canCancel,
        // The entry stays listed at anchor, but a press then does nothing.
        guard: () => this.mode !== "anchored",
        run: callbacks.onStartAnchoring,
      },
      {
        icon: "clock",
        title: t("anchorConsole.alreadyDown"),
        sub: t(this.isDropOnTrack ? "anchorConsole.findDrop" : "anchorConsole.placeOnChart"),
        run: callbacks.onAlreadyDown,
      },
      callbacks.onSternTo && {
        icon: "stern",
        title: t("anchorConsole.sternTo"),
        sub: t("anchorConsole.sternToSub"),
        run: callbacks.onSternTo,
      },
      callbacks.onHelp && { icon: "help", title: t("anchorConsole.help"), apart: true, run: callbacks.onHelp },
    ];
  }
}

export interface AboardMenuCallbacks {
  readonly onAboard: (ashore: boolean) => void;
  readonly onDisembark?: () => void;
  readonly onDisband?: () => void;
  readonly onJoinByInvite?: () => void;
  readonly onBoard?: (vessel: string) => void;
}

export interface AboardChoice {
  readonly onVessel: boolean;
  /** Other devices are aboard her too. */
  readonly others: boolean;
  readonly board: readonly { readonly id: string; readonly name: string }[];
}

/**
 * Which entries it offers hangs on three things: the vessel this device belongs to, whether it has
 * a boat at all, and which callbacks were given.
 */
export class AboardMenu extends ConsoleMenu {
  private readonly callbacks: AboardMenuCallbacks;
  private choice: AboardChoice = { onVessel: false, others: false, board: [] };
  private ashore = false;
  private onBoat = true;

  constructor(callbacks: AboardMenuCallbacks, changed: () => void) {
    super(changed);
    this.callbacks = callbacks;
  }

  setChoice(choice: AboardChoice): void {
    this.choice = choice;
    this.view.draw();
  }

  /**
   * Without a boat the aboard and ashore entry goes, and foot() says so in its place.
   */
  setAboard(ashore: boolean, onBoat: boolean): void {
    this.ashore = ashore;
    this.onBoat = onBoat;
    this.view.draw();
  }

  protected label(): string {
    return t("anchorConsole.thisDevice");
  }

  protected entries(): readonly Entry[] {
    const { callbacks, ashore } = this;
    const { onVessel, others, board } = this.choice;
    const { onDisembark, onDisband, onBoard, onJoinByInvite } = callbacks;
    // Other boats are offered only to a device that is on no vessel. With two of them on the list,
    // a boat of its own and an invite callback the menu has four entries: ashore or aboard, the
    // two boats, and the invite.
    const boats = onVessel || !onBoard ? [] : board;
    return [
      this.onBoat && {
        icon: ashore ? "boat" : "ashore",
        title: t(ashore ? "anchorConsole.imAboard" : "anchorConsole.imAshore"),
        sub: t(ashore ? "anchorConsole.backOnBoat" : "anchorConsole.goingAshoreSub"),
        run: () => callbacks.onAboard(ashore),
      },
      onVessel &&
        onDisembark && {
          icon: "leave",
          title: t("anchorConsole.disembark"),
          sub: t("anchorConsole.disembarkSub"),
          run: onDisembark,
        },
      onVessel &&
        others &&
        onDisband && {
          icon: "people",
          title: t("anchorConsole.disband"),
          sub: t("anchorConsole.disbandSub"),
          danger: true,
          run: onDisband,
        },
      ...boats.map(
        ({ id, name }): MenuEntry => ({
          icon: "boat",
          title: t("anchorConsole.board", { name }),
          sub: t("anchorConsole.boardSub"),
          // `boats` is empty without onBoard, but the type checker can't follow that into this
          // function, hence the `?.`.
          run: () => onBoard?.(id),
        }),
      ),
      !onVessel &&
        onJoinByInvite && {
          icon: "code",
          title: t("anchorConsole.joinInvite"),
          sub: t("anchorConsole.joinInviteSub"),
          run: onJoinByInvite,
        },
    ];
  }

  protected override foot(): unknown {
    return this.onBoat ? nothing : html`<p class="qm-menu-line">${t("anchorConsole.noBoatLine")}</p>`;
  }
}
