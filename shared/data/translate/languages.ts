import type { LangCode } from '../preference/preferenceTypes'

interface BuiltinLanguage {
  langCode: LangCode
  value: string
  emoji: string
}

const language = (langCode: LangCode, value: string, emoji: string): BuiltinLanguage => ({
  langCode,
  value,
  emoji,
})

/** Languages that every profile starts with, in the order in which they are offered. */
export const BUILTIN_LANGUAGE = {
  zhCN: language('zh-cn', 'Chinese (Simplified)', '🇨🇳'),
  zhTW: language('zh-tw', 'Chinese (Traditional)', '🇭🇰'),
  enUS: language('en-us', 'English', '🇺🇸'),
  jaJP: language('ja-jp', 'Japanese', '🇯🇵'),
  koKR: language('ko-kr', 'Korean', '🇰🇷'),
  frFR: language('fr-fr', 'French', '🇫🇷'),
  deDE: language('de-de', 'German', '🇩🇪'),
  itIT: language('it-it', 'Italian', '🇮🇹'),
  esES: language('es-es', 'Spanish', '🇪🇸'),
  ptPT: language('pt-pt', 'Portuguese', '🇵🇹'),
  ruRU: language('ru-ru', 'Russian', '🇷🇺'),
  plPL: language('pl-pl', 'Polish', '🇵🇱'),
  trTR: language('tr-tr', 'Turkish', '🇹🇷'),
  thTH: language('th-th', 'Thai', '🇹🇭'),
  viVN: language('vi-vn', 'Vietnamese', '🇻🇳'),
  idID: language('id-id', 'Indonesian', '🇮🇩'),
  msMY: language('ms-my', 'Malay', '🇲🇾'),
  arSA: language('ar-sa', 'Arabic', '🇸🇦'),
  urPK: language('ur-pk', 'Urdu', '🇵🇰'),
  elGR: language('el-gr', 'Greek', '🇬🇷'),
  roRO: language('ro-ro', 'Romanian', '🇷🇴'),
} as const satisfies Record<string, BuiltinLanguage>

export const BUILTIN_LANG_CODES: ReadonlySet<LangCode> = new Set(
  Object.values(BUILTIN_LANGUAGE).map(({ langCode }) => langCode),
)

/** Code for a text whose language could not be detected; it is never stored. */
export const UNKNOWN_LANG_CODE = 'unknown'
