const OTHER_LETTERS: Record<string, string> = {
  ß: 'ss',
  ς: 'σ',
  ı: 'i',
  đ: 'd',
  ł: 'l',
  ø: 'o',
  æ: 'ae',
  œ: 'oe',
  '‘': "'",
  '’': "'",
  ʼ: "'",
}

/**
 * A text as it is compared with what somebody has typed into a search: without letter case, accents and widths, so that
 * "muller" finds "Müller", "αθηνα" finds "Αθήνα" and "２０２７" finds "2027".
 */
export function foldText(text: string): string {
  const lower = text.toLowerCase()
  // Long lists are searched with every letter that is typed, and most of their texts need no more.
  if (!/[^\0-\x7f]/.test(lower)) return lower
  return (
    lower
      .normalize('NFKD')
      // Only the accents: the marks of other scripts make other letters.
      .replaceAll(/[\u0300-\u036f]/g, '')
      .replaceAll(/[ßςıđłøæœ‘’ʼ]/g, (letter) => OTHER_LETTERS[letter]!)
      .normalize()
  )
}
