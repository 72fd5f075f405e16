/*
 * Builds the sheet of a look once, then for three more accents, and counts the token searches that
 * the later ones add. The count comes from a replaced string method, so everything between the
 * replacement and its removal has to run synchronously.
 */
import { colourThemeOf } from "../src/shared/look/colour-themes.ts";
import { defaultLookSettings } from "../src/shared/look/look-settings.ts";
import { lookSheet } from "../src/shared/look/look-sheet.ts";
import { atMost, type Figure } from "./figure.ts";

export function run(): Figure[] {
  const colourTheme = colourThemeOf("FERN_MEADOW");
  const changeTo = (accent: string): void => {
    const settings = { ...defaultLookSettings(), accent, saturation: 50 };
    lookSheet({ settings, saturateCustomColours: false, colours: "Written", ...(colourTheme && { colourTheme }) });
  };

  // A token's value is worked out by searching it for references, so the searches are counted.
  const { indexOf } = String.prototype;
  let searches = 0;
  // An arrow function would not do here: the string that is searched arrives as this.
  String.prototype.indexOf = function (text: string, from?: number) {
    if (text === "var(") searches += 1;
    return indexOf.call(this, text, from);
  };
  changeTo("#E91E63");
  const first = searches;
  // Without a search in the first look, zero further ones would prove nothing.
  if (first === 0) throw new Error("the look reads no token value, or it is worked out in another way");
  for (const accent of ["#1ABC9C", "#F1C40F", "#607D8B"]) changeTo(accent);
  // All strings of the process share this method, so the original goes back before anything else
  // runs.
  String.prototype.indexOf = indexOf;

  return [atMost("token values worked out again for three more looks", searches - first, 0)];
}
