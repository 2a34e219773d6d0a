import type { SelectionActionItem } from '@shared/data/preference'
import { writeAnswer } from '@shared/markdown/keepLines'
import { useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { copyMarkdown } from '@renderer/components/message/markdown/copyMarkdown'
import { ShortMessages, useShortConversation } from '@renderer/conversation/shortAnswer'
import { usePreference } from '@renderer/hooks/usePreference'

import { ActionWindow } from './ActionWindow'

export interface ActionProps {
  action: SelectionActionItem
  text: string
}

const BUILT_IN_PROMPTS: Readonly<Record<string, string>> = {
  explain: 'prompts.explanation',
  summary: 'prompts.summarize',
}

/** Has a model answer: with the prompt of the action, and by the assistant that the person has chosen for it. */
export function AnswerAction({ action, text }: ActionProps) {
  const { t } = useTranslation()
  const [defaultModelId] = usePreference('chat.default_model_id')
  const { messages, isLoading, hasOutput, ask, stop, clear } = useShortConversation()
  const { assistantId } = action
  const prompt = action.isBuiltIn ? t(BUILT_IN_PROMPTS[action.id] ?? '') : action.prompt
  const modelId = assistantId ? undefined : (defaultModelId ?? undefined)
  const canAsk = Boolean(assistantId || modelId)

  const run = () => {
    clear()
    void ask({ text, prompt, assistantId, modelId })
  }
  const begin = useEffectEvent(run)
  useEffect(() => {
    if (canAsk) begin()
  }, [canAsk])

  const answer = messages.findLast(({ role }) => role === 'assistant')
  const result = answer?.parts.map((part) => (part.type === 'text' ? part.text : '')).join('')
  return (
    <ActionWindow
      action={action}
      text={text}
      result={result ?? ''}
      writeResult={(text) => copyMarkdown(text, writeAnswer(text))}
      isLoading={isLoading}
      onStop={stop}
      onRetry={run}
    >
      {canAsk ? (
        <ShortMessages messages={messages} isLoading={isLoading} hasOutput={hasOutput} hidesFirst />
      ) : (
        <p role="alert">{t('error.model.not_exists')}</p>
      )}
    </ActionWindow>
  )
}
