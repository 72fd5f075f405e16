/** Room account data of our own making. Other clients leave it alone, our other devices read it. */
export const CLOSED_CONVERSATION = "io.talvero.closed_conversation";
export const MUTE_END = "io.talvero.mute_end";
/** The newest pins as the reader saw them last. */
export const SEEN_PINS = "io.talvero.seen_pins";
/** The order of the spaces on the rail, as other clients write it too. */
export const SPACE_ORDER = ["m.space_order", "org.matrix.msc3230.space_order"] as const;

/** In an invitation to a direct conversation: it has more people than the two. */
export const GROUP = "io.talvero.group";
