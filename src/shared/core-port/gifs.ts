/** One file of a GIF, in one of the sizes and formats that the GIF service offers. */
export interface GifFile {
  readonly rendition: string;
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** In bytes. */
  readonly size: number;
}

export interface Gif {
  /** The GIF's name at the service. */
  readonly slug: string;
  readonly title: string;
  readonly files: readonly GifFile[];
  readonly preview?: GifFile;
}

export interface GifPage {
  readonly gifs: readonly Gif[];
  readonly hasMore: boolean;
}

export interface GifCategory {
  readonly name: string;
  /** The words to search for when the category is chosen. */
  readonly search: string;
  readonly previewUrl?: string;
}

/** Whether the reader's own key for the GIF service is kept. */
export type GifKeyState = "Missing" | "Kept";
