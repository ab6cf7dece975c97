// Whom and which boats a sailor may tag in a photo, gathered from several lists.
import { compareNames } from "../i18n/nameOrder.ts";

/** Why somebody can be tagged: the first that fits. */
export type TagWhy =
  { readonly kind: "you" | "friend" | "flotilla" } | { readonly kind: "crew"; readonly boat: string };

export interface TagPerson {
  readonly id: string;
  readonly name: string;
  /** The face's id. */
  readonly photo: string | null;
  readonly why: TagWhy;
}

export interface TagBoat {
  readonly id: string;
  readonly name: string;
  readonly photo: string | null;
  /** The user is of her crew. */
  readonly crew: boolean;
}

export interface TagChoices {
  readonly people: readonly TagPerson[];
  readonly boats: readonly TagBoat[];
}

const WHY_RANK: readonly TagWhy["kind"][] = ["you", "crew", "friend", "flotilla"];
const rankOf = ({ why }: TagPerson): number => WHY_RANK.indexOf(why.kind);

const byName = (a: { readonly name: string }, b: { readonly name: string }): number => compareNames(a.name, b.name);

/** Who comes from several lists stands in it once. */
export class TagChoiceList {
  private readonly people = new Map<string, TagPerson>();
  private readonly boats = new Map<string, TagBoat>();

  person(person: TagPerson): void {
    const known = this.people.get(person.id) ?? person;
    const why = rankOf(person) < rankOf(known) ? person.why : known.why;
    this.people.set(person.id, { ...known, why, photo: known.photo ?? person.photo });
  }

  boat(boat: TagBoat): void {
    const known = this.boats.get(boat.id) ?? boat;
    this.boats.set(boat.id, { ...known, crew: known.crew || boat.crew, photo: known.photo ?? boat.photo });
  }

  /** The user first, and the boats of the user's crews; the others by name. */
  done(): TagChoices {
    const isUser = ({ why }: TagPerson) => Number(why.kind === "you");
    return {
      people: [...this.people.values()].sort((a, b) => isUser(b) - isUser(a) || byName(a, b)),
      boats: [...this.boats.values()].sort((a, b) => Number(b.crew) - Number(a.crew) || byName(a, b)),
    };
  }
}
