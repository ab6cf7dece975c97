// Which waiting write needs which, and which one goes next.
import type { OutboxItem, OutboxKind } from "./outboxItem.ts";

interface Ties {
  /** The new thing that others may need. */
  readonly makes?: string;
  readonly needs: readonly string[];
  /** Writes about the same go in the order in which they were made. */
  readonly about: string;
}

const onThing = (id: string): Ties => ({ needs: [id], about: id });

/** An account has one review of a place. */
const reviewOf = ({ p_place }: { readonly p_place: string }): string => `review of ${p_place}`;

const TIES: { readonly [Kind in OutboxKind]: (item: OutboxItem<Kind>) => Ties } = {
  place_add: ({ id }) => ({ makes: id, needs: [], about: id }),
  place_edit: ({ args }) => onThing(args.p_id),
  place_suggest: ({ args }) => onThing(args.p_place),
  place_remove: ({ args }) => onThing(args.p_id),
  list_create: ({ id }) => ({ makes: id, needs: [], about: id }),
  list_item_add: ({ args: { p_list, p_place } }) => ({ needs: [p_list, p_place], about: `${p_list} ${p_place}` }),
  review_put: ({ args }) => ({ makes: args.p_id, needs: [args.p_place], about: reviewOf(args) }),
  review_delete: ({ args }) => ({ needs: [], about: reviewOf(args) }),
  set_contributor_since: () => ({ needs: [], about: "contributor" }),
  log_entry_add: ({ id }) => ({ makes: id, needs: [], about: id }),
  log_entry_edit: ({ args }) => onThing(args.p_id),
  map_post_add: ({ id }) => ({ makes: id, needs: [], about: id }),
  track_link_stop: ({ args }) => onThing(args.p_id),
};

export const isOutboxKind = (value: unknown): value is OutboxKind =>
  typeof value === "string" && Object.hasOwn(TIES, value);

// The table pairs each kind with its own reader, which the compiler can't follow.
const tiesOf = (item: OutboxItem): Ties => (TIES[item.rpc] as (item: OutboxItem) => Ties)(item);

export type OrderedWrite = OutboxItem & { readonly state: "sending" | "waiting" | "failed" };

/** `passed`: those that were tried in this run. What is refused or waits holds back those that need it, and no others. */
export function nextWrite<Write extends OrderedWrite>(
  writes: readonly Write[],
  passed: ReadonlySet<string>,
): Write | undefined {
  const made = new Set(writes.flatMap((write) => tiesOf(write).makes ?? []));
  const held = new Set<string>();
  for (const write of writes) {
    const { makes, needs, about } = tiesOf(write);
    const isFree = !held.has(about) && needs.every((need) => need === makes || !made.has(need));
    if (isFree && write.state !== "failed" && !passed.has(write.id)) return write;
    if (write.state !== "failed") held.add(about);
  }
  return undefined;
}

/** The write and all that can't be without it. */
export function withDependents<Write extends OutboxItem>(writes: readonly Write[], id: string): readonly Write[] {
  const gone = new Set<string>([id]);
  const made = new Set<string>();
  for (let before = -1; before !== gone.size; ) {
    before = gone.size;
    for (const write of writes) {
      const { makes, needs } = tiesOf(write);
      if (needs.some((need) => made.has(need))) gone.add(write.id);
      // A review that stands already is only changed by the write: nothing else is lost with it.
      if (gone.has(write.id) && makes !== undefined) made.add(makes);
    }
  }
  return writes.filter((write) => gone.has(write.id));
}
