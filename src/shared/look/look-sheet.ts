import type { ColourTheme, LookSettings, LookSheetRequest } from "../core-port/settings.ts";
import { contrast, readableOn, sameColour, sheetColour } from "./colour.ts";
import {
  type AccentFamily,
  accentFamily,
  checkNumber,
  colourThemeTints,
  saturatedColour,
  type Tone,
} from "./colour-rules.ts";
import { colourThemeGradient } from "./colour-themes.ts";
import { checkLook, defaultLookSettings } from "./look-settings.ts";
import { lengths, THEMES, type Theme, type TokenValues, tokenValues } from "./token-values.ts";

const FAMILY: readonly (readonly [token: string, member: keyof AccentFamily])[] = [
  ["--role-accent", "accent"],
  ["--role-accent-hover", "hover"],
  ["--brush-mention", "mention"],
  ["--brush-mention-pill", "mentionPill"],
  ["--brush-mention-text", "mentionText"],
  ["--brush-poll-chosen", "pollChosen"],
];
const POLL_BORDER = "--brush-poll-chosen-border";

/** Colours that say who someone is, and the product's mark, keep their saturation. */
const KEPT = /^--(role-palette|brush-avatar|brush-logo)/;
const NAMES = "--brush-name";
const COLOUR_TOKEN = /^--(role|brush)-/;

const COLOUR_LITERAL = /#(?:[0-9a-f]{8}|[0-9a-f]{6}|[0-9a-f]{3,4})(?![\w-])/gi;
const REFERENCE = /var\((--[a-z0-9-]+)\)/g;
const MIXED_COLOUR = /^(color-mix\(in oklab, )#[0-9a-f]+(?= 100%,)/i;

const CHAT_BODY = "--font-size-chat-body";
const CHAT_TWINS = /^--(font-size|line-height)-chat-/;

const DENSITY_STEPS = { Compact: -1, Default: 0, Spacious: 1 } as const;
/** The pixels that a density step adds to some of a token's lengths. */
const DENSITY_BOXES: readonly (readonly [token: string, added: readonly number[]])[] = [
  ["--height-conversation-row", [4]],
  ["--height-friends-row", [4]],
  ["--height-member-row", [4]],
  ["--thickness-channel-row", [2, 0, 2, 0]],
  ["--margin-rail-divider", [0, 0, 4, 0]],
  ["--margin-rail-entry", [0, 0, 4, 0]],
];

const FULL_SATURATION = 100;

/** An accent of less contrast to its ground needs a line round it. */
const CLOSE_TO_GROUND = 2;

/** What of the look is drawn by other means. All else counts as the sheet's, also what is new. */
const DRAWN_ELSEWHERE: readonly (keyof LookSettings)[] = ["zoom", "messageDisplay"];

const selectorOf = (theme: Theme): string => `:root[data-theme="${theme}"]`;
const DARK_THEMES = ["ash", "dark", "onyx"] as const;
const DARK_SET_SELECTOR = DARK_THEMES.map(selectorOf).join(",\n");
const LAYER_SELECTOR = ":root[data-colour-theme]";

type Values = Map<string, string>;

const toneOf = (theme: Theme): Tone => (theme === "light" ? "Light" : "Dark");

/**
 * The style sheet that carries the reader's look over the token sheet: it declares again only the tokens that the look
 * changes, so the product's own look gives an empty text. It fails for a look with an accent or a number that the
 * product doesn't draw.
 */
export function lookSheet(request: LookSheetRequest): string {
  const { settings, colourTheme, colours } = request;
  checkLook(settings);
  const hasLayer = colourTheme !== undefined && colours === "Written";
  const layer = hasLayer ? colourThemeValues(colourTheme, settings.saturation) : new Map();
  // A start has no time to read the long token sheet only to find nothing changed.
  const themes = isOwnLook(settings) ? "" : themeRules(request);
  return themes + rule(LAYER_SELECTOR, layer);
}

/** Whether the token sheet draws the look by itself. */
function isOwnLook(settings: LookSettings): boolean {
  const own = defaultLookSettings();
  const names = Object.keys(own) as (keyof LookSettings)[];
  return names.every((name) => settings[name] === own[name] || DRAWN_ELSEWHERE.includes(name));
}

function themeRules(request: LookSheetRequest): string {
  const [light, ash, dark, onyx] = THEMES.map((theme) => themeValues(theme, request)) as [
    Values,
    Values,
    Values,
    Values,
  ];
  const shared = new Map([...ash].filter(([name, value]) => dark.get(name) === value && onyx.get(name) === value));
  const own = (values: Values): Values => new Map([...values].filter(([name]) => !shared.has(name)));
  return [
    rule(selectorOf("light"), light),
    rule(DARK_SET_SELECTOR, shared),
    rule(selectorOf("ash"), own(ash)),
    rule(selectorOf("dark"), own(dark)),
    rule(selectorOf("onyx"), own(onyx)),
  ].join("");
}

function rule(selector: string, values: Values): string {
  if (values.size === 0) return "";
  return `${selector} {\n${[...values].map(([name, value]) => `  ${name}: ${value};\n`).join("")}}\n`;
}

/** The tokens that the look changes in a theme. */
function themeValues(theme: Theme, request: LookSheetRequest): Values {
  const tokens = tokenValues(theme);
  const values = measureValues(request.settings, tokens);
  if (request.colours === "Written") {
    const { accent, saturation } = request.settings;
    addAccent(values, accentFamily(accent, toneOf(theme)), tokens);
    if (saturation < FULL_SATURATION) {
      addSaturated(values, saturation / FULL_SATURATION, request.saturateCustomColours, tokens);
    }
    addReadable(values, tokens, (drawn) => accentFamily(drawn, toneOf(theme)).hover);
  }
  return new Map(
    [...values].filter(([name, value]) => tokens.get(name)?.written.toLowerCase() !== value.toLowerCase()),
  );
}

function measureValues(settings: LookSettings, tokens: TokenValues): Values {
  const values: Values = new Map();
  const change = (name: string, turn: (length: number, index: number) => number): void => {
    const changed = lengths(name, tokens).map((length, index) => `${turn(length, index)}px`);
    values.set(name, changed.join(" "));
  };
  const names = [...tokens.keys()];

  for (const name of names.filter((token) => token.startsWith("--radius-"))) {
    change(name, (length) => whole(length * settings.roundness));
  }
  const [chatBody = 1] = lengths(CHAT_BODY, tokens);
  for (const name of names.filter((token) => CHAT_TWINS.test(token))) {
    change(name, (length) => whole((length * settings.fontSize) / chatBody));
  }
  const step = DENSITY_STEPS[settings.uiDensity];
  for (const [name, added] of DENSITY_BOXES) change(name, (length, index) => length + step * (added[index] ?? 0));
  // The product's own spacing of 16 px is drawn as 17 px, and as 1 px between the lines of the compact display.
  const gap = settings.groupSpacing;
  change("--margin-message-group", (length, index) => (index === 0 ? gap + 1 : length));
  change("--margin-compact-message-group", (length, index) => (index === 0 ? Math.max(1, gap - 15) : length));
  return values;
}

/** Rounds halves away from zero, and never to a negative zero. */
function whole(length: number): number {
  return Math.sign(length) * Math.round(Math.abs(length)) + 0;
}

function addAccent(values: Values, family: AccentFamily, tokens: TokenValues): void {
  for (const [name, member] of FAMILY) {
    const token = tokens.get(name);
    const colour = family[member];
    if (!token || sameColour(token.drawn, colour)) continue;
    values.set(name, MIXED_COLOUR.test(token.written) ? token.written.replace(MIXED_COLOUR, `$1${colour}`) : colour);
  }
  const isOwnAccent = sameColour(tokens.get("--role-accent")?.drawn ?? "", family.accent);
  const border = tokens.get(POLL_BORDER)?.written;
  if (!isOwnAccent && border !== undefined && !border.startsWith("var(")) {
    values.set(POLL_BORDER, family.pollBorder);
  }
}

/** What keeps the accent, as it is drawn in the end, apart from the words on it and from the ground that it stands on. */
function addReadable(values: Values, tokens: TokenValues, hoverOf: (accent: string) => string): void {
  const drawn = (name: string): string =>
    (values.get(name) ?? tokens.get(name)?.drawn ?? "").match(COLOUR_LITERAL)?.[0] ?? "";
  const accent = drawn("--role-accent");
  const onAccent = readableOn(accent);
  if (!sameColour(onAccent, drawn("--brush-on-accent"))) values.set("--brush-on-accent", onAccent);
  // With less saturation dark words may read better on an accent that had white ones, and a darker hover.
  const hover = hoverOf(accent);
  if (!sameColour(hover, drawn("--role-accent-hover"))) values.set("--role-accent-hover", hover);
  if (contrast(accent, drawn("--brush-content")) >= CLOSE_TO_GROUND) return;
  for (const name of ["--brush-accent-line", "--brush-accent-outline"]) values.set(name, drawn("--brush-mention-text"));
}

/**
 * Draws the theme's colours less saturated. References between colours that take part stay, and follow their targets;
 * where a colour that takes part refers to a kept one, it gets that colour saturated in a value of its own.
 */
function addSaturated(values: Values, factor: number, withNames: boolean, tokens: TokenValues): void {
  const takesPart = (name: string): boolean =>
    COLOUR_TOKEN.test(name) && !KEPT.test(name) && (withNames || !name.startsWith(NAMES));
  const sources = [...tokens].flatMap(([name, token]) => {
    if (!takesPart(name)) return [];
    const source = (values.get(name) ?? token.written).replace(REFERENCE, (reference, target: string) =>
      COLOUR_TOKEN.test(target) && !takesPart(target) ? (tokens.get(target)?.drawn ?? reference) : reference,
    );
    return [[name, source] as const];
  });
  const literals = [...new Set(sources.flatMap(([, source]) => source.match(COLOUR_LITERAL) ?? []))];
  const saturated = new Map(literals.map((literal) => [literal, saturatedColour(literal, factor)]));
  for (const [name, source] of sources) {
    const value = source.replace(COLOUR_LITERAL, (literal) => {
      const colour = saturated.get(literal) ?? literal;
      return sameColour(colour, literal) ? literal : colour;
    });
    if (value !== source) values.set(name, value);
  }
}

/** What the token sheet's layer draws the colour theme from. */
function colourThemeValues(theme: ColourTheme, saturation: number): Values {
  const [first, last] = [theme.stops[0], theme.stops.at(-1)];
  if (!first || !last) throw new Error(`the colour theme ${theme.id} has no stop`);
  checkNumber("the colour theme's angle", theme.angle, 0, 360);
  for (const { position } of theme.stops) checkNumber("a colour theme's stop", position, 0, 100);
  const tints = colourThemeTints(first.colour, last.colour, toneOf(theme.baseTheme));
  const own = [...theme.stops.map(({ colour }) => sheetColour(colour)), tints.base, tints.text];
  const factor = saturation / FULL_SATURATION;
  const colours = factor < 1 ? own.map((colour) => saturatedColour(colour, factor)) : own;
  const values: Values = new Map([
    ["--colour-theme-gradient", colourThemeGradient(theme, colours)],
    ["--colour-theme-base", colours.at(-2) ?? ""],
    ["--colour-theme-text", colours.at(-1) ?? ""],
  ]);
  if (theme.overlayMultiplier !== undefined) {
    checkNumber("the colour theme's overlay multiplier", theme.overlayMultiplier, 0, 100);
    values.set("--colour-theme-overlay-multiplier", String(theme.overlayMultiplier));
  }
  return values;
}
