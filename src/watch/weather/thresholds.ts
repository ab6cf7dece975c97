/** The limits of the squall judges, shared with the page. The unit is the end of each name, degrees for `tileDeg`. */
export const WATCH_WEATHER_THRESHOLDS = {
  // The wind aboard is judged by the median of a short window.
  squallMedianMs: 5_000,
  squallMedianMinSamples: 3,
  /** So much above its lowest value in the rise window, and at least `squallRiseToKt`, is a squall. */
  squallRiseKt: 10,
  squallRiseWindowMs: 60_000,
  squallRiseToKt: 25,
  /** This is one by itself. */
  squallGustKt: 30,
  /** So much more than last reported is news. */
  squallNewsKt: 5,
  squallCalmKt: 18,
  squallCalmMs: 900_000,
  /** A better source of wind that was heard so lately shuts out a lesser one. */
  squallTrueFreshMs: 10_000,
  squallPressureWindowMs: 900_000,

  /** One sounding of the alarm, and the quiet after it. */
  burstMs: 10_000,
  warningQuietMs: 3_600_000,
  warningFetchMs: 90_000,
  /** A radar frame that stays the newest for longer is stale. It is also how long blindness goes unreported. */
  warningStaleMs: 600_000,
  /** The greatest age of a radar frame, of the source of the edges, and of an edge. */
  warningStaleAgeMs: 1_200_000,
  /** Lightning data older than this blind the judge, until they are younger than the second. */
  lightningStaleAgeMs: 1_500_000,
  lightningStaleClearMs: 1_200_000,

  // A judged edge: drawn at the first reflectivity, with such rain and lightning behind it.
  warningEdgeComplexDbz: 30,
  warningEdgeMaxDbz: 50,
  warningEdgeFlashes: 10,
  warningEdgeReachKm: 22,
  warningEdgeCore45MinKm: 20,
  warningEdgeCore45MaxKm: 55,
  warningEdgeEtaMaxMin: 15,

  // What a probability grid must refer to, and when it would sound.
  warningProbabilityWindowMin: 10,
  warningProbabilityMin: 0.9,
  warningProbabilityCoreDbz: 45,
  warningProbabilityReachKm: 50,

  /** An episode ends no sooner after its last sounding; a crew's silence outlives its warning by as much. */
  warningClearMin: 30,
  warningOutcomeMs: 7_200_000,
  tileDeg: 2,
} as const;
