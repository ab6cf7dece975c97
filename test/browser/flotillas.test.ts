// Two boats in two browsers: one founds a flotilla, the other joins by its code, and each sees the other live.
import { expect, test } from "vitest";
import { knownBoat } from "./accountPage.ts";
import { isWhole, SLOW_MS } from "./builtPage.ts";
import { inFlotillas, sendFlotilla, TOGETHER } from "./flotillaPage.ts";
import { servedApplication } from "./servedApplication.ts";

const served = servedApplication({ isCharted: false });

const known = (table: "seats" | "boat_live", vessel: string) => knownBoat(served.application, table, vessel);

test(
  "a boat that publishes her place shows to the others of her flotilla, in its list and on the chart, until they leave",
  async () => {
    const ann = await inFlotillas(served, "account", "Wild Duck", { hasChart: false });
    await known("seats", "wild duck");
    await sendFlotilla(ann, "New flotilla name", TOGETHER, "Create");
    await ann.getByRole("button", { name: "Invite" }).click();
    const code = await ann.getByRole("dialog").locator(".qm-flotilla-code").innerText();
    await ann.setViewportSize({ width: 740, height: 360 });
    await expect.poll(() => isWhole(ann.getByRole("dialog").locator("img")), { timeout: SLOW_MS }).toBe(true);
    await known("boat_live", "wild duck");
    // Her place stays, and two charts at once are much for a busy machine.
    await ann.context().close();

    const ben = await inFlotillas(served, "second", "Gannet");
    await known("seats", "gannet");
    // A friend's code is taken here too. There is no camera: the field for a link opens by itself.
    await ben.getByRole("button", { name: "Scan a flotilla QR" }).click();
    const link = `${served.application.address}join.html#friend=none`;
    await ben.getByRole("textbox", { name: "Paste a link instead" }).fill(link);
    await ben.getByRole("button", { name: "Apply pasted link" }).click();
    await ben.getByRole("dialog").getByText("This friend link isn’t valid.").waitFor();
    await ben.getByRole("dialog").getByRole("button").last().click();
    await sendFlotilla(ben, "Join code", code, "Join");
    const boats = ben.getByRole("list", { name: "Boats in this flotilla" });
    const duck = boats.getByRole("listitem").filter({ hasText: "Wild Duck" }).first();
    await duck.getByText(/^(Live|Last seen .+)$/).waitFor();
    await ben.locator(".qm-social-label", { hasText: "Wild Duck" }).waitFor({ state: "attached" });

    // Whoever joined expects to be seen there.
    await ben.getByRole("button", { name: "Menu", exact: true }).click();
    await ben.getByRole("button", { name: /^Sharing/ }).click();
    await ben.getByRole("radio", { name: "Only its crew" }).click();
    await ben.getByText("Only you see Gannet.").waitFor();
    await ben.getByRole("button", { name: "Menu", exact: true }).click();
    await ben.getByRole("button", { name: /^Flotillas/ }).click();
    await ben.getByRole("button", { name: new RegExp(`^${TOGETHER}`) }).click();
    await ben.getByText("Gannet is shown only to its crew, so this flotilla does not see where it is.").waitFor();

    await ben.getByRole("button", { name: "Leave flotilla" }).click();
    await ben.getByRole("dialog").getByRole("button", { name: "Leave" }).click();
    await ben.getByText("You are not in a flotilla").waitFor();
  },
  20 * SLOW_MS,
);
