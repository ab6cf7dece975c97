// Whom and which boats the user may tag in a photo, from all that the page knows of people.
import { t } from "../../../src/i18n/index.ts";
import { TagChoiceList, type TagChoices } from "../../../src/social/tagChoices.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { profileCards } from "../../model/account/profileCards.ts";
import { boatProfiles } from "../../model/boats/boatProfiles.ts";
import type { PageParts } from "../pageParts.ts";

/** More faces are not looked up. */
const FACES_MAX = 80;

/**
 * Only these parts are read, so a caller need not have the whole page at hand.
 */
type Parts = Pick<PageParts, "boats" | "crew" | "flotillas" | "friends" | "publicBoats" | "settings">;

/**
 * A name of blanks alone trims to an empty string, and `||` then puts the general word in its
 * place.
 */
const sailor = (name: string | null | undefined): string => name?.trim() || t("social.news.aSailor");

/** `aboard`: the boat that the photo belongs to. */
export async function gatherTagChoices(parts: Parts, aboard: string | null): Promise<TagChoices> {
  const { boats, crew, flotillas, friends, publicBoats, settings } = parts;
  const { vessels } = settings;
  const { user, profile: own } = accountStore.snapshot;
  const list = new TagChoiceList();
  // Signed out, there is nobody to offer, and the list is answered empty.
  if (!user) return list.done();
  // The given name comes first, then the name in the list of boats, then the general word for a
  // boat.
  const boatName = (id: string | null, name?: string | null) =>
    name?.trim() || boats.list.find((boat) => boat.id === id)?.name || t("boatPage.boat");
  const coverOf = (id: string) => boatProfiles.profile(id)?.photos[0] ?? null;

  list.person({ id: user.id, name: sailor(own?.display_name), photo: null, why: { kind: "you" } });
  for (const { userId: id, name } of friends.list) list.person({ id, name, photo: null, why: { kind: "friend" } });
  const inUse = boatName(vessels.active?.id ?? null, vessels.active?.name);
  for (const { account, name } of crew.view.members) {
    // Crew members without an account have no id to tag, and the user already stands in the list
    // as "you".
    if (!account || account === user.id) continue;
    list.person({ id: account, name: sailor(name), photo: null, why: { kind: "crew", boat: inUse } });
  }

  // Boats whose people count as crew, by id: the account's own vessels and the one that the photo
  // belongs to. The latter gets an empty name, so `boatName` looks further for one.
  const crewed = new Map<string, string>(vessels.vessels.map(({ id, name }) => [id, name]));
  if (aboard !== null && !crewed.has(aboard)) crewed.set(aboard, "");
  const read = async (id: string) => boatProfiles.profile(id) ?? (await boatProfiles.read(id));
  // Profiles already at hand are used as they are. The others are read side by side, so the wait
  // is that of the slowest read and not of their sum.
  const profiles = await Promise.all([...crewed].map(async ([id, name]) => ({ id, name, profile: await read(id) })));
  for (const { id, name, profile } of profiles) {
    // The profile's name wins over the one in the settings, and the crew's reason names the boat
    // in the same way.
    const boat = profile?.name ?? boatName(id, name);
    list.boat({ id, name: boat, photo: profile?.photos[0] ?? null, crew: true });
    for (const person of profile?.people ?? []) {
      if (person.id !== user.id) list.person({ ...person, name: sailor(person.name), why: { kind: "crew", boat } });
    }
  }
  for (const { vesselId: id, name, crew: sailors } of flotillas.list.flatMap((flotilla) => flotilla.boats)) {
    // A flotilla boat that is also in `crewed` keeps its people as crew; the people of the others
    // are there for the flotilla.
    const isCrew = crewed.has(id);
    list.boat({ id, name, photo: coverOf(id), crew: isCrew });
    for (const { userId, name: person } of sailors.accounts) {
      if (userId === user.id) continue;
      const why = isCrew ? ({ kind: "crew", boat: name } as const) : ({ kind: "flotilla" } as const);
      list.person({ id: userId, name: sailor(person), photo: null, why });
    }
  }
  for (const { id, name, mine } of boats.list) if (!mine) list.boat({ id, name, photo: coverOf(id), crew: false });
  for (const { id, name, cover } of publicBoats.list) list.boat({ id, name, photo: cover, crew: false });

  const { people, boats: found } = list.done();
  // Only people still without a photo are looked up, in the order of the list. Of 100 such people
  // the first 80 are, and the last 20 stay without a face.
  const faceless = people.filter(({ photo }) => photo === null).slice(0, FACES_MAX);
  const faces = new Map(
    await Promise.all(
      faceless.map(async ({ id }) => {
        // A card that is missing, failed or has no photos gives null, so that person is still
        // offered, just without a face.
        const card = profileCards.card(id) ?? (await profileCards.read(id));
        return [id, card && card !== "failed" ? (card.photos[0] ?? null) : null] as const;
      }),
    ),
  );
  // A photo that came with the person is kept before one from the card.
  return { boats: found, people: people.map((one) => ({ ...one, photo: one.photo ?? faces.get(one.id) ?? null })) };
}
