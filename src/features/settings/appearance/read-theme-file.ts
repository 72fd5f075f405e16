import { type Fields, isRecord } from "../../../shared/is-record.ts";
import { isAccent } from "../../../shared/look/colour-rules.ts";
import { lengths, tokenValues } from "../../../shared/look/token-values.ts";
import type { ThemeFileValues } from "./theme-file-values.ts";

type ThemeFileReading =
  { readonly kind: "Read"; readonly values: ThemeFileValues } | { readonly kind: "Refused"; readonly reason: string };

const DISPLAYS = new Map<unknown, ThemeFileValues["messageDisplay"]>([
  ["cozy", "Default"],
  ["compact", "Compact"],
]);

const refused = (reason: string): ThemeFileReading => ({ kind: "Refused", reason });

/** Reads a text that may be a theme file. Whether the app draws a size that it holds is checked with the whole look. */
export function readThemeFile(text: string): ThemeFileReading {
  const file = recordOf(parsed(text));
  if (!file) return refused("it is not a JSON theme file");
  const tokens = recordOf(file.tokens);
  const accent = lightValue(tokens, "colourRoles", "Role.Accent");
  if (accent !== undefined && !isAccent(accent)) return refused("its accent is no #RRGGBB colour");
  const chatTextSize = lightValue(tokens, "fontSizes", "FontSize.ChatBody");
  if (chatTextSize !== undefined && !isWholeNumber(chatTextSize))
    return refused("its chat text size is no whole number");
  const radius = lightValue(tokens, "radii", "Radius.Medium");
  const corner = Array.isArray(radius) && radius.length > 0 ? radius[0] : radius;
  if (corner !== undefined && typeof corner !== "number") return refused("its corner radius is no number");
  const display = lightValue(tokens, "density", "Density.MessageDisplay");
  const messageDisplay = DISPLAYS.get(display);
  if (display !== undefined && !messageDisplay) return refused("its message display is neither cozy nor compact");

  const [ownCorner = 1] = corner === undefined ? [] : lengths("--radius-medium", tokenValues("light"));
  const values = { accent, chatTextSize, roundness: corner && corner / ownCorner, messageDisplay };
  return Object.values(values).every((value) => value === undefined)
    ? refused("it holds no accent, text size, roundness or message display")
    : { kind: "Read", values };
}

function parsed(text: string): unknown {
  try {
    // Some editors write a mark of the byte order before the text.
    return JSON.parse(text.replace(/^\uFEFF/, ""));
  } catch {
    return undefined;
  }
}

const recordOf = (value: unknown): Fields | undefined => (isRecord(value) ? value : undefined);

/** What a token is in the light theme. It is written for each theme, or once for all. */
function lightValue(tokens: Fields | undefined, group: string, key: string): unknown {
  const entry = recordOf(tokens?.[group])?.[key] ?? undefined;
  return recordOf(entry)?.light ?? entry;
}

const isWholeNumber = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
