// The backend as the sync of a device calls it, for somebody who is signed in; it can be away.
import type { SyncBackend } from "../../storage/sync/recordPull.ts";
import type { MadeAnswer, MadePerson } from "./madeBackend.ts";

export function madeSyncClient(person: MadePerson): SyncBackend & { isDown: boolean } {
  const answerOf = ({ status, body }: MadeAnswer) => ({
    data: body,
    error: status === 200 ? null : { status, ...body },
  });
  const down = { data: null, error: { status: 0 } };
  const client = {
    isDown: false,
    select: async (table: string, asked: object) =>
      client.isDown ? down : answerOf(await person.select(table, asked)),
    insert: async (table: string, rows: readonly object[]) =>
      client.isDown ? down : answerOf(await person.insert(table, rows)),
  };
  return client;
}
