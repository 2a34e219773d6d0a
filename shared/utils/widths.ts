/** By the letter as most write it: the wide form of Latin letters, digits and signs, the narrow one of katakana. */
const OTHER_WIDTHS = new Map([[' ', '\u3000']])
for (let code = 0xff01; code <= 0xff9f; code += 1) {
  const form = String.fromCharCode(code)
  OTHER_WIDTHS.set(form.normalize('NFKC'), form)
}

/** `２０２７ ｶﾞｽ` as `2027 ガス`: Japanese and Chinese texts and input methods have both. */
export const toUsualWidths = (text: string): string =>
  text.replaceAll(/[\uFF01-\uFF9F\u3000]+/g, (run) => run.normalize('NFKC'))

/** The other way round; narrow katakana have their voice marks behind them, as signs of their own. */
export const toOtherWidths = (text: string): string =>
  text
    .replaceAll(/[ァ-ヺ]/g, (kana) => kana.normalize('NFD'))
    .replaceAll(/[^]/g, (letter) => OTHER_WIDTHS.get(letter) ?? letter)

/** How far a katakana letter is from its hiragana. */
const KATAKANA = 0x60

export const toHiragana = (text: string): string =>
  text.replaceAll(/[ァ-ヶヽヾ]/g, (kana) => String.fromCharCode(kana.charCodeAt(0) - KATAKANA))

export const toKatakana = (text: string): string =>
  text.replaceAll(/[ぁ-ゖゝゞ]/g, (kana) => String.fromCharCode(kana.charCodeAt(0) + KATAKANA))
