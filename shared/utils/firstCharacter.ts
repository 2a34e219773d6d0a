const characters = new Intl.Segmenter()

/** The first character as users count them: an emoji of several code points is one. */
export function firstCharacter(text = ''): string {
  const [first] = characters.segment(text.trim())
  return first?.segment ?? ''
}
