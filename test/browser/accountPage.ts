// Pages of people who are signed in to the whole application, for tests with several of them.
import type { Browser, Page } from "playwright-core";
import type { LocalApplication } from "../../scripts/localApplication.ts";
import { SLOW_MS } from "./builtPage.ts";

const PLACE = { latitude: 46.8301, longitude: -29.9927, accuracy: 5 };

export async function signedInPage(browser: Browser, application: LocalApplication, email: string): Promise<Page> {
  const context = await browser.newContext({
    ...{ viewport: { width: 844, height: 390 }, permissions: ["geolocation"], geolocation: PLACE },
  });
  context.setDefaultTimeout(2 * SLOW_MS);
  await context.addInitScript(() => {
    window.Worker = class extends Worker {
      constructor(url: string | URL, options?: WorkerOptions) {
        super(url, options);
        if (options?.name !== "core") return;
        Reflect.set(window, "coreWorker", this);
        this.addEventListener("message", ({ data }) => {
          if (data.out?.state?.crew?.session) Reflect.set(window, "isSignedIn", true);
        });
      }
    };
  });
  const page = await context.newPage();
  const mail = application.backend.accounts.writeMail("sign-in", email, application.address);
  await page.goto(`${application.address}#sign-in=${mail?.token}`);
  await page.waitForFunction(() => Reflect.get(window, "isSignedIn") === true);
  return page;
}

/** Goes aboard a new boat of that name. */
export async function goAboard(page: Page, name: string): Promise<void> {
  await page.evaluate(
    (cmd) => {
      (Reflect.get(window, "coreWorker") as Worker).postMessage({ type: "input", input: { kind: "command", cmd } });
    },
    { type: "crew.start", vesselId: name.toLowerCase(), name },
  );
}

/** The boat has her seat at the backend, and where that is asked for, her place. */
export async function knownBoat(
  { backend }: LocalApplication,
  table: "seats" | "boat_live",
  vessel: string,
): Promise<void> {
  const endMs = Date.now() + 4 * SLOW_MS;
  while (!backend.db.get(`SELECT 1 FROM ${table} WHERE vessel = :vessel`, { vessel })) {
    if (Date.now() > endMs) throw new Error(`The backend knows no ${vessel} in ${table}`);
    await new Promise((resolve) => setTimeout(resolve, 250));
  }
}
