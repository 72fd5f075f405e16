/** Whether an address leads to a page of the web. */
export const isWebAddress = (address: string): boolean => /^https?:\/\//i.test(address);

const ADDRESS = /^(?:https?:\/\/)?((?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?::\d+)?(?:[/?#]\S*)?)$/iu;

const hostOf = ({ host }: URL): string => host.replace(/^www\./, "");
const placeOf = ({ pathname, search, hash }: URL): string => `${pathname}${search}${hash}`.replace(/\/$/, "");

/** Whether a link's words read as another address than the one that it leads to. Its beginning is no other one. */
export function namesOtherAddress(words: string, address: string): boolean {
  const [, named] = ADDRESS.exec(words.trim().replace(/(?:…|\.\.\.)$/, "")) ?? [];
  const told = named === undefined ? undefined : URL.parse(`https://${named}`);
  const real = URL.parse(address);
  return !!told && !!real && (hostOf(told) !== hostOf(real) || !placeOf(real).startsWith(placeOf(told)));
}
