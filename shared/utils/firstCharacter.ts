const characters = new Intl.Segmenter()

/** As people count: an emoji of many parts is one. */
export function firstCharacter(text = ''): string {
  const [first] = characters.segment(text.trim())
  return first?.segment ?? ''
}
