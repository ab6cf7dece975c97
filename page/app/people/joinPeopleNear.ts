// Tells the core which friends and followed sailors are afloat, so that it can say when one comes near.
import { featureOn } from "../../backend/buildSettings.ts";
import { accountStore } from "../../model/account/accountStore.ts";
import { peopleAfloat } from "../../model/social/peopleAfloat.ts";
import type { PageParts } from "../pageParts.ts";

export function joinPeopleNear({ boats, follows, friends, positions, publicBoats, watch }: PageParts): void {
  const [countsFollows, countsFriends] = [featureOn("follows"), featureOn("friends")];
  if (!countsFollows && !countsFriends) return;
  let wasAnyone = false;
  const tell = () => {
    const account = accountStore.snapshot.user?.id;
    if (account === undefined) return;
    const facts = {
      account,
      isOwnBoat: (id: string) => boats.isOwn(id),
      followed: countsFollows ? publicBoats.followed : [],
      isFollowed: (person: string) => follows.following(person),
      shared: boats.list,
      friends: new Map(countsFriends ? friends.list.map(({ userId, name }) => [userId, name]) : []),
    };
    const people = peopleAfloat(facts, Date.now());
    // That the last one has gone is told once.
    if (people.length === 0 && !wasAnyone) return;
    wasAnyone = people.length > 0;
    const position = watch.core.watchState?.instruments?.position ?? positions.own();
    const at = position ? { lat: position.lat, lon: position.lon } : null;
    watch.core.command({ type: "follows.live", at, people });
  };
  boats.subscribe(tell);
  friends.subscribe(tell);
}
