// The one card for forms about a spot on the chart, with its pin: a task, so that the chart stays in use beside it.
import type { LatLon } from "../../../src/geo.ts";
import type { Worded } from "../../../src/i18n/index.ts";
import type { TaskPanel } from "../../layout/tasks.ts";

export interface FormOptions {
  /** Where the pin stands. */
  readonly at?: LatLon | null;
  /** A tap on the chart moved the pin. */
  readonly moved?: (at: LatLon) => void;
  /** Typed words that come back when a form of the same key opens after this one was dismissed. */
  readonly words?: {
    readonly key: string;
    readonly fields: readonly (HTMLInputElement | HTMLTextAreaElement)[];
  };
}

export interface OpenForm<Value> extends FormOptions {
  readonly title: Worded;
  /** The form, in the order from top to bottom. */
  readonly parts: readonly (HTMLElement | null)[];
  /** Called once, however the form ends. */
  readonly done: (value: Value) => void;
  /** What it ends with when the user leaves it, or when something else takes the card's place. */
  readonly dismissed: Value;
}

export interface FormHost {
  readonly tasks: Pick<TaskPanel, "open" | "close" | "onClose" | "closing" | "current" | "panel">;
  /** Shows the pin there; null takes it away. */
  readonly pin: (at: LatLon | null) => void;
  /** A form with this pin has opened. */
  readonly shown: (at: LatLon) => void;
}

interface ShownForm {
  readonly options: FormOptions;
  /** The fields as the caller filled them. */
  readonly start: readonly string[];
  readonly end: () => void;
  at: LatLon | null;
  isPinHidden: boolean;
}

const TASK = "form";

export class DestinationCard {
  private readonly host: FormHost;
  private readonly kept = new Map<string, readonly string[]>();
  private open: ShownForm | null = null;
  /** The user closes the panel himself: what was typed is not wanted back. */
  private isLeaving = false;

  constructor(host: FormHost) {
    this.host = host;
    host.tasks.closing.add(() => {
      this.isLeaving = true;
    });
    host.tasks.onClose(TASK, () => this.left());
  }

  get isOpen(): boolean {
    return this.open !== null;
  }

  /** A tap on the chart belongs to the open form. */
  get takesTaps(): boolean {
    return this.open !== null && this.open.at !== null;
  }

  /** Answers how the form ends itself. */
  openForm<Value>({ title, parts, done, dismissed, ...options }: OpenForm<Value>): (value: Value) => void {
    this.dismiss();
    let isDone = false;
    const end = (value: Value) => {
      if (isDone) return;
      isDone = true;
      if (this.open === form) this.hide();
      done(value);
    };
    const { words, at = null } = options;
    const start = valuesOf(options);
    const form: ShownForm = { options, start, at, isPinHidden: false, end: () => end(dismissed) };
    if (words) {
      for (const [i, value] of (this.kept.get(words.key) ?? []).entries()) {
        const field = words.fields[i];
        if (field) field.value = value;
      }
      this.kept.delete(words.key);
    }
    const elements = parts.filter((part) => part !== null);
    this.host.tasks.open(TASK, title, elements, { form: true });
    this.isLeaving = false;
    this.open = form;
    this.host.pin(at);
    if (at) this.host.shown(at);
    return end;
  }

  setTitle(title: Worded): void {
    if (this.open) this.host.tasks.panel.show(title);
  }

  /** Ends what is open from outside, and keeps its typed words. */
  dismiss(): void {
    const { open } = this;
    if (!open) return;
    this.keepWords(open);
    this.hide();
    open.end();
  }

  /** Shows or hides the form's pin. */
  showPin(shown: boolean): void {
    const { open } = this;
    if (!open?.at || open.isPinHidden !== shown) return;
    open.isPinHidden = !shown;
    this.host.pin(shown ? open.at : null);
  }

  /** A tap while the pin is hidden does nothing. */
  tap(at: LatLon): void {
    const { open } = this;
    if (!open?.at || open.isPinHidden) return;
    open.at = at;
    this.host.pin(at);
    open.options.moved?.(at);
  }

  /** Another task took the panel, or the user closed it. */
  private left(): void {
    const { open, isLeaving } = this;
    this.isLeaving = false;
    if (!open) return;
    if (!isLeaving) this.keepWords(open);
    this.open = null;
    this.host.pin(null);
    open.end();
  }

  private hide(): void {
    this.open = null;
    this.host.pin(null);
    if (this.host.tasks.current === TASK) this.host.tasks.close();
  }

  private keepWords({ options, start }: ShownForm): void {
    const values = valuesOf(options);
    if (options.words && values.some((value, i) => value !== start[i])) this.kept.set(options.words.key, values);
  }
}

const valuesOf = ({ words }: FormOptions): readonly string[] => words?.fields.map(({ value }) => value) ?? [];
