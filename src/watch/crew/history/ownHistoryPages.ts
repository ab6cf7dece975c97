// Positions on their way to the page's history.

export type HistoryRow = readonly [
  /** Own and heard rows share one rising sequence. */
  n: number,
  /** 0: a device's own GPS; 1: the boat's, as a member relays it. */
  kind: 0 | 1,
  /** Whose it is, or who relayed it. */
  member: string,
  /** Wall ms of the sender. */
  fixTime: number,
  lat: number,
  lon: number,
  accM: number | null,
  sogMps: number | null,
  cogDeg: number | null,
  headingDeg: number | null,
  /** Only on this device's own rows. */
  scope?: HistoryScope,
];

export interface HistoryScope {
  /** The vessel that the fix is kept for. */
  readonly vesselId: string;
  /** Absent where nobody could tell. */
  readonly aboard?: boolean;
}
