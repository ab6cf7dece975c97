// The menu's page "Messages": the list of conversations, and the one that was opened from it or from elsewhere.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { flotillaThread } from "../../../src/watch/chat/chatThreads.ts";
import { Listeners } from "../../../storage/listeners.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { signInFirst } from "../../elements/signInFirst.ts";
import type { TaskPanel } from "../../layout/tasks.ts";
import type { ProfileCards } from "../../model/account/profileCards.ts";
import type { PageChatStore } from "../../model/chat/pageChatStore.ts";
import type { WayBack } from "../../model/social/socialOpeners.ts";
import type { MenuPage } from "../settings/menuPages.ts";
import { ChatView } from "./chatView.ts";
import { messageList } from "./messageList.ts";
import { type ThreadFacts, threadHead } from "./threadHead.ts";

/**
 * Names the task in the panel. `open`, the `onClose` handler and the test of `tasks.current` must
 * all use the same name, or a closed conversation would stay in `shown`.
 */
const THREAD = "thread";
/**
 * Is both the menu page's name and the target of the default way back, so the two have to stay
 * equal.
 */
const LIST = "messages";

export interface MessagesPageParts {
  readonly store: PageChatStore;
  readonly core: Pick<CoreHandle, "watchState" | "onWatchState">;
  readonly tasks: TaskPanel;
  readonly cards: ProfileCards;
  readonly facts: () => ThreadFacts;
  /** The account's flotillas. */
  readonly flotillas: () => readonly { readonly id: string }[];
  readonly openPerson: (id: string, name: string) => void;
  readonly question: () => unknown;
  readonly signIn: () => void;
}

export class MessagesPage {
  private readonly parts: MessagesPageParts;
  /**
   * Tells when the boat's id or name has changed. Both the open conversation and the menu page
   * listen to it, since the crew's thread and title depend on the boat.
   */
  private readonly aboard = new Listeners<void>();
  private shown: ChatView | null = null;

  constructor(parts: MessagesPageParts) {
    this.parts = parts;
    const { store, cards, tasks, core } = parts;
    store.onChange(() => this.draw());
    cards.onChange(() => this.draw());
    this.aboard.add(() => this.draw());
    let startId: string | undefined;
    let boat = "";
    core.onWatchState(({ crew }) => {
      // Who left a boat writes to her crew no more.
      const { id = "", name = "" } = crew?.crew?.vessel ?? {};
      // Watch states that leave id and name as they were cause no drawing. The key starts as an
      // empty string while no boat gives a single space, so the first report tells even when
      // nobody is aboard.
      if (boat !== `${id} ${name}`) {
        boat = `${id} ${name}`;
        this.aboard.tell();
      }
      // Another core does not know what is on the screen.
      if (crew?.startId !== startId) this.shown?.sightChanged();
      // Stored after the comparison above, which needs the former value to notice that the core
      // was started anew.
      startId = crew?.startId;
    });
    // However the panel comes to close the task, the view is closed and forgotten with it.
    tasks.onClose(THREAD, () => this.leave());
  }

  get menuPage(): MenuPage {
    const { store, cards, facts, signIn } = this.parts;
    return {
      ...{ name: LIST, icon: "message", titleKey: "messages.title", isOwn: true },
      // Null stands for no badge, so a count of zero is not shown.
      badge: () => (store.unread > 0 ? String(store.unread) : null),
      summary: () => (store.unread > 0 ? t("crewCore.chat.newMessages", { n: store.unread }) : ""),
      template: () => {
        if (facts().account === null) return signInFirst(signIn);
        // The list knows conversations by thread, so the ids of flotillas are turned into threads
        // here, at each drawing.
        const flotillas = () => this.parts.flotillas().map(({ id }) => flotillaThread(id));
        return html`${messageList({ store, facts, flotillas, open: (thread) => this.open(thread) })}`;
      },
      follows: [
        (changed) => store.onChange(changed),
        (changed) => cards.onChange(changed),
        (changed) => this.aboard.add(changed),
      ],
    };
  }

  /** The open conversation; the list follows what it shows. */
  draw(): void {
    // Draws the conversation alone. The list is drawn through `follows`, which names the same
    // three sources as the constructor.
    this.shown?.draw();
  }

  open(
    thread: string,
    way: WayBack = { back: () => void this.parts.tasks.openPage(LIST), backFrom: () => t("messages.title") },
  ): void {
    const { tasks, store, cards, facts, openPerson, question, signIn } = this.parts;
    // Opening what is already in front keeps its view as it is. The same thread behind another
    // task is built anew, which is why `tasks.current` is asked too.
    if (this.shown?.thread === thread && tasks.current === THREAD) return;
    this.leave();
    // They may be gone since they were last looked at.
    const { peer } = threadHead(facts(), thread);
    // Not awaited: the conversation opens with what is known, and a change in the cards draws it
    // again through `cards.onChange`.
    if (peer !== null) void cards.read(peer);
    const view = document.createElement("div");
    view.className = "qm-chat";
    // Carries the same `way`, so a conversation that is opened again still leads back to where it
    // was first opened from.
    const again = () => this.open(thread, way);
    tasks.open(THREAD, () => t("messages.title"), [view], { surface: "sheet", tall: true, ...way, again });
    // Set only after `tasks.open`: should that call close an earlier task of this name, `leave`
    // finds null and can't close the new view.
    this.shown = new ChatView(thread, {
      ...{ store, facts, openPerson, question, signIn, root: view, scroller: tasks.panel.body },
      titled: (title) => tasks.panel.show(title),
    });
  }

  /**
   * May be called twice in a row, as by `open` and by the panel's closing: the second time there
   * is nothing left to close.
   */
  private leave(): void {
    this.shown?.close();
    this.shown = null;
  }
}
