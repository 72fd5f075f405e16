import { folded } from "../../shared/folded.ts";

/** The letters and numbers of other scripts that look like a Latin letter, by Unicode's table of such. */
const LOOK_ALIKES: Readonly<Record<string, string>> = {
  a: "ɑΑαАаᎪᗅꓮ𐊠𖽀",
  b: "ƀƂƃƄɓΒБВЬѢѣҌҍᏏᏴᑲᑳᖯᗷꓐꞴ𐊂𐊡𐌁",
  c: "ȼΣςСсҪҫᏟᴄⲤⲥꓚꮯ𐊢𐌂𐐕𐐽𐔜𑣩",
  d: "ƉƌɖɗԁᎠᏧᑯᗞᗪꓒꓓ",
  e: "ɆɇΕЕеҽҿᎬⴹꓰꬲ𐊆𑢦𑢮",
  f: "ƑƒϜքᖴᵮẝꓝꞘꞙꬵ𐊇𐊥𐔥𑢢𑣂",
  g: "ƍǤǥɠɡԌցᏀᏳᶃꓖ",
  h: "ɦΗНнћҢһӇӉհᎻᏂᏲᕼⱧⲎꓧꚕ𐋏",
  j: "ɈɉͿϳЈјᎫᒍꓙꞲ",
  k: "ƙΚКҚҞᏦᛕⱩⲔꓗꝀ𐔘",
  l: "ƖƗƚǀɨɩɪɫɭΙιІіӀӏוןا١ٳ۱ߊᎥᏞᒪᛁᵻᵼⲒⳐⵏꓡꓲꙇꭵ𐊊𐌉𐐛𐔦𑢣𑢲𑣃𖼖𖼨",
  m: "ΜϺМӍᎷᗰᛖⲘꓟ𐊰𐌑",
  n: "ƝƞɳΝηոռᵰⲚꓠ𐔓",
  o: "ƟɵΘΟθοσОоѲѳӨөՕօסه٥ھہە۵ۿ߀०০੦૦ଠ୦௦౦೦ഠ൦๐໐တဝ၀ჿዐᎾᏫᴏᴑⲞⲟⴱⵁⵔꓳꝊꝋꬽꬾꭴꮎꮻ𐊒𐊫𐐄𐐬𐓂𐓪𐔖𑓐𑢵𑣈𑣗𑣠",
  p: "ƥΡρРрᏢᑭᵽⲢⲣꓑ𐊕",
  q: "ʠԛգզⵕ",
  r: "ƦɍɼɽгғᎡᏒᖇᴦᵲⲅꓣꭇꭈꮁ𐒴𖼵",
  s: "ƽʂЅѕՏᏕᏚᵴꓢꜱꮪ𐊖𐐠𐑈𑣁𖼺",
  t: "ŦŧƭƮȾΤТҬᎢᵵⲦꓔ𐊗𐊱𐌕𑢼𖼊",
  u: "ɄʋυՍսሀᏌᑌᴜᵾꓴꞟꭎꭒꮜ𐓎𐓶𑢸𑣘𖽂",
  v: "νѴѵט٧۷Ꮩᐯᴠⴸꓦꛟꮩ𐔝𑜆𑢠𑣀𖼈",
  w: "ɯѡѽԜԝաᎳᏔᴡꓪꝡꮃ𑓅𑜊𑜎𑜏𑣦",
  x: "ΧХхҲᕁᕽᚷⲬⵝꓫꞳ𐊐𐊴𐌗𐔧",
  y: "ƴɎɏɣʏΥγУуҮүҰұყᎩᎽᶌỿⲨꓬꭚ𐊲𑢤𑣜𖽃",
  z: "ƵƶȤȥʐΖᏃᴢᵶꓜꮓ𑢩𑣄𑣥",
};
let latin: ReadonlyMap<string, string> | undefined;

const PLAIN = /^[\0-\x7f]*$/;

/** What a name looks like: names of one shape can be taken for one another, in whatever letters they are written. */
export function shapeOf(name: string): string {
  const letters = folded(PLAIN.test(name) ? name : inLatin(name));
  // Nobody sees another person by a dot or a blank.
  return (letters.replace(/[\s\u2800._'"-]+/g, "") || letters)
    .replace(/[1i|!]/g, "l")
    .replaceAll("0", "o")
    .replaceAll("rn", "m")
    .replaceAll("vv", "w");
}

function inLatin(name: string): string {
  latin ??= new Map(
    Object.entries(LOOK_ALIKES).flatMap(([letter, others]) => [...others].map((other) => [other, letter] as const)),
  );
  let written = "";
  for (const letter of name.normalize("NFKD")) written += latin.get(letter) ?? letter;
  return written;
}
