// The ways to reach a person, as small buttons.
import { html, nothing } from "lit-html";
import { type ContactAction, contactLinks } from "../../../../src/account/contactLinks.ts";
import type { ContactMethod, Contacts, EmergencyContact } from "../../../../src/contacts.ts";
import { t } from "../../../../src/i18n/index.ts";
import { openDialog } from "../../../elements/dialogs.ts";
import { type IconName, icon } from "../../../elements/icon.ts";
import { doneButton } from "./crewSheet.ts";

/**
 * Turns a person's contact methods into chips: links for actions that have an `href`, buttons that
 * copy text for the others, and a last button where an emergency contact is given. That button
 * opens a dialog, which builds the chips for the contact's phone numbers in the same way.
 */
const SIGNS: Readonly<Record<ContactAction["icon"], IconName>> = {
  ...{ phone: "phone", message: "message", chat: "message", mail: "mail", copy: "copy" },
};

const COPIED_MS = 1500;

function contactChip(action: ContactAction, suffix = ""): unknown {
  const word = suffix === "" ? action.word : `${action.word} ${suffix}`;
  const content = html`${icon(SIGNS[action.icon])} <span>${word}</span>`;
  if ("href" in action) {
    // Web pages open in a tab of their own, so the Crew task stays where it is. Other links get
    // neither attribute, since lit-html leaves out one whose value is `nothing`.
    const isWeb = action.href.startsWith("https:");
    return html`<a
      class="qm-button qm-chip"
      href=${action.href}
      target=${isWeb ? "_blank" : nothing}
      rel=${isWeb ? "noopener noreferrer" : nothing}
      >${content}</a
    >`;
  }
  const copy = async ({ currentTarget }: Event) => {
    // Found before the await, because the browser resets `currentTarget` to null once the event
    // has been dispatched.
    const words = currentTarget instanceof Element ? currentTarget.querySelector("span") : null;
    // A refused write becomes false instead of a rejection, so the chip can tell of it.
    const done = await navigator.clipboard.writeText(action.copy).then(
      () => true,
      () => false,
    );
    if (!words) return;
    // Beside the words that the template holds, which come back by themselves.
    words.dataset.told = t(done ? "crew.copied" : "crew.copyFailed");
    setTimeout(() => delete words.dataset.told, COPIED_MS);
  };
  return html`<button
    type="button"
    class="qm-button qm-chip"
    aria-label=${t("crew.copyLabel", { what: word })}
    @click=${copy}
  >
    ${content}
  </button>`;
}

/** Only where a person has several of a kind does each say which it is. */
function suffixOf({ kind, label, value }: ContactMethod, methods: readonly ContactMethod[]): string {
  if (kind === "vhf" || kind === "other") return "";
  // Two phones, one labelled "Boat" and one without a label, get "Boat" and the bare number as
  // suffix; a single phone gets none.
  return methods.filter((method) => method.kind === kind).length > 1 ? label || value : "";
}

export function contactChips(contacts: Contacts | null, person: string): readonly unknown[] {
  if (!contacts) return [];
  const { methods, emergency } = contacts;
  const chips = methods.flatMap((method) =>
    contactLinks(method).map((action) => contactChip(action, suffixOf(method, methods))),
  );
  if (!emergency) return chips;
  return [
    ...chips,
    html`<button type="button" class="qm-button qm-chip" @click=${() => showEmergency(person, emergency)}>
      ${icon("help")} ${t("crew.emergencyContact")}
    </button>`,
  ];
}

function showEmergency(person: string, { name, relationship, phones }: EmergencyContact): void {
  // An empty relationship needs a sentence of its own, as the other would have a gap in it.
  const line =
    relationship === ""
      ? t("crew.emergencyFor", { name, person })
      : t("crew.emergencyForRelation", { name, relationship, person });
  const dialog = openDialog({
    title: () => t("crew.emergencyContact"),
    content: () => html`
      <p>${line}</p>
      ${phones.map(
        (value) => html`<div class="qm-chips">
          <span>${value}</span>
          ${contactLinks({ kind: "phone", value, label: "" }).map((action) => contactChip(action))}
        </div>`,
      )}
      ${doneButton(() => dialog.close())}
    `,
  });
}
