const SIGNS: Readonly<Record<'sub' | 'sup', readonly [letters: string, signs: string]>> = {
  sup: ['0123456789+-−=()n', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿ'],
  sub: ['0123456789+-−=()', '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎'],
}

/**
 * Converts text into superscript or subscript characters, so that 10<sup>6</sup> does not become 106. Undefined when
 * one of its characters has no such form.
 */
export function toSmallSigns(tag: 'sub' | 'sup', text: string): string | undefined {
  const [letters, signs] = SIGNS[tag]
  const small = Array.from(text, (letter) => signs[letters.indexOf(letter)])
  return small.includes(undefined) ? undefined : small.join('')
}
