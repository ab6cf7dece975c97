// Whether a dialog is open, and the part of the screen that dialogs may take: never that of an alarm.
import { Listeners, type Release } from "../../storage/listeners.ts";
import { areaOf, type Box, boxOf, heightOf, overlaps, shownChildren, widthOf } from "./box.ts";
import type { LayoutParts } from "./layoutParts.ts";

/** A dialog that opens this soon after a touch was asked for by it. */
const ASKED_MS = 1500;

const WATCHED = { attributes: true, attributeFilter: ["style", "class", "hidden"] };

export class ModalHost {
  private readonly parts: LayoutParts;
  private readonly gestureAt: () => number;
  private readonly changes = new Listeners<boolean>();
  private readonly attributes: MutationObserver;
  private known = new Set<Element>();
  private shown: readonly HTMLElement[] = [];
  /** An alarm has the screen: the dialogs that were open wait under it. */
  private yielded = false;
  open = false;

  /** `changed` is called when a dialog opens or closes. */
  constructor(parts: LayoutParts, gestureAt: () => number, changed: () => void) {
    this.parts = parts;
    this.gestureAt = gestureAt;
    // The keyboard's lift changes a dialog's class at every fit: only dialogs that come or go ask for another.
    const sync = () => {
      const before = this.shown;
      this.sync();
      if (before.length !== this.shown.length || before.some((dialog, i) => dialog !== this.shown[i])) changed();
    };
    this.attributes = new MutationObserver(sync);
    new MutationObserver(sync).observe(parts.modalHost, { childList: true });
  }

  onChange(hear: (open: boolean) => void): Release {
    return this.changes.add(hear);
  }

  /** Hides the open dialogs until they are asked for again. */
  yield(): void {
    this.yielded = true;
    this.parts.modalHost.classList.add("yielded");
    this.sync();
  }

  /** Shown dialogs that shade what lies behind them. */
  private dialogs(): HTMLElement[] {
    const children = [...this.parts.modalHost.children].slice(1);
    return children.filter((child): child is HTMLElement => {
      if (!(child instanceof HTMLElement) || child.dataset.scrimless !== undefined) return false;
      return !child.hidden && getComputedStyle(child).display !== "none";
    });
  }

  sync(): void {
    const { modalHost, shell } = this.parts;
    const isNew = this.watchChildren();
    this.shown = this.dialogs();
    if (this.yielded && performance.now() - this.gestureAt() < ASKED_MS) {
      if (this.shown.some((dialog) => isNew.has(dialog) && !dialog.classList.contains("qm-call"))) {
        this.yielded = false;
        modalHost.classList.remove("yielded");
      }
    }
    const open = !this.yielded && this.shown.length > 0;
    modalHost.classList.toggle("active", open);
    shell.classList.toggle("qm-modal-open", open);
    if (open === this.open) return;
    this.open = open;
    this.changes.tell(open);
  }

  /** Answers the children that came since. */
  private watchChildren(): ReadonlySet<Element> {
    const children = new Set([...this.parts.modalHost.children].slice(1));
    const added = new Set([...children].filter((child) => !this.known.has(child)));
    for (const child of added) this.attributes.observe(child, WATCHED);
    this.known = children;
    return added;
  }

  /** The floating report button steps back where a dialog lies over it. */
  markReport(): void {
    for (const { element, box } of shownChildren(this.parts.regions.report)) {
      const under = this.open && this.shown.some((dialog) => overlaps(boxOf(dialog), box));
      element.toggleAttribute("data-under-dialog", under);
    }
  }
}

/** Where dialogs begin, in a shell that begins at the page's corner. */
interface DialogArea {
  readonly top: number;
  readonly left: number;
}

/** No dialog is wider or higher: more room than that is no gain. */
const DIALOG_PX = 640;

function criticalBoxes({ regions }: LayoutParts): { readonly alerts: readonly Box[]; readonly hud: readonly Box[] } {
  const alerts = shownChildren(regions.alert).map(({ box }) => box);
  const band = shownChildren(regions.band);
  const isHud = (element: Element) => element.classList.contains("qm-hud");
  for (const { element, box } of band) {
    if (!isHud(element) && (element.matches(".qm-status-safety") || element.querySelector(".qm-status-safety"))) {
      alerts.push(box);
    }
  }
  const hud = band.flatMap(({ element, box }) => (isHud(element) ? [box] : []));
  return { alerts, hud };
}

/** A photo is looked at on the whole page. Under an alarm it leaves the readouts their place, as every dialog does. */
export function showsPhoto({ modalHost, regions }: LayoutParts): boolean {
  return modalHost.lastElementChild?.matches(".qm-viewer") === true && shownChildren(regions.alert).length === 0;
}

export function criticalArea(parts: LayoutParts): DialogArea {
  const { alerts, hud } = criticalBoxes(parts);
  return dialogArea(boxOf(parts.shell), alerts, showsPhoto(parts) ? [] : hud);
}

/** Where the alarms and readouts end that a column of the page has above it. */
export function criticalBottomOver({ left, right }: Box, parts: LayoutParts): number {
  const { alerts, hud } = criticalBoxes(parts);
  const above = [...alerts, ...hud].filter((box) => box.left < right && box.right > left);
  return Math.max(0, ...above.map(({ bottom }) => bottom));
}

/**
 * Under the alarms and readouts, or right of the readouts where that leaves more. On a phone held sideways the alarms
 * may stand in the readouts' column: what is left under them shows nothing of a dialog, and it begins beside both.
 */
export function dialogArea(room: Box, alerts: readonly Box[], hud: readonly Box[]): DialogArea {
  const bottomOf = (boxes: readonly Box[]) => Math.max(0, ...boxes.map(({ bottom }) => bottom));
  const rightOf = (boxes: readonly Box[]) => Math.max(0, ...boxes.map(({ right }) => right));
  const within = (area: DialogArea) => ({ ...room, ...area });
  const below = { top: bottomOf([...alerts, ...hud]), left: 0 };
  const besideHud = { top: bottomOf(alerts), left: rightOf(hud) };
  const usual = areaOf(within(besideHud)) > areaOf(within(below)) ? besideHud : below;
  const besideAll = { top: 0, left: rightOf([...alerts, ...hud]) };
  return usedOf(within(besideAll)) > usedOf(within(usual)) ? besideAll : usual;
}

const usedOf = (box: Box): number =>
  Math.max(0, Math.min(DIALOG_PX, widthOf(box))) * Math.max(0, Math.min(DIALOG_PX, heightOf(box)));
