import type { LookSettings } from "../../../shared/core-port/settings.ts";
import { sheetColour } from "../../../shared/look/colour.ts";
import { lengths, type Theme, type TokenValues } from "../../../shared/look/token-values.ts";

const UNITS = "device-independent pixels (CSS px at 1.0 scale); thicknesses [l,t,r,b]; radii [tl,tr,br,bl]";
const HOVER = "--role-accent-hover";

/** A theme file holds a token for a light theme and for a dark one. */
interface Entry<Value> {
  readonly light: Value;
  readonly dark: Value;
}

/** The text of a theme file for a look, from the tokens as they are under it. */
export function writeThemeFile(look: LookSettings, tokens: ReadonlyMap<Theme, TokenValues>): string {
  const [light = NO_TOKENS, dark = NO_TOKENS] = [tokens.get("light"), tokens.get("ash")];
  const entry = <Value>(read: (theme: TokenValues) => Value): Entry<Value> => ({
    light: read(light),
    dark: read(dark),
  });
  /** An entry for each token whose name begins so. The first `words` of a name make the first part of its key. */
  const group = <Value>(start: string, words: number, read: (name: string, theme: TokenValues) => Value) =>
    Object.fromEntries(
      [...light.keys()]
        .filter((name) => name.startsWith(start))
        .map((name) => [dottedKey(name, words), entry((theme) => read(name, theme))] as const)
        .toSorted(([one], [other]) => (one < other ? -1 : 1)),
    );
  const firstLength = (name: string, theme: TokenValues): number | undefined => lengths(name, theme)[0];
  const file = {
    generatedBy: "Talvero",
    units: UNITS,
    tokens: {
      colourRoles: { "Role.Accent": entry(() => look.accent), "Role.AccentHover": entry(hoverColour) },
      fontSizes: group("--font-size-chat-", 2, firstLength),
      lineHeights: group("--line-height-chat-body", 2, firstLength),
      radii: group("--radius-", 1, lengths),
      density: { "Density.MessageDisplay": entry(() => (look.messageDisplay === "Compact" ? "compact" : "cozy")) },
    },
  };
  return `${JSON.stringify(file, null, 2)}\n`;
}

const NO_TOKENS: TokenValues = new Map();

/** "--font-size-chat-body" with two words gives "FontSize.ChatBody". */
function dottedKey(name: string, words: number): string {
  const all = name.split("-").map((word) => word.charAt(0).toUpperCase() + word.slice(1));
  // Two empty words stand before the first: the name begins with two hyphens.
  return `${all.slice(0, words + 2).join("")}.${all.slice(words + 2).join("")}`;
}

function hoverColour(theme: TokenValues): string {
  const token = theme.get(HOVER);
  if (!token) throw new Error(`the token sheet holds no ${HOVER}`);
  const colour = sheetColour(token.drawn);
  // Theme files have the alpha first.
  return `#${colour.slice(7)}${colour.slice(1, 7)}`.toUpperCase();
}
