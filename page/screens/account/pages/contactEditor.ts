// The page of the ways to reach the user, and of whom to call for him in an emergency.

import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import {
  CONTACT_KINDS,
  CONTACT_LIMITS,
  type ContactKind,
  type Contacts,
  cleanEmergency,
  cleanValue,
  hasContacts,
} from "../../../../src/contacts.ts";
import { type MessageKey, t, wordsOf } from "../../../../src/i18n/index.ts";
import { Listeners } from "../../../../storage/listeners.ts";
import { icon } from "../../../elements/icon.ts";
import { runAction, StatusLine } from "../../../elements/statusLine.ts";
import type { AccountStore } from "../../../model/account/accountStore.ts";
import type { ProfileEdits } from "../../../model/account/profileEdits.ts";
import type { MenuPage } from "../../settings/menuPages.ts";
import { waitingLine } from "./profileEditor.ts";
import "./account.css";

/** Products have their own names in every language. */
const KIND_WORDS: Readonly<Record<ContactKind, () => string>> = {
  phone: () => t("account.contacts.phone"),
  whatsapp: () => "WhatsApp",
  signal: () => "Signal",
  email: () => t("account.contacts.email"),
  vhf: () => t("account.contacts.vhf"),
  other: () => t("account.contacts.other"),
};
/**
 * The message for a value that is filled in but that cleanValue refuses for its kind; a blank one
 * gets the same "enter it" words whatever the kind.
 */
const WRONG: Readonly<Record<ContactKind, MessageKey>> = {
  phone: "account.contacts.international",
  whatsapp: "account.contacts.international",
  signal: "account.contacts.international",
  email: "account.contacts.enterEmail",
  vhf: "account.contacts.callSignForm",
  other: "account.contacts.enterIt",
};

/**
 * One way to reach the user, as it stands in the form. The object is changed in place and never
 * replaced, because its identity is the key of its row and of its fault; two ways with equal text
 * therefore stay apart.
 */
interface Way {
  kind: ContactKind;
  /**
   * What the inputs are bound to. It stays as it was while `value` and `label` follow the typing,
   * so a redraw has nothing new to write into the fields.
   */
  readonly first: { readonly value: string; readonly label: string };
  value: string;
  label: string;
}
/**
 * An object rather than a bare string for the same reason as Way: two blank numbers must remain
 * two separate rows.
 */
interface Phone {
  readonly first: string;
  value: string;
}
/** What is typed; `first` is what each field began with. */
interface Draft {
  ways: readonly Way[];
  phones: readonly Phone[];
  readonly firstName: string;
  readonly firstRelationship: string;
  name: string;
  relationship: string;
}

/**
 * Starts the current and the first text off equal. Added rows use the defaults, so they begin
 * blank.
 */
const wayOf = (kind: ContactKind, value = "", label = ""): Way => ({ kind, value, label, first: { value, label } });
const phoneOf = (value = ""): Phone => ({ value, first: value });

function draftOf({ methods, emergency }: Contacts): Draft {
  // Without an emergency contact the defaults give blank texts and one blank phone, so there is a
  // number field to type in from the start.
  const { name = "", relationship = "", phones = [""] } = emergency ?? {};
  return {
    ways: methods.map(({ kind, value, label }) => wayOf(kind, value, label)),
    phones: phones.map(phoneOf),
    ...{ name, relationship, firstName: name, firstRelationship: relationship },
  };
}

/**
 * Lets the user edit a draft that is apart from the account until it is saved. The first draw
 * copies the contacts into the draft, typing changes the draft, and `save` checks it, cleans it
 * and hands the whole set to `edits`. Leaving the page throws the draft away together with its
 * faults.
 */
export class ContactEditor {
  private readonly account: AccountStore;
  private readonly edits: ProfileEdits;
  private readonly status = new StatusLine(() => this.changed.tell());
  private draft: Draft | null = null;
  /** Of the field that it belongs to. */
  private readonly faults = new Map<unknown, string>();
  private readonly changed = new Listeners<void>();

  constructor(account: AccountStore, edits: ProfileEdits) {
    this.account = account;
    this.edits = edits;
  }

  get menuPage(): MenuPage {
    return {
      ...{ name: "contacts", under: "account", icon: "phone", titleKey: "account.contacts.title" },
      summary: () => {
        const { contacts } = this.account.snapshot;
        // Comes first, so contacts that still wait to be sent are announced as such and not as
        // already seen by others.
        if (this.edits.waitsFor("contacts")) return t("account.waiting");
        return hasContacts(contacts) ? t("account.contacts.seenBy") : "";
      },
      template: () => this.template(),
      follows: [
        (changed) => this.account.subscribe(changed),
        (changed) => this.edits.onChange(changed),
        (changed) => this.changed.add(changed),
      ],
      // Dropping the draft makes the next visit start from the account's contacts; text that was
      // not saved is lost.
      left: () => {
        this.draft = null;
        this.faults.clear();
        this.status.clear();
      },
    };
  }

  private template(): TemplateResult {
    const { contacts } = this.account.snapshot;
    if (!contacts) return html`<p class="qm-line">${t("account.contacts.notRead")}</p>`;
    // Made once per visit. Later changes of the account redraw the page but do not touch the
    // draft, so news from the store cannot wipe out half-typed contacts.
    this.draft ??= draftOf(contacts);
    const { draft } = this;
    // The limits are kept by hiding the add buttons once the draft is full; `check` does not count
    // the rows.
    const canAdd = draft.ways.length < CONTACT_LIMITS.methods;
    const isShort = draft.phones.length < CONTACT_LIMITS.phones;
    return html`<form class="qm-settings" novalidate @submit=${(event: SubmitEvent) => this.save(event, draft)}>
      <p class="qm-hint">${t("account.contacts.seenBy")}</p>
      <fieldset class="qm-setting-group">
        <legend>${t("account.contacts.howToReach")}</legend>
        ${repeat(
          draft.ways,
          (way) => way,
          (way) => this.way(draft, way),
        )}
        <div class="qm-actions" ?hidden=${!canAdd}>
          <button type="button" class="qm-button" @click=${() => this.set(draft, { ways: [...draft.ways, wayOf("phone")] })}>
            ${t("account.contacts.addWay")}
          </button>
        </div>
      </fieldset>
      <fieldset class="qm-setting-group">
        <legend>${t("account.contacts.emergency")}</legend>
        ${this.field(t("account.name"), draft.firstName, CONTACT_LIMITS.name, draft, (value) => {
          draft.name = value;
        })}
        ${this.field(
          t("account.contacts.relationship"),
          draft.firstRelationship,
          CONTACT_LIMITS.relationship,
          null,
          (value) => {
            draft.relationship = value;
          },
        )}
        ${repeat(
          draft.phones,
          (phone) => phone,
          (phone) =>
            this.field(t("account.contacts.theirNumber"), phone.first, CONTACT_LIMITS.value, phone, (value) => {
              phone.value = value;
            }),
        )}
        <div class="qm-actions" ?hidden=${!isShort}>
          <button type="button" class="qm-button" @click=${() => this.set(draft, { phones: [...draft.phones, phoneOf()] })}>
            ${t("account.contacts.addAnother")}
          </button>
        </div>
      </fieldset>
      ${this.status.line()} ${waitingLine(this.edits, "contacts")}
      <div class="qm-actions">
        <button class="qm-button primary" ?disabled=${this.status.busy}>${t("account.profile.save")}</button>
      </div>
    </form>`;
  }

  private way(draft: Draft, way: Way): TemplateResult {
    // Takes over only a value found in CONTACT_KINDS; otherwise the kind stays. The text stays
    // too: a number typed under "phone" is still there after a switch to "email" and is judged as
    // an email at the next save. The redraw brings the labels in line with the new kind.
    const choose = ({ target }: Event) => {
      const kind = target instanceof HTMLSelectElement && CONTACT_KINDS.find((one) => one === target.value);
      if (kind) way.kind = kind;
      this.changed.tell();
    };
    return html`<div class="qm-contact" role="group" aria-label=${KIND_WORDS[way.kind]()}>
      <select class="qm-input" aria-label=${t("account.contacts.kind")} @change=${choose}>
        ${CONTACT_KINDS.map((kind) => html`<option value=${kind} ?selected=${kind === way.kind}>${KIND_WORDS[kind]()}</option>`)}
      </select>
      <button
        type="button"
        class="qm-button icon"
        aria-label=${t("account.contacts.remove")}
        title=${t("account.contacts.remove")}
        @click=${() => this.set(draft, { ways: draft.ways.filter((one) => one !== way) })}
      >
        ${icon("cross")}
      </button>
      ${this.field(KIND_WORDS[way.kind](), way.first.value, CONTACT_LIMITS.value, way, (value) => {
        way.value = value;
      })}
      ${this.field(t("account.contacts.labelPlaceholder"), way.first.label, CONTACT_LIMITS.label, null, (value) => {
        way.label = value;
      })}
    </div>`;
  }

  /** What is wrong with it stands under the field. */
  private field(
    label: string,
    first: string,
    max: number,
    of: unknown,
    typed: (value: string) => void,
  ): TemplateResult {
    // `of` is the object that a fault is filed under: the way, the phone, or the draft itself for
    // the emergency name. Null marks a field that shows no fault, such as the relationship.
    const fault = of === null ? undefined : this.faults.get(of);
    const hear = ({ target }: Event) => {
      if (target instanceof HTMLInputElement) typed(target.value);
    };
    // Bound to `defaultValue`, so redraws leave the typed text alone; the draft learns of it
    // through `input` at each key.
    return html`<label class="qm-field">
      ${label}
      <input class="qm-input" maxlength=${max} aria-invalid=${fault !== undefined} .defaultValue=${first} @input=${hear} />
      ${fault === undefined ? nothing : html`<span class="qm-status" data-error>${fault}</span>`}
    </label>`;
  }

  /**
   * Changes the draft itself instead of making a new one, since handlers already drawn hold this
   * object and the fault of the name is filed under it.
   */
  private set(draft: Draft, changes: Partial<Draft>): void {
    Object.assign(draft, changes);
    this.changed.tell();
  }

  /**
   * Sends nothing while there is a fault. Otherwise the methods and the emergency contact go out
   * together as one new value for `contacts`, also when only one of them was changed.
   */
  private async save(event: SubmitEvent, draft: Draft): Promise<void> {
    event.preventDefault();
    this.check(draft);
    // A Map keeps the order of insertion, so this is the fault found first: with a bad email and a
    // missing emergency name, the email's message goes to the status line.
    const [fault] = this.faults.values();
    if (fault !== undefined) {
      // The field may be out of sight.
      this.status.fail(fault);
      return;
    }
    const { name, relationship } = draft;
    const phones = draft.phones.map(({ value }) => value);
    // A way whose cleaned value is null has already been refused by `check`, so the empty array
    // only satisfies the type. What is sent is the cleaned value, not the typed one.
    const methods = draft.ways.flatMap(({ kind, value, label }) => {
      const clean = cleanValue(kind, value);
      return clean === null ? [] : [{ kind, value: clean, label: label.trim() }];
    });
    // The phones go in as typed, blank ones included; tidying them is left to cleanEmergency.
    const contacts = { methods, emergency: cleanEmergency({ name, relationship, phones }) };
    const words = { doing: t("account.login.sending"), failed: t("account.failed") };
    await runAction(this.status, words, () => this.edits.edit({ contacts }));
  }

  /**
   * Files the faults anew from the whole draft, so a corrected field loses its old message at the
   * next save. Ways are checked first, then the phones, then whether name and number go together.
   */
  private check(draft: Draft): void {
    const { faults } = this;
    faults.clear();
    for (const way of draft.ways) {
      if (way.value.trim() === "") faults.set(way, t("account.contacts.enterIt"));
      else if (cleanValue(way.kind, way.value) === null) faults.set(way, wordsOf(WRONG[way.kind]));
    }
    // Blank phone rows are passed over, unlike blank ways, which count as faults.
    const given = draft.phones.filter(({ value }) => value.trim() !== "");
    for (const phone of given) {
      if (cleanValue("phone", phone.value) === null) faults.set(phone, t("account.contacts.international"));
    }
    const hasName = draft.name.trim() !== "";
    // A number or a relationship needs a name: "sister" alone puts the fault at the name field.
    // With name, relationship and numbers all blank there is no fault, which is how the user goes
    // without an emergency contact.
    if (!hasName && (given.length > 0 || draft.relationship.trim() !== "")) {
      faults.set(draft, t("account.contacts.addName"));
    }
    // A name needs a number too. All number fields are blank in this case, so the message goes to
    // the first of them.
    if (hasName && given.length === 0) faults.set(draft.phones[0], t("account.contacts.addNumber"));
  }
}
