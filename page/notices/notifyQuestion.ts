// Asks within the page whether this device may notify, until that is answered once.
import { html, nothing } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { Listeners, type Release } from "../../storage/listeners.ts";
import { followed } from "../elements/view.ts";
import type { PushRegistration } from "../model/notices/pushRegistration.ts";
import type { DeviceTexts } from "../platform/deviceTexts.ts";

const ANSWER_KEY = "quillomarn:notify-answer";
/** Where earlier builds kept the answer. */
const OLDER_KEY = "quillomarn:notify-asked";

type Place = "boat" | "messages" | "friend";

const QUESTIONS: Readonly<Record<Place, (name: string) => string>> = {
  boat: () => t("menu.notify.ask.boat"),
  messages: () => t("menu.notify.ask.messages"),
  friend: (name) => t("menu.notify.ask.friend", { name }),
};

export interface NotifyQuestionOptions {
  /** Nothing where this device takes no pushes: then the page's own permission is asked for. */
  readonly push: PushRegistration | null;
  readonly asker: () => (() => Promise<void>) | null;
  readonly texts: DeviceTexts;
  /** Something about notifications is different now. */
  readonly changed: () => void;
}

export class NotifyQuestion {
  private readonly options: NotifyQuestionOptions;
  private readonly listeners = new Listeners<void>();
  private canAsk = false;

  constructor(options: NotifyQuestionOptions) {
    this.options = options;
    document.addEventListener("visibilitychange", () => {
      if (document.visibilityState === "visible") void this.check();
    });
    void this.check();
  }

  /** There is something to ask. */
  get isOpen(): boolean {
    return this.canAsk;
  }

  onChange(hear: () => void): Release {
    return this.listeners.add(hear);
  }

  /**
   * To be put into a screen's template. It draws by itself, and is nothing once there is nothing to ask. `name`: who was
   * asked to be a friend.
   */
  line(place: Place, name = ""): unknown {
    return followed(
      (changed) => this.onChange(changed),
      () => {
        if (!this.canAsk) return nothing;
        const words = QUESTIONS[place](name);
        return html`<div class="qm-card" role="group" aria-label=${words}>
        <p>${words}</p>
        <div class="qm-actions">
          <button type="button" class="qm-button" @click=${() => this.answer("not-now")}>
            ${t("menu.notify.ask.notNow")}
          </button>
          <button type="button" class="qm-button primary" @click=${() => this.answer("allow")}>
            ${t("menu.notify.ask.allow")}
          </button>
        </div>
      </div>`;
      },
    );
  }

  /** Also after a sign-in. */
  async check(): Promise<void> {
    const { push, asker, texts } = this.options;
    const mayAsk = push ? await push.canAsk() : asker() !== null;
    const canAsk = mayAsk && texts.getItem(ANSWER_KEY) === null && texts.getItem(OLDER_KEY) === null;
    if (canAsk === this.canAsk) return;
    this.canAsk = canAsk;
    this.listeners.tell();
  }

  async answer(answer: "allow" | "not-now"): Promise<void> {
    const { push, asker, texts, changed } = this.options;
    texts.setItem(ANSWER_KEY, answer);
    this.canAsk = false;
    this.listeners.tell();
    try {
      if (answer === "allow") await (push ? push.enable() : asker()?.());
    } catch (error) {
      console.warn("notifications not turned on", error);
    }
    changed();
  }
}
