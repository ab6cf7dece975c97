export const compute = {
  // whether a spot suits anchoring, one text per outcome of the judgement
  "compute.verdict.room": "Room to swing clear",
  "compute.verdict.noRoom": "No room — too close to a shoal or rock",
  "compute.verdict.tooTight": "Too deep or too steep for your scope with the chain aboard",
  "compute.verdict.noData": "No depth data here",
  "compute.verdict.land": "Land — above high water",
  "compute.verdict.shallow": "Dries or too shallow at low water",
  "compute.verdict.surveyQuality": "Survey quality: poor or not assessed — no anchoring verdict",
  "compute.verdict.depthUncertain": "Depth not known well enough to judge clearance",
  "compute.verdict.unconfirmed": "{note} — can’t confirm this spot is clear",
  // a spot beyond the grid that was judged
  "compute.outsideArea": "Outside the analysed area",
  // how far the charted hazards around a spot are loaded, and the warning while they fail
  "compute.hazards.checking": "Checking charted hazards",
  "compute.hazards.notLoaded": "Charted hazards not loaded",
  "compute.hazards.incomplete": "Charted hazards incomplete",
  "compute.hazards.failed": "Charted hazards failed to load",
  "compute.hazards.zoomIn": "Zoom in to load charted hazards",
  "compute.hazards.warning": "⚠ {what} — no anchoring verdicts until they load. Retrying…",
  "compute.hazards.noVerdicts": "no anchoring verdicts here",
  // the read-out while the tide for the judgement is loading or unavailable
  "compute.tide.loading": "Loading the tide…",
  "compute.tide.unavailable": "Tide unavailable — clearance unknown",
  // states of the depth read for a spot before it can be judged, for the depth line over the chart and the warning line; names ending in Here are for an anchor placed by hand, those ending in Boat for the boat's position
  "compute.depth.unavailableHere": "Depth here unavailable — {why}",
  "compute.depth.unavailableBoat": "Depth at the boat unavailable — {why}",
  "compute.depth.retryingHere": "⚠ Depth here unavailable — {why}. Retrying…",
  "compute.depth.retryingBoat": "⚠ Depth at the boat unavailable — {why}. Retrying…",
  "compute.depth.updated": "Loading — the chart data was updated…",
  "compute.depth.recomputingHere": "Loading depth here — recomputing for the new boat settings…",
  "compute.depth.recomputingBoat": "Loading depth at the boat — recomputing for the new boat settings…",
  "compute.depth.loadingHere": "Loading depth here…",
  "compute.depth.loadingBoat": "Loading depth at the boat…",
  "compute.depth.noAnalysis": "No analysis loaded yet",
  "compute.depth.notReadHere": "Depth here could not be read",
  "compute.depth.notReadBoat": "Depth at the boat could not be read",
  "compute.depth.notReadHereRetrying": "⚠ Depth here could not be read. Retrying…",
  "compute.depth.notReadBoatRetrying": "⚠ Depth at the boat could not be read. Retrying…",
  // two lower-case phrases for a failed depth read; missing accuracy data; the chart's latitude limit; what the chart shows for failed areas
  "compute.depthDidNotLoad": "its depth data did not load",
  "compute.depthNotRead": "the depth data could not be read",
  "compute.sigmaUnavailable": "Depth accuracy data unavailable",
  "compute.noChartPastLat": "No chart beyond {lat}° latitude",
  "compute.noDepthThere": "those areas show no depth (unknown)",
  // the warning on the depth near the boat: its parts, and the whole line
  "compute.boat.failed": "{what} near the boat",
  "compute.boat.olderChart": "Depth from an earlier chart edition",
  "compute.boat.sigmaFailed": "{what} near the boat — whether its depth is certain is unknown",
  "compute.boat.hazards": "{note} — no anchoring verdict at the boat",
  "compute.boat.warning": "⚠ {what}.",
  "compute.boat.warningRetrying": "⚠ {what}. Retrying…",
  // notes of the anchoring heat map
  "compute.heat.tooCoarse":
    "Charted depth here is ~{m} m resolution — too coarse for the anchoring heat map (survey-grade bathymetry not available here yet)",
  "compute.heat.held": "{note} — anchoring heat map held until they load",
  "compute.heat.failed": "the anchoring heat map could not be drawn",
  // an offline save that the device would not store
  "compute.save.notStored":
    "This device would not store the area — nothing was saved. Free up storage on the device and try again.",
  // current predictions: no station close enough to a tapped point, and the two kinds of station on a station's card
  "compute.current.noStation": "No NOAA current station within {reach}; the nearest is {name}, {dist} away",
  "compute.current.harmonic": "Measured harmonic station",
  "compute.current.offsets": "Offsets from the reference station {name}",
} as const;
