// The on-screen keyboard: how much of the page it covers, and the surface that is lifted clear of it.
import { boxOf, heightOf } from "./box.ts";
import type { LayoutParts } from "./layoutParts.ts";
import { criticalBottomOver } from "./modalHost.ts";

/** What can be lifted as a whole: the bar with its task, a card, a dialog. */
const SURFACES = ".qm-taskbar, .qm-cardslot > *, .qm-modal-host > *";

/** With less room than this, such as under an alarm, the title and the field alone fill a task. */
const LOW_PX = 240;

/** Less than this is a toolbar of the browser. */
const KEYBOARD_PX = 80;

const isTyped = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement &&
  (element.isContentEditable ||
    element.matches("textarea, input:not([type=checkbox], [type=radio], [type=button], [type=range], [type=file])"));

export class KeyboardInset {
  private readonly parts: LayoutParts;
  private readonly changed: () => void;
  private lifted: HTMLElement | null = null;
  /** The field and the keyboard's top for which the field was brought into view. */
  private revealed: { readonly field: Element; readonly top: number } | null = null;

  /** As the phone's host reports it, with the window's height when it rose. */
  private native = 0;
  private roseAt = 0;
  /** The window's height while no keyboard was there, for this width. */
  private full = { width: 0, height: 0 };
  private viewHeight = 0;
  private resizedSinceFocus = false;
  /** The user closed the keyboard, and the field kept the focus: nothing is lifted until the next focus. */
  private putAway = false;

  /** Pixels of the window that the keyboard covers. */
  covered = 0;

  constructor(parts: LayoutParts, changed: () => void) {
    this.parts = parts;
    this.changed = changed;
    window.visualViewport?.addEventListener("resize", changed);
    window.visualViewport?.addEventListener("scroll", changed);
    window.addEventListener("resize", () => {
      this.resizedSinceFocus = true;
    });
    parts.shell.addEventListener("focusin", () => {
      this.putAway = false;
      this.resizedSinceFocus = false;
      changed();
    });
    parts.shell.addEventListener("focusout", () => setTimeout(changed));
  }

  /** The height that the phone's host reports; 0 when the keyboard is gone. */
  setNative(height: number): void {
    if (height > 0 && this.native === 0) this.roseAt = innerHeight;
    if (height === 0 && this.native > 0 && innerHeight === this.roseAt) this.putAway = true;
    this.native = height;
    this.changed();
  }

  /** The field that is being typed into. */
  get field(): HTMLElement | null {
    const { activeElement } = document;
    return !this.putAway && isTyped(activeElement) && this.parts.shell.contains(activeElement) ? activeElement : null;
  }

  /** No more than a hair of the field lies outside the surface that scrolls it, or outside the screen. */
  fieldInView(): boolean {
    const { field } = this;
    if (!field) return true;
    const { top, bottom } = boxOf(field);
    return bottom > top && top < innerHeight && bottom > 0;
  }

  /** Takes the lift away, so that the page can be measured as it lies. */
  drop(): void {
    this.lifted?.classList.remove("qm-kbd-lift", "qm-kbd-fit", "qm-kbd-low");
  }

  /** Measures the keyboard and lifts the surface that holds the field. Answers how far the bottom bar is lifted. */
  sync(criticalBottom: number): number {
    this.drop();
    this.measure();
    const { field, covered } = this;
    const { style } = this.parts.shell;
    style.setProperty("--kbd-inset", `${Math.max(covered, this.native)}px`);
    style.setProperty("--kbd-over", `${covered}px`);
    this.lifted = covered > 0 ? (field?.closest<HTMLElement>(SURFACES) ?? null) : null;
    if (!this.lifted || !field) {
      this.revealed = null;
      style.setProperty("--kbd-lift", "0px");
      return 0;
    }
    const top = innerHeight - covered;
    const box = boxOf(this.lifted);
    const lift = Math.max(0, box.bottom - top);
    // A task may stand beside the readouts.
    const isTask = this.lifted === this.parts.taskbar;
    const room = Math.max(0, top - (isTask ? criticalBottomOver(box, this.parts) : criticalBottom));
    style.setProperty("--kbd-lift", `${lift}px`);
    style.setProperty("--kbd-max-h", `${room}px`);
    this.lifted.classList.add("qm-kbd-lift");
    this.lifted.classList.toggle("qm-kbd-fit", heightOf(box) > room);
    this.lifted.classList.toggle("qm-kbd-low", heightOf(box) > room && room < LOW_PX);
    this.reveal(field, top);
    return isTask ? lift : 0;
  }

  private measure(): void {
    const view = window.visualViewport;
    if (innerWidth !== this.full.width || innerHeight > this.full.height) {
      this.full = { width: innerWidth, height: innerHeight };
    }
    // A host that makes the window smaller has moved the page out of the keyboard's way already.
    const shrunk = this.full.height - innerHeight;
    let covered = Math.max(0, this.native - shrunk);
    // A page zoomed with two fingers shows less of itself without any keyboard.
    if (view && this.native === 0 && Math.abs(view.scale - 1) < 0.01) {
      const below = innerHeight - view.height - view.offsetTop;
      covered = below > KEYBOARD_PX ? below : 0;
      const grew = view.height > this.viewHeight + KEYBOARD_PX;
      if (this.covered > 0 && covered === 0 && grew && !this.resizedSinceFocus) this.putAway = true;
      this.viewHeight = view.height;
    }
    this.covered = covered;
  }

  private reveal(field: HTMLElement, top: number): void {
    if (this.revealed?.field === field && this.revealed.top === top) return;
    this.revealed = { field, top };
    field.scrollIntoView({ block: "nearest" });
  }
}
