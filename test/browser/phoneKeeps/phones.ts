// Two phones of one account, for tests that go on with their pages one after the other.
import type { Page } from "playwright-core";
import { drawPlainly, KEEPS_PAGE, phonePage, type Served } from "../servedApplication.ts";

/** Each test leaves both with the chart alone. */
export interface Phones {
  readonly page: Page;
  /** Its own tracks cannot be read: it lists what the account's other devices recorded. */
  readonly other: Page;
}

export async function openPhones({ application, browser }: Served): Promise<Phones> {
  const [page, other] = [await phonePage(browser, KEEPS_PAGE), await phonePage(browser)];
  await other.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (name, version) {
      if (name === "quillomarn-track-store") throw new DOMException("damaged", "UnknownError");
      return open.call(this, name, version);
    };
  });
  for (const phone of [page, other]) {
    await drawPlainly(phone.context());
    await phone.goto(application.signedInAddress);
    await phone.getByRole("button", { name: "Menu" }).first().waitFor();
  }
  return { page, other };
}
