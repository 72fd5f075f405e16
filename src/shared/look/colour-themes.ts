import type { ColourTheme } from "../core-port/settings.ts";

type Row = readonly [id: string, name: string, baseTheme: ColourTheme["baseTheme"], angle: number, stops: string];

/** Each stop is a colour and its place in percent. */
const TABLE: readonly Row[] = [
  ["FERN_MEADOW", "Fern Meadow", "light", 180, "#56b69f 6.15, #63bc61 48.7, #9eca67 93.07"],
  ["MARIGOLD_PEACH", "Marigold Peach", "light", 180, "#f3b336 31.1, #ee8558 67.09"],
  ["HARBOUR_LILAC", "Harbour Lilac", "light", 148.71, "#3a7ca1 5.64, #7f7eb9 26.38, #7f7eb9 49.92, #3a7ca1 73.12"],
  ["ORCHARD_BLOSSOM", "Orchard Blossom", "light", 38.08, "#efaab3 3.56, #efd696 35.49, #a6daa2 68.78"],
  ["PLUM_HARVEST", "Plum Harvest", "light", 154.19, "#9f4175 8.62, #c49064 48.07, #a6953d 76.04"],
  ["ROSE_QUARTZ", "Rose Quartz", "light", 180.14, "#f4abb8 8.5, #b1c2fc 94.28"],
  ["PASTEL_LAGOON", "Pastel Lagoon", "light", 179.52, "#a4c0f7 7.08, #a9e4e8 34.94, #b0e2b8 65.12, #cfdfa2 96.23"],
  ["LINEN_DUNE", "Linen Dune", "light", 38.99, "#e7dbd0 12.92, #dfd0b2 32.92, #e0d6a3 52.11"],
  ["EMBER_VIOLET", "Ember Violet", "dark", 141.68, "#48288c 27.57, #db7f4b 71.25"],
  [
    "PRISM_CURRENT",
    "Prism Current",
    "dark",
    128.92,
    "#0eb5bf 3.94, #4c0ce0 26.1, #a308a7 39.82, #9a53ff 56.89, #218be0 76.45",
  ],
  [
    "MOSS_HOLLOW",
    "Moss Hollow",
    "dark",
    162.27,
    "#142215 11.2, #2d4d39 29.93, #454c32 48.64, #5a7c58 67.85, #a98e4b 83.54",
  ],
  ["GARNET_SHADOW", "Garnet Shadow", "dark", 64.92, "#950909 16.17, #000000 72"],
  ["INDIGO_DEEP", "Indigo Deep", "dark", 48.17, "#5348ca 11.21, #140730 61.92"],
  ["COPPER_CANYON", "Copper Canyon", "dark", 170.82, "#895240 14.61, #8f4343 74.62"],
  ["HEATHER_HAZE", "Heather Haze", "dark", 180, "#665069 12.84, #91a3d1 85.99"],
  ["KELP_SHALLOWS", "Kelp Shallows", "dark", 179.14, "#647962 1.91, #588575 48.99, #6a8482 96.35"],
  ["SLATE_TIDE", "Slate Tide", "dark", 148.71, "#3a7ca1 5.64, #58579a 26.38, #58579a 49.92, #3a7ca1 73.12"],
  ["ELECTRIC_ORCHID", "Electric Orchid", "dark", 180, "#01a89e 0, #7d60ba 50, #b43898 100"],
  ["RASPBERRY_SAFFRON", "Raspberry Saffron", "dark", 161.03, "#af1a6c 18.79, #c26b20 49.76, #e7a525 80.72"],
  [
    "ARCTIC_VEIL",
    "Arctic Veil",
    "dark",
    239.16,
    "#062053 10.39, #191fbb 26.87, #13929a 48.31, #218573 64.98, #051a81 92.5",
  ],
  ["WALNUT_SMOKE", "Walnut Smoke", "dark", 69.98, "#857664 14.14, #5b4421 60.35"],
  ["COBALT_EVENING", "Cobalt Evening", "dark", 47.61, "#2c3fe7 11.18, #261d83 64.54"],
];

/** Every colour theme that the reader can choose, in the order in which they are shown. */
export const COLOUR_THEMES: readonly ColourTheme[] = TABLE.map(([id, name, baseTheme, angle, stops]) => ({
  id,
  name,
  baseTheme,
  angle,
  stops: stops.split(", ").map((stop) => {
    const [colour = "", position] = stop.split(" ");
    return { colour, position: Number(position) };
  }),
}));

/** The colour theme of a kept choice; none when there is no choice or the table no longer has it. */
export function colourThemeOf(id: string | undefined): ColourTheme | undefined {
  return COLOUR_THEMES.find((theme) => theme.id === id);
}

/** The theme's gradient as a style sheet writes it, with `colours` in place of its own where they are given. */
export function colourThemeGradient({ angle, stops }: ColourTheme, colours: readonly string[] = []): string {
  const parts = stops.map(({ colour, position }, index) => `${colours[index] ?? colour} ${position}%`);
  return `linear-gradient(${angle}deg, ${parts.join(", ")})`;
}
