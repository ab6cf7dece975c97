export const callouts = {
  // the rail's callouts tool: its label while off, the picker's two sources, the depth sounder and the Distance tool's measurement, and the tool's label while it speaks one of them
  "callouts.title": "Callouts",
  "callouts.needs": "Callouts need a depth sounder, and a position from this device’s own GPS",
  "callouts.sounder": "Sounder",
  "callouts.distance": "Distance",
  "callouts.sounderOn": "Sounder callouts",
  "callouts.distanceOn": "Distance callouts",
  // a distance said aloud: the figure and the unit's full name, as a speech engine says it
  "callouts.unit.nm": { one: "{n} nautical mile", other: "{n} nautical miles" },
  "callouts.unit.km": { one: "{n} kilometer", other: "{n} kilometers" },
  "callouts.unit.mi": { one: "{n} mile", other: "{n} miles" },
} as const;
