import { isRecord } from '@shared/utils/isRecord'

import { uuid } from '@renderer/components/kit'

import type { ComposerToken } from './composerToken'
import type { MarkerRule } from './markers'

/**
 * Blanks in a text, such as "${language}", which the user fills in place. Chinese input methods write "￥『语言』" for it,
 * Japanese ones "＄「言語」".
 */
const PROMPT_VARIABLE_PATTERN = /[$＄¥￥][{｛『「]([^{}｛｝『』「」]+)[}｝』」]/g

export const promptVariableRule: MarkerRule = {
  id: 'promptVariable',
  pattern: PROMPT_VARIABLE_PATTERN,
  resolve: ({ index, 0: raw, 1: name = '' }) =>
    name.trim()
      ? { from: index, to: index + raw.length, token: createPromptVariableToken(name.trim(), raw) }
      : null,
}

/** Of a text that is nothing else. */
export function readPromptVariableToken(text: string): ComposerToken | undefined {
  const [match] = text.matchAll(PROMPT_VARIABLE_PATTERN)
  return match?.[0] === text ? promptVariableRule.resolve(match)?.token : undefined
}

/** Until it is filled it says what stood there: pasted code means its own "${name}". */
const createPromptVariableToken = (name: string, raw: string): ComposerToken => ({
  id: `promptVariable:${uuid()}`,
  kind: 'promptVariable',
  label: name,
  description: name,
  promptText: raw,
  payload: { name, raw },
})

export function readPromptVariable({ payload, promptText = '', label }: ComposerToken): {
  name: string
  value: string
} {
  const { name = label, raw } = (isRecord(payload) ? payload : {}) as { name?: string; raw?: string }
  return { name, value: promptText === raw ? '' : promptText }
}
