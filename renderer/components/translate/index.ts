export { detectWithMethod } from './detectLanguage'
export { determineTargetLanguage } from './targetLanguage'
export {
  localizeTranslateError,
  type OnTranslateResponse,
  translateText,
  type TranslateTarget,
} from './translateText'
export { useDetectLang } from './useDetectLang'
export { UNKNOWN_LANGUAGE, useLanguageLabels, useLanguages } from './useLanguages'
export { useTranslate } from './useTranslate'
