/** When GIFs move: while the window has the focus, or only while the pointer rests on them. */
export type GifPlay = "WhenFocused" | "UnderPointer";

/** Which parts every message of a timeline draws. */
export interface MessageParts {
  readonly linkCard: "None" | "Full" | "WithoutPicture";
  readonly formsMosaics: boolean;
  readonly reactionChips: boolean;
  readonly readerFaces: boolean;
  readonly gifPlay: GifPlay;
}

/** The reader's settings that decide it. */
interface MessagePartFlags {
  readonly linkMedia: boolean;
  readonly uploadedMedia: boolean;
  readonly embeds: boolean;
  readonly reactions: boolean;
  readonly readReceipts: boolean;
  readonly gifsWhenFocused: boolean;
}

export function partsOf(flags: MessagePartFlags): MessageParts {
  const linkCard = flags.linkMedia ? "Full" : "WithoutPicture";
  return {
    linkCard: flags.embeds ? linkCard : "None",
    formsMosaics: flags.uploadedMedia,
    reactionChips: flags.reactions,
    readerFaces: flags.readReceipts,
    gifPlay: flags.gifsWhenFocused ? "WhenFocused" : "UnderPointer",
  };
}
