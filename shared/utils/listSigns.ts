/** Unicode characters for those of Office's symbol fonts, which few other systems have. */
const SIGNS: Record<string, string> = {
  '\uF02D': '–',
  '\uF04A': '☺',
  '\uF06C': '●',
  '\uF06E': '■',
  '\uF06F': '□',
  '\uF071': '❑',
  '\uF076': '❖',
  '\uF0A7': '▪',
  '\uF0A8': '☐',
  '\uF0B7': '•',
  '\uF0D8': '➢',
  '\uF0E0': '→',
  '\uF0FB': '✗',
  '\uF0FC': '✓',
  '\uF0FD': '☒',
  '\uF0FE': '☑',
}

/** Replaces bullets and checkboxes as Word stores them by characters that every font has. */
export const toListSigns = (text: string): string =>
  text.replaceAll(/[\uF000-\uF0FF]/g, (sign) => SIGNS[sign] ?? sign)
