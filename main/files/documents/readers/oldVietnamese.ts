/**
 * Vietnamese documents from before Unicode are still handed on. Their fonts draw other signs as letters: "®iÒu trÞ" in one of the
 * two families and "ñieàu trò" in the other are both "điều trị", which no model and no search would know.
 */
export function readOldVietnamese(text: string): string {
  const sample = text.slice(0, SAMPLE).replaceAll(/<[^>]*>/g, ' ')
  const words = sample.match(WORD) ?? []
  const isMostly = (sign: RegExp, own = /./g) => {
    const found = words.flatMap((word) => sign.exec(word)?.[0] ?? [])
    // In a list of "Mª José" and "Mª Carmen", or of what weighs how many "µg", it is always the same.
    const kinds = new Set(found.join('').replaceAll(/[a-z]/gi, ''))
    const ownKinds = Array.from(kinds).join('').match(own) ?? []
    return found.length > Math.max(FEW, words.length / 4) && kinds.size >= FEW && ownKinds.length > 1
  }
  if (/[Ạ-ỹ]/.test(sample)) return text
  if (isMostly(SIGN_OF_TCVN)) return text.replaceAll(WORD, readTcvn)
  return isMostly(SIGN_OF_VNI, NEVER_FRENCH) ? text.replaceAll(VNI, readVni) : text
}

const SAMPLE = 20_000
/** So many words of that kind may be Spanish or French. */
const FEW = 4
const WORD = /[A-Za-z\u00A1-\u00FE]+/g

/** Signs that stand within words nowhere else. */
const SIGN_OF_TCVN = /[A-Za-z][¨©ª¬µ¶·¸¹¼½¾]|[¨©ª¬®§µ¶·¸¹¼½¾][A-Za-z\u00C0-\u00FE]/
const TCVN = '¡¢£¤¥¦§¨©ª«¬\u00AD®µ¶·¸¹»¼½¾ÆÇÈÉÊËÌÎÏÐÑÒÓÔÕÖ×ØÜÝÞßáâãäåæçèéêëìíîïñòóôõö÷øùúûüýþ'
const LETTERS = 'ĂÂÊÔƠƯĐăâêôơưđàảãáạằẳẵắặầẩẫấậèẻẽéẹềểễếệìỉĩíịòỏõóọồổỗốộờởỡớợùủũúụừửữứựỳỷỹýỵ'

function readTcvn(word: string): string {
  const read = Array.from(word, (sign) => LETTERS[TCVN.indexOf(sign)] ?? sign).join('')
  // Capitals with accents have a font of their own.
  return /[A-Z]/.test(word) && !/[a-z]/.test(word) ? read.toUpperCase() : read
}

/** A vowel, and its accents as a letter behind it. */
const SIGN_OF_VNI = /[aeouyöô][ùøûõïâáàåãäêéèúüë]/i
/** Behind a vowel. A lesson about "Noël", "maïs" and "où" has all others. */
const NEVER_FRENCH = /[âáàåãäøõ]/gi
const VNI = /([aeouyöô])([ùøûõïâáàåãäêéèúüë])|[ñöôæóòî]/gi
const VNI_LETTERS: Record<string, string> = { ñ: 'đ', ö: 'ư', ô: 'ơ', æ: 'ỉ', ó: 'ĩ', ò: 'ị', î: 'ỵ' }
const VNI_ACCENTS = 'øûõùïàåãáäèúüéë'
const TONES = '\u0300\u0309\u0303\u0301\u0323'

function readVni(sign: string, vowel: string | undefined, accent = ''): string {
  const letter = (vowel ?? sign).toLowerCase()
  const at = VNI_ACCENTS.indexOf(accent.toLowerCase())
  const shape = /[âàåãáä]/i.test(accent) ? '\u0302' : /[êèúüéë]/i.test(accent) ? '\u0306' : ''
  const tone = accent && at >= 0 ? TONES[at % TONES.length] : ''
  const read = `${VNI_LETTERS[letter] ?? letter}${shape}${tone}`.normalize()
  return sign === sign.toLowerCase() ? read : read.toUpperCase()
}
