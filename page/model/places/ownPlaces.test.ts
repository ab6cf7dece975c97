/*
 * Checks that PlaceStandings and PlaceLists hold on to what they know when the backend answers
 * with nonsense, answers out of order or does not answer usefully at all. Each test passes in an
 * rpc of its own, sets an account, and then steers the answers or the outbox before looking at
 * current. Texts made once and given to two PlaceLists stand for a second start on the same
 * device.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { madeTexts } from "../../../test/made/madeTexts.ts";
import type { BackendAnswer } from "../../backend/backendClient.ts";
import { PlaceLists } from "./placeLists.ts";
import { PlaceStandings } from "./placeStandings.ts";

const outbox = { items: () => [], state: () => null, onChange: () => () => {}, onDrop: () => {}, add: async () => "" };

test("an answer that is no list takes away neither the user's own places nor her lists", async () => {
  const place = { id: "p", kind: "shop", name: "Ropes", lat: 1, lon: 2, status: "live" };
  let nonsense: unknown = null;
  const rpc = async (name: string, args?: object) => {
    const isOwn = args && "p_kind" in args && args.p_kind === "places";
    const rows = name === "my_lists" ? [{ id: "l", name: "Summer", role: "owner", places: [] }] : isOwn ? [place] : [];
    // While nonsense is null the proper rows go out; anything else takes their place in the answer
    // to whichever call is made.
    return { data: nonsense ?? rows, error: null, status: 200 };
  };
  const texts = madeTexts();
  const standings = new PlaceStandings({ rpc, texts });
  const lists = new PlaceLists({ rpc, texts, outbox });
  for (const one of [standings, lists]) one.setAccount("ann");
  for (const answer of [null, { ok: "maybe" }]) {
    nonsense = answer;
    // The null round fills both with proper rows and answers true. In the second an object comes
    // where a list belongs: refresh answers false, and the rows of the first round must remain.
    expect(await standings.refresh()).toBe(answer === null);
    await lists.refresh();
    expect([standings.current.places, lists.current]).toMatchObject([[{ name: "Ropes" }], [{ name: "Summer" }]]);
  }
  // A list this time, but its one row lacks even an id; that must not empty the lists either.
  nonsense = [{}];
  await lists.refresh();
  expect(lists.current).toMatchObject([{ name: "Summer" }]);
});

test("an answer from before a list was made comes last, and takes it away neither now nor at the next start", async () => {
  const answers: ((names: readonly string[]) => void)[] = [];
  const rpc = () =>
    new Promise<BackendAnswer>((resolve) => {
      const rows = (names: readonly string[]) => names.map((name) => ({ id: name, name, role: "owner", places: [] }));
      answers.push((names) => resolve({ data: rows(names), error: null, status: 200 }));
    });
  const texts = madeTexts();
  const lists = new PlaceLists({ rpc, texts, outbox });
  lists.setAccount("ann");
  const read = lists.refresh();
  // setAccount has already asked once and refresh asks again, so the first resolver belongs to the
  // older call.
  const [before, after] = answers;
  after?.(["Summer"]);
  await read;
  before?.([]);
  // Gives the late, empty answer time to be handled; without the wait the check could pass before
  // it had any effect.
  await new Promise((resolve) => setTimeout(resolve));
  expect(lists.current).toMatchObject([{ name: "Summer" }]);
  const next = new PlaceLists({ rpc, texts, outbox });
  next.setAccount("ann");
  // No call of this second instance has been answered, so Summer comes from what the first one
  // left behind.
  expect(next.current).toMatchObject([{ name: "Summer" }]);
});

test("a list that was sent stands also where the next look at the lists fails, and one that was dropped does not", async () => {
  const write = (id: string) => ({ id, rpc: "list_create", args: { p_name: id }, state: "waiting" }) as const;
  let held = [write("Summer"), write("Winter")];
  let change = () => {};
  let drop = async (_: readonly string[]): Promise<unknown> => null;
  const lists = new PlaceLists({
    // Nonsense counts as no answer.
    rpc: async () => ({ data: null, error: null, status: 200 }),
    texts: madeTexts(),
    outbox: {
      ...outbox,
      items: () => held as never,
      state: (id) => (held.find((item) => item.id === id) ?? null) as never,
      onChange: (hear) => {
        change = hear;
        return () => {};
      },
      onDrop: (hear) => {
        drop = hear;
      },
    },
  });
  lists.setAccount("ann");
  held = [];
  change();
  // Both writes left the outbox with the same change, as if both had been sent; only the drop
  // tells Winter apart from Summer.
  await drop(["Winter"]);
  await lists.refresh();
  expect(lists.current).toMatchObject([{ name: "Summer" }]);
  lists.setAccount("ben");
  // Summer was ann's, so nothing of it may show under another account.
  expect(lists.current).toEqual([]);
});
