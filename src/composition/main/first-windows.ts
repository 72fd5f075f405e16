/** How the main window opens: at once, once the start-up window has done its work, or only when something needs it. */
export type Opening = "Shown" | "ShownSoon" | "Hidden";

export const MAIN_WINDOW = { entry: "renderer", size: { width: 1280, height: 800 } };

/** The start-up card's own size, the room around it, and the radius of the dialogues' cards. */
const CARD = { size: 300, padding: 16, radius: 12 };
const SIZE = CARD.size + 2 * CARD.padding;

export const STARTUP_WINDOW = {
  entry: "startup",
  size: { width: SIZE, height: SIZE },
  shape: { inset: CARD.padding, radius: CARD.radius },
};

/** The window that opens with the engine. */
export const FIRST_WINDOWS = { Shown: MAIN_WINDOW, ShownSoon: STARTUP_WINDOW, Hidden: undefined } as const;
