/**
 * Characters in their less usual width, by the usual one: full-width Latin letters, digits and punctuation, half-width
 * katakana.
 */
const OTHER_WIDTHS = new Map([[' ', '\u3000']])
for (let code = 0xff01; code <= 0xff9f; code += 1) {
  const form = String.fromCharCode(code)
  OTHER_WIDTHS.set(form.normalize('NFKC'), form)
}

/**
 * Converts characters to their usual width: `２０２７ ｶﾞｽ` becomes `2027 ガス`. Japanese and Chinese texts and input methods
 * use both.
 */
export const toUsualWidths = (text: string): string =>
  text.replaceAll(/[\uFF01-\uFF9F\u3000]+/g, (run) => run.normalize('NFKC'))

/** The reverse of `toUsualWidths`. Half-width katakana have their voice marks as separate characters. */
export const toOtherWidths = (text: string): string =>
  text
    .replaceAll(/[ァ-ヺ]/g, (kana) => kana.normalize('NFD'))
    .replaceAll(/[^]/g, (letter) => OTHER_WIDTHS.get(letter) ?? letter)

/** Offset from the code point of a hiragana letter to its katakana. */
const KATAKANA = 0x60

export const toHiragana = (text: string): string =>
  text.replaceAll(/[ァ-ヶヽヾ]/g, (kana) => String.fromCharCode(kana.charCodeAt(0) - KATAKANA))

export const toKatakana = (text: string): string =>
  text.replaceAll(/[ぁ-ゖゝゞ]/g, (kana) => String.fromCharCode(kana.charCodeAt(0) + KATAKANA))
