/** Whether an address leads to a page of the web. */
export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address);

/**
 * An address among other words: its scheme and host, or the name of a site alone, and what follows. A name begins where a
 * word does: the search would take too long if it began anew at each letter of a long one.
 */
const ADDRESS =
  /(?:(https?:\/\/)([^\s/?#@]+)|(?<![\p{L}\p{N}._-])((?:[\p{L}\p{N}_-]+\.)+\p{L}{2,}(?::\d+)?)(?![\p{L}\p{N}_-]|\.[\p{L}\p{N}]))([/?#]\S*)?/iu;

/** Ends of files' names, and those that are also ends of sites' names. */
const FILE =
  /\.(?:bat|conf|cpp|css|csv|deb|dmg|docx?|exe|gif|gz|html?|ini|iso|java|jpe?g|jsx?|json|log|od[pst]|pdf|php|png|pptx?|rpm|rtf|sql|svg|tar|toml|tsx|txt|webp|xlsx?|xml|ya?ml)$/i;
const FILE_OR_SITE = /\.(?:ai|cc|md|mov|pl|ps|py|rs|sh|ts|zip)$/i;

const bare = (host: string): string => host.replace(/^www\./, "");
const placeOf = ({ pathname, search, hash }: URL): string => `${pathname}${search}${hash}`.replace(/\/$/, "");
const decoded = (text: string): string => {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
};

/**
 * Whether some of a link's words read as another address than the one that it leads to. The beginning of that is no other
 * one, nor are names of files and of people that stand in it.
 */
export function namesOtherAddress(words: string, address: string): boolean {
  const real = URL.parse(address);
  if (!real) return false;
  // Signs that nobody sees, and others that look like a full stop.
  const seen = words
    .replace(/\p{Default_Ignorable_Code_Point}/gu, "")
    .normalize("NFKC")
    .replaceAll("。", ".");
  return seen.split(/\s+/).some((word) => isOther(word, real));
}

function isOther(word: string, real: URL): boolean {
  const place = decoded(placeOf(real));
  const isName = /^[@#!]/.test(word);
  if (isName && place.includes(word)) return false;
  // What stands before the sign in an address of mail names nobody's site.
  const [, scheme, host, site, rest = ""] = ADDRESS.exec(/^[^/]*@/.test(word) ? word.replace(/^.*@/, "") : word) ?? [];
  const name = host ?? site;
  if (name === undefined) return false;
  if (!scheme && !rest && (FILE.test(name) || (FILE_OR_SITE.test(name) && place.endsWith(`/${name}`)))) return false;
  // A long address is often cut, and a sentence goes on after one.
  const path = rest.replace(/\.{3}.*$/, "").replace(/[^\p{L}\p{N}/=&_~%+*-]+$/u, "");
  const told = URL.parse(`${scheme ?? "https://"}${name}${path}`);
  const realHost = real.protocol === "mailto:" ? real.pathname.replace(/^.*@/, "").toLowerCase() : real.host;
  return !!told && (bare(told.host) !== bare(realHost) || !placeOf(real).startsWith(placeOf(told)));
}
