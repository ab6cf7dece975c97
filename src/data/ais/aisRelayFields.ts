// The order of the fields in what the AIS relay answers. Whoever writes and whoever reads it go by these lists.

/** Of a position's mask: the first bit stands for the first of them. */
export const RELAY_POSITION_FIELDS = ["sog", "cog", "hdg", "rot", "nav", "acc", "source"] as const;
/** After the MMSI. `st`: when they were heard, in seconds. */
export const RELAY_STATIC_FIELDS = ["name", "callsign", "type", "dim", "st"] as const;
