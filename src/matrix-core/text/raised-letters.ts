const signs = (plain: string, shifted: string): ReadonlyMap<string, string> => {
  const forms = [...shifted];
  return new Map([...plain].map((sign, index) => [sign, forms[index] ?? sign]));
};

/** The elements that raise or lower their text: the signs that have such a form, and what stands before all others. */
const SHIFTS = {
  sup: {
    signs: signs("0123456789+-−=()abcdefghijklmnoprstuvwxyz", "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻ"),
    mark: "^",
  },
  sub: { signs: signs("0123456789+-−=()aehijklmnoprstuvx", "₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ₐₑₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥₓ"), mark: "_" },
};

export type Shift = keyof typeof SHIFTS;

export const isShift = (element: string): element is Shift => Object.hasOwn(SHIFTS, element);

/** Text that another client raises or lowers, in plain signs: 10⁵ is not 105. */
export function shifted(text: string, shift: Shift): string {
  const { signs, mark } = SHIFTS[shift];
  const letters = [...text];
  return letters.every((letter) => signs.has(letter))
    ? letters.map((letter) => signs.get(letter)).join("")
    : mark + text;
}
