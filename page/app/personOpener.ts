// Opens somebody's card. The ways to reach a person come from the crew: nobody else is told them.
import type { PageWatch } from "../core/openWatch.ts";
import { openPersonCard } from "../screens/social/personCard.ts";

export const personOpener =
  ({ core }: PageWatch) =>
  (id: string, name: string): void => {
    const contacts = () => core.watchState?.crew?.members.find(({ account }) => account === id)?.contacts.methods ?? [];
    openPersonCard({ id, name, contacts });
  };
