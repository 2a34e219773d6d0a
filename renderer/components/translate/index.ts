export { detectWithMethod } from './detectLanguage'
export { determineTargetLanguage } from './targetLanguage'
export {
  localizeTranslateError,
  type OnTranslateResponse,
  TRANSLATE_ERROR_KEY_PATTERN,
  translateText,
  type TranslateTarget,
} from './translateText'
export { useDetectLang } from './useDetectLang'
export { type DisplayLanguage, UNKNOWN_LANGUAGE, useLanguageLabels, useLanguages } from './useLanguages'
export { useTranslate } from './useTranslate'
