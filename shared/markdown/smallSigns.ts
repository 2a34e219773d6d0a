const SIGNS: Readonly<Record<'sub' | 'sup', readonly [letters: string, signs: string]>> = {
  sup: ['0123456789+-−=()n', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿ'],
  sub: ['0123456789+-−=()', '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎'],
}

/** 10<sup>6</sup> is not 106. Undefined where not all of it can be written small. */
export function toSmallSigns(tag: 'sub' | 'sup', text: string): string | undefined {
  const [letters, signs] = SIGNS[tag]
  const small = Array.from(text, (letter) => signs[letters.indexOf(letter)])
  return small.includes(undefined) ? undefined : small.join('')
}
