// One list of places: its name, notes and places, which its owner and those she lets may change.
import { html, nothing } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { t } from "../../../src/i18n/index.ts";
import { LatestRead } from "../../../src/latestRead.ts";
import { kindLabel, placeKindOf } from "../../../src/places/placeKinds.ts";
import { PLACE_LIMITS } from "../../../src/places/placeLimits.ts";
import { confirmDialog } from "../../elements/dialogs.ts";
import { StatusLine } from "../../elements/statusLine.ts";
import { View } from "../../elements/view.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import type { Friend } from "../../model/friends/friend.ts";
import type { ChartPlaces } from "../../model/places/chartPlaces.ts";
import { changeList, shareList } from "../../model/places/placeCalls.ts";
import {
  type ListItem,
  type ListMember,
  type PlaceLists,
  type ReadList,
  readPlaceList,
} from "../../model/places/placeLists.ts";
import { listMembers } from "./listMembers.ts";
import "./places.css";

interface ListHost {
  readonly tasks: TaskPanel;
  readonly lists: PlaceLists;
  readonly places: ChartPlaces;
  readonly account: () => string | null;
  readonly friends: () => readonly Friend[];
  readonly openPlace: (item: ListItem) => void;
  readonly back: () => void;
}

/**
 * The one name under which the panel is opened, closed and recognised as current.
 */
const TASK = "place-list";
/** Nobody tells of what others change in a list, nor that it is shared no more. */
const AGAIN_MS = 30_000;
/**
 * A function, so the words are looked up when they are needed and not when the module loads.
 */
const backFrom = () => t("placeEdits.yours.title");

/**
 * One page object serves list after list. What it draws comes from `shown`: the backend's answer
 * if there is one, else the device's own copy. Changes go through `change`, which runs them in
 * order, and each is followed by a read, so the page shows what the backend kept and not what was
 * typed.
 */
export class PlaceListPage {
  private readonly host: ListHost;
  private readonly view = new View(() => this.template());
  private readonly status = new StatusLine(() => this.view.draw());
  /**
   * Its value is undefined before there is an answer and null when the backend has no such list.
   * The two are treated differently: the second ends the repeated reading.
   */
  private readonly list = new LatestRead<ReadList | null>(() => this.view.draw());
  private id = "";
  private timer: ReturnType<typeof setInterval> | undefined;
  /** The last change that was asked for. */
  private turn: Promise<unknown> = Promise.resolve();

  constructor(host: ListHost) {
    this.host = host;
    this.view.root.className = "qm-places-card";
    this.view.close();
    // Without stopping the interval, the page would go on reading a list that nobody looks at.
    host.tasks.onClose(TASK, () => {
      clearInterval(this.timer);
      this.view.close();
    });
    // The device's lists feed `known`, so a change there can alter what is shown, or show that the
    // list is gone.
    host.lists.onChange(() => this.view.draw());
  }

  /**
   * Can be called while the page is already open, for the same list or another one.
   */
  open(id: string): void {
    const { tasks, back } = this.host;
    this.id = id;
    // Drops the answer for the list before, which would otherwise be drawn under the new id until
    // its own answer is there.
    this.list.forget();
    this.status.clear();
    this.view.open();
    // A general title serves if the device doesn't know the list; `read` puts in the real name.
    const name = this.known?.name ?? t("placeEdits.list");
    tasks.open(TASK, name, [this.view.root], { surface: "sheet", back, backFrom });
    void this.read();
    // An interval from an earlier `open` must end first, since its handle is about to be
    // overwritten and it could then no longer be stopped.
    clearInterval(this.timer);
    this.timer = setInterval(() => this.readAgain(), AGAIN_MS);
  }

  /**
   * Skips a turn while the page is out of sight or a change is under way, and reads no more once
   * the list is gone. A first read that failed leaves the value undefined, so it is tried again
   * here.
   */
  private readAgain(): void {
    if (document.visibilityState === "visible" && !this.status.busy && this.list.value !== null) void this.read();
  }

  reopen(): void {
    this.open(this.id);
  }

  private async read(): Promise<boolean> {
    // The outcome is false when this read brought nothing to act on, and then neither the lists
    // nor the title are touched.
    const isRead = await this.list.read(() => readPlaceList(this.id));
    // It was deleted on another device, or is shared no more: what was read before still names it.
    if (isRead && this.list.value === null) void this.host.lists.refresh();
    const { tasks } = this.host;
    // The answer may come after another panel has been opened, whose title must stay as it is.
    if (isRead && this.list.value && tasks.current === TASK) tasks.retitle(this.list.value.name, backFrom);
    return isRead;
  }

  /**
   * Looked up on each use, since the lists may have changed. Undefined when the device doesn't
   * have this one.
   */
  private get known() {
    return this.host.lists.current.find(({ id }) => id === this.id);
  }

  /** As the backend told it; else what the device knows, such as a list that was not sent yet. */
  private get shown(): ReadList | null {
    const { list, known, host } = this;
    // A null answer falls through to the device's copy as well. That is why `read` refreshes the
    // lists on null: the page says that the list is gone only once the copy has gone too.
    if (list.value) return list.value;
    if (!known) return null;
    // The device keeps only the ids, and the rest comes from the chart. With places "a" and "b" of
    // which the chart finds just "a", one item is shown. Notes aren't known here, so they are
    // null.
    const items = known.places.flatMap((id): ListItem[] => {
      const place = host.places.find(id);
      return place ? [{ ...place, placeId: id, note: null }] : [];
    });
    return { ...known, members: null, items };
  }

  /** One after the other: a note that is typed while the last one is still on its way goes after it. */
  private change(run: () => Promise<void>): Promise<boolean> {
    const { status, host } = this;
    status.busy = true;
    status.clear();
    // Waits for the change before it. Errors are caught inside, so a change that fails gives false
    // and the next one still starts.
    const turn: Promise<boolean> = this.turn.then(async () => {
      try {
        await run();
        // Not awaited: the next change needn't wait until the device's lists are up to date.
        void host.lists.refresh();
        return true;
      } catch (error) {
        status.fail(t("placeEdits.notSaved", { why: error instanceof Error ? error.message : "" }));
        // Another device may have deleted it.
        void this.read();
        return false;
      } finally {
        // Only the last change asked for ends the busy state. If A and B are waiting, `this.turn`
        // is already B's when A ends, so the page stays busy until B is through.
        if (this.turn === turn) status.busy = false;
        this.view.draw();
      }
    });
    // Set before the callback above can run, since `then` calls it later. The comparison in there
    // relies on this.
    this.turn = turn;
    return turn;
  }

  private async rename({ id, name }: ReadList, typed: string): Promise<void> {
    // Spaces around the name don't count: the same name with a space after it sends nothing. An
    // empty name is refused here with words and never reaches the backend.
    const p_name = typed.trim();
    if (p_name === name) return;
    if (p_name === "") return this.status.fail(t("placeEdits.nameTheList"));
    if (await this.change(() => changeList(id, { p_name }))) await this.read();
  }

  private async note({ id }: ReadList, { placeId, note }: ListItem, typed: string): Promise<void> {
    // A missing note and an empty one are the same here, so spaces typed where there was no note
    // send nothing. Clearing a note that was there does send an empty text.
    if (typed.trim() === (note ?? "")) return;
    const p_notes = [{ place: placeId, note: typed.trim() }];
    if (await this.change(() => changeList(id, { p_notes }))) await this.read();
  }

  private async remove({ id }: ReadList, { placeId }: ListItem): Promise<void> {
    // A read follows only on success, because `change` itself reads again after a failure.
    if (await this.change(() => changeList(id, { p_remove: [placeId] }))) await this.read();
  }

  /**
   * The owner deletes the list itself. Anyone else only leaves it, by setting the role of their
   * own account to null.
   */
  private async end({ id, role }: ReadList): Promise<void> {
    const isOwner = role === "owner";
    const isSure = await confirmDialog({
      title: t(isOwner ? "placeEdits.deleteListTitle" : "placeEdits.leaveListTitle"),
      lead: t(isOwner ? "placeEdits.deleteListLead" : "placeEdits.leaveListLead"),
      yes: t(isOwner ? "placeEdits.deleteList" : "placeEdits.leave"),
      danger: true,
    });
    // Asked for after the question, since the sailor may have signed out while it was open.
    const account = this.host.account();
    if (!isSure || account === null) return;
    const isDone = await this.change(() =>
      isOwner ? changeList(id, { p_delete: true }) : shareList(id, account, null),
    );
    // After a failure the page stays open, so that the status line can say why.
    if (isDone) this.host.back();
  }

  private template(): unknown {
    const { list, shown, status } = this;
    if (!shown) {
      // Nothing to show after a finished read means that the list is gone. Before that it is
      // either still being read or couldn't be read.
      if (list.state === "ready") return html`<p class="qm-line">${t("placeEdits.listGone")}</p>`;
      const words = list.state === "reading" ? t("placeEdits.reading") : t("places.readListFailed");
      return html`<p class="qm-line" role="status">${words}</p>`;
    }
    const { role, name, items } = shown;
    // Only what the backend has can be changed there.
    const mayChange = role !== "view" && list.value !== undefined;
    const isOwner = role === "owner";
    // The inputs are bound to `defaultValue`, not `value`, so a redraw doesn't overwrite a text
    // that is being typed. Rows are keyed by place, so when one is removed, the others keep their
    // own elements and what was typed in them. Sharing and ending need the backend's answer, so a
    // list known only to the device offers neither.
    return html`
      ${isOwner ? nothing : html`<p class="qm-line">${whoseList(shown)}</p>`}
      ${
        isOwner && mayChange
          ? html`<label class="qm-field">
              ${t("placeEdits.listName")}
              <input
                class="qm-input"
                maxlength=${PLACE_LIMITS.listNameLength}
                .defaultValue=${name}
                @change=${({ target }: Event) => target instanceof HTMLInputElement && void this.rename(shown, target.value)}
              />
            </label>`
          : nothing
      }
      ${status.line()}
      <h3>${t("placeEdits.places")}</h3>
      <ul class="qm-rows">
        ${repeat(
          items,
          ({ placeId }) => placeId,
          (item) => this.row(shown, item, mayChange),
        )}
      </ul>
      ${items.length === 0 ? html`<p class="qm-line">${t("placeEdits.noPlaces")}</p>` : nothing}
      ${isOwner && list.value ? this.sharing(list.value) : nothing}
      ${
        list.value
          ? html`<div class="qm-actions">
              <button type="button" class="qm-button danger" ?disabled=${status.busy} @click=${() => this.end(shown)}>
                ${t(isOwner ? "placeEdits.deleteList" : "placeEdits.leaveList")}
              </button>
            </div>`
          : nothing
      }
    `;
  }

  private sharing(list: ReadList): unknown {
    // Gives false if the change failed, else whether the read after it went through.
    const share = async (account: string, role: ListMember["role"] | null) =>
      (await this.change(() => shareList(list.id, account, role))) && this.read();
    // Members may be null even in a list that was read; they are then taken as none.
    const members = list.members ?? [];
    return listMembers({ members, friends: this.host.friends(), isBusy: this.status.busy, share });
  }

  private row(list: ReadList, item: ListItem, mayChange: boolean): unknown {
    const { name, kind, area, note } = item;
    // A kind that placeKindOf doesn't know is left out of the line below the name. With the label
    // "Anchorage" and the area "North Bay" it reads "Anchorage · North Bay", and without an area
    // just "Anchorage".
    const known = placeKindOf(kind);
    const sub = [...(known ? [t(kindLabel(known))] : []), ...(area ? [area] : [])].join(" · ");
    const label = t("placeEdits.noteFor", { name });
    // Runs on the change event, so a note is sent when the field is left or Enter is pressed, not
    // at each key.
    const noted = ({ target }: Event) => target instanceof HTMLInputElement && void this.note(list, item, target.value);
    // Whoever may not change the list sees the note as plain text, and nothing at all where there
    // is none.
    return html`<li>
      <button type="button" class="qm-row" @click=${() => this.host.openPlace(item)}>
        <span class="qm-places-row"><strong>${name}</strong><span>${sub}</span></span>
      </button>
      ${
        mayChange
          ? html`<div class="qm-places-new-list">
              <input
                class="qm-input"
                maxlength=${PLACE_LIMITS.whyLength}
                placeholder=${t("placeEdits.note")}
                aria-label=${label}
                .defaultValue=${note ?? ""}
                @change=${noted}
              />
              <button
                type="button"
                class="qm-button"
                title=${t("placeEdits.yours.removeFromList")}
                @click=${() => this.remove(list, item)}
              >
                ${t("placeEdits.remove")}
              </button>
            </div>`
          : note
            ? html`<p class="qm-hint">${note}</p>`
            : nothing
      }
    </li>`;
  }
}

/**
 * Used for lists of others only. Without an owner's name it falls back to words that name nobody,
 * again in one form for editing and one for viewing.
 */
function whoseList({ owner, role }: ReadList): string {
  const mayEdit = role === "edit";
  if (owner) return t(mayEdit ? "placeEdits.listOfEdit" : "placeEdits.listOf", { name: owner });
  return t(mayEdit ? "placeEdits.listOfSailorEdit" : "placeEdits.listOfSailor");
}
