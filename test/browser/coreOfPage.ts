// The watch core of a page in a browser test: what it says of the crew, and commands that no screen has a button for.
import type { BrowserContext, Page } from "playwright-core";
import type { CrewView } from "../../src/watch/crew/crewView.ts";

/** Before the page opens. */
export const hearCore = (context: BrowserContext): Promise<unknown> =>
  context.addInitScript(() => {
    window.Worker = class extends Worker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name !== "core") return;
        Reflect.set(window, "coreWorker", this);
        this.addEventListener("message", ({ data }) => {
          const crew = data.out?.state?.crew;
          if (crew) Reflect.set(window, "crewView", crew);
        });
      }
    };
  });

export const crewOf = (page: Page): Promise<CrewView | undefined> =>
  page.evaluate(() => Reflect.get(window, "crewView") as CrewView | undefined);

/** The core acts for an account. */
export const signedIn = (page: Page): Promise<unknown> =>
  page.waitForFunction(() => (Reflect.get(window, "crewView") as CrewView | undefined)?.session);

export const command = (page: Page, type: string, fields: object = {}): Promise<void> =>
  page.evaluate(
    (cmd) => {
      (Reflect.get(window, "coreWorker") as Worker).postMessage({ type: "input", input: { kind: "command", cmd } });
    },
    { type, ...fields },
  );
