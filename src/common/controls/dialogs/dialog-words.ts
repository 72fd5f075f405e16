/** Stands over a tip. */
export const PROTIP_CAPITALS = "PROTIP:";
/** Stands before a tip in its line. */
export const PROTIP = "Protip:";
