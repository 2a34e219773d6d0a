import { LANG_DETECT_PROMPT } from '@shared/ai/prompts'
import { estimateTokenCount, sliceByTokens } from '@shared/ai/tokenEstimate'
import { isQwenMTModel, type Model } from '@shared/data/model'
import { isTranslateLangCode, type Preferences, type TranslateLangCode } from '@shared/data/preference'
import { BUILTIN_LANGUAGE } from '@shared/data/translate'
import { toError } from '@shared/utils/errorMessage'

import i18n from '@renderer/i18n'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { isTraditionalChinese } from './chineseScript'

const logger = loggerService.withContext('detectLanguage')

/** So much of a text tells its language. */
const LLM_INPUT_MAX_TOKENS = 100
/** Shorter texts are guessed wrong too often by their letters. */
const AUTO_MODE_LLM_THRESHOLD = 20
/** By so much another language has to be less likely. Names, figures and units look alike in all of them. */
const SURE_MARGIN = 0.04

type DetectionMethod = Preferences['feature.translate.auto_detection_method']

export async function detectWithMethod(
  text: string,
  method: DetectionMethod,
  codes: readonly string[],
  model: Model | undefined,
): Promise<TranslateLangCode> {
  switch (method) {
    case 'llm':
      return detectLanguageByLLM(text, codes, model)
    case 'franc':
      return detectLanguageByLetters(text)
    case 'auto': {
      if (estimateTokenCount(text) < AUTO_MODE_LLM_THRESHOLD) return detectLanguageByLLM(text, codes, model)
      const sure = await detectLanguageByLetters(text, SURE_MARGIN)
      if (sure !== 'unknown') return sure
      logger.info('The letters of the text tell no language, so a model is asked')
      try {
        return await detectLanguageByLLM(text, codes, model)
      } catch (error) {
        const guess = await detectLanguageByLetters(text)
        if (guess === 'unknown') throw error
        logger.warn('No model told the language, so the likeliest is taken', toError(error))
        return guess
      }
    }
    default:
      throw new Error('Invalid detection method.')
  }
}

/** By ISO 639-3; of some languages the library knows the largest member alone. */
const LANGUAGES: Readonly<Record<string, keyof typeof BUILTIN_LANGUAGE>> = {
  cmn: 'zhCN',
  jpn: 'jaJP',
  kor: 'koKR',
  rus: 'ruRU',
  ara: 'arSA',
  arb: 'arSA',
  spa: 'esES',
  fra: 'frFR',
  deu: 'deDE',
  ita: 'itIT',
  por: 'ptPT',
  eng: 'enUS',
  pol: 'plPL',
  tur: 'trTR',
  tha: 'thTH',
  vie: 'viVN',
  ind: 'idID',
  urd: 'urPK',
  zsm: 'msMY',
  zlm: 'msMY',
  ell: 'elGR',
  ron: 'roRO',
}

/** With a margin it answers only when no other language is nearly as likely. */
export async function detectLanguageByLetters(text: string, margin = 0): Promise<TranslateLangCode> {
  const { francAll } = await import('franc-min')
  const [[iso, score] = ['und', 0], [, nextScore] = ['', 0]] = francAll(text)
  if (score - nextScore < margin) return 'unknown'
  const known = iso === 'cmn' && isTraditionalChinese(text) ? 'zhTW' : LANGUAGES[iso]
  if (known) return BUILTIN_LANGUAGE[known].langCode
  logger.debug('No language for what the letters tell', { iso })
  return 'unknown'
}

async function detectLanguageByLLM(
  text: string,
  codes: readonly string[],
  model: Model | undefined,
): Promise<TranslateLangCode> {
  if (!model) throw new Error(i18n.t('error.model.not_exists'))
  if (isQwenMTModel(model)) throw new Error(i18n.t('translate.error.detect.qwen_mt'))
  const input = sliceByTokens(text, LLM_INPUT_MAX_TOKENS)
  // By functions: a "$&" in the text stands for itself.
  const system = LANG_DETECT_PROMPT.replace('{{list_lang}}', () => JSON.stringify(codes)).replace(
    '{{input}}',
    () => input,
  )
  const answer = await ipcApi.request('ai.text.generate', {
    uniqueModelId: model.id,
    system,
    prompt: 'follow system prompt',
    reasoningEffort: 'none',
  })
  const code = answer.text.trim()
  if (!code) throw new Error(i18n.t('translate.error.detect.empty'))
  if (!isTranslateLangCode(code)) {
    logger.debug('The model named no language', { code })
    throw new Error(i18n.t('translate.error.detect.invalid'))
  }
  return code
}
