// What can be done with one way to reach a person.
import type { ContactMethod } from "../contacts.ts";
import { t } from "../i18n/index.ts";

export type ContactAction = {
  readonly word: string;
  readonly icon: "phone" | "message" | "chat" | "mail" | "copy";
} & ({ readonly href: string } | { readonly copy: string });

/** Numbers are in the international form, as `cleanValue` leaves them. */
export function contactLinks({ kind, value, label }: ContactMethod): readonly ContactAction[] {
  switch (kind) {
    case "phone":
      return [
        { word: t("account.contacts.call"), icon: "phone", href: `tel:${value}` },
        { word: t("account.contacts.text"), icon: "message", href: `sms:${value}` },
      ];
    case "whatsapp":
      return [{ word: "WhatsApp", icon: "chat", href: `https://wa.me/${value.slice(1)}` }];
    case "signal":
      return [{ word: "Signal", icon: "chat", href: `https://signal.me/#p/${value}` }];
    case "email":
      // What follows a question mark would fill in the mail.
      return [
        {
          word: t("account.contacts.email"),
          icon: "mail",
          href: `mailto:${encodeURIComponent(value).replace("%40", "@")}`,
        },
      ];
    case "vhf":
      return [{ word: `VHF ${value}`, icon: "copy", copy: value }];
    default:
      return [{ word: label || value, icon: "copy", copy: value }];
  }
}
