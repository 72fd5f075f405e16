/**
 * The window as it was left. The next start shows it as soon as there is anything to see, until the page's own script has
 * drawn what the window shows by then.
 */
export interface StandIn {
  /** What must be the same for the window to look as it did. */
  readonly frame: StandInFrame;
  /** The day on which it was left. */
  readonly day: string;
  /** The root's data attributes, by which the style sheets choose the theme. */
  readonly theme: Readonly<Record<string, string | undefined>>;
  /** The style sheets that the page's script adds to those of the document. */
  readonly sheet: string;
  /** The fonts of its texts. */
  readonly fonts: readonly string[];
  /** The styles of its elements stand in `data-style`: the page refuses them as they are. */
  readonly markup: string;
}

export interface StandInFrame {
  /** The address of the page's script, which changes with the app. */
  readonly script: string;
  readonly width: number;
  readonly height: number;
  readonly pixelRatio: number;
  readonly isDark: boolean;
}

/** The id of the element that stands in. The page's script takes from it what it needs, and removes it. */
export const STAND_IN = "stand-in";
