// A worker's first tiles take ten times as long as the next ones: its code is not compiled yet, and all of its memory is
// new. So it decodes made-up ones until it is asked for the first.
import { fromB64url } from "../../src/bytes.ts";
import { letBuffersGo } from "../../src/chart/depth/spareArrays.ts";
import { decodePayload } from "../../src/data/blocks/rasterPayload.ts";
import { TILE } from "../../src/data/tiles/tileGrid.ts";
import { yieldTurn } from "../run/pause.ts";

/** 64 x 64 texels: a rough bed in the first rows, and what no bytes stand for below. One has holes. */
const TERRAIN = [
  "CEBAtahJ1-5LVho7Zbl3JDMgPz2EbDwHttIiFEQa2tPk9ChAPiHlla0euryzYMZ_DhDf_cXZH19BkQoYPamtkrPXG7n1avfs2PYVbtuVj5cC5nHNRebCZRQYUqSQtIYTmR37A48BBOHbutPjwUbt8V-gIT9eAuD1phWwIP9H4vvCvMJ7BB5vksZQdrb_yUnMQRCMjhj30TmaAldDRYSPU9b3uOUOyGUgPlTT5XDaVOJA3qMT5EQeGlOgk9P8Q5ZgvroMwMfTPAUFnHpnlTD70dG5Wy6alYM9TPtX1pfby-ZNa1j9zJjqwI8gKlneDjYVxpfmlC44Ak0KcIx2mg0WLVYTY5e5RCb_YA",
  "CkBAOZNQGEwTfXLtK8kj5Mpjqnr7Ir2uMvdh5zVcblZZ57LznKtQc6ihEdkV_m5qDYRCLIFeYRWLI0qho5AlfVvzLKw5jsz3ZLy-fz3ybYo7YYkO440oU4rVXe8vGW3AS7SgAr1zFhLiL6zA3UryKGXbib7x09gz5K9dqrR2gW1xQ5cyRM7fEizxahyayJGgBQlX7EZxYMWmTT95QnkEnhYxLdDCZuLH6sRpMuX2ZswCtPvQHIdI3TRD3L5JWKm_Gob0gJxCWI0I_OkG1dQgMoOXg4QetRvUKMONDhwdLxqlUeUW4xrhKGRRAA",
];
/** 64 x 64 texels: an island of two colours. */
const PALETTE = "QEADAAAAAAEAAP8AAAD_LSCbRF0UWOJVIajKwxSqemHvVkipVi1C8LgyqjhKoC2FlhuHkLAI9Dmic_G4tRyeTZR_AAAAAAA";
const ROUNDS = 200;
/** A worker's share of a large view. */
const TILES = 20;

const padded = (bytes: ArrayLike<number>): Uint8Array => {
  const payload = new Uint8Array(1024);
  payload.set(bytes);
  return payload;
};

/** Ends early when `goOn` says no. */
export async function rehearseDecoding(goOn: () => boolean): Promise<void> {
  const payloads = [
    ...TERRAIN.map((text) => ["terrain", padded(fromB64url(text))] as const),
    ["u32", padded(fromB64url(PALETTE))] as const,
  ];
  for (let round = 0; round < ROUNDS && goOn(); round += 1) {
    for (const [codec, payload] of payloads) decodePayload(codec, payload);
    await yieldTurn();
  }
  for (let tile = 0; tile < TILES && goOn(); tile += 1) {
    letBuffersGo([new Uint8Array(4 * TILE * TILE).fill(1).buffer]);
    await yieldTurn();
  }
}
