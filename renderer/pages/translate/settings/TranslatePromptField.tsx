import { TRANSLATE_PROMPT } from '@shared/ai/prompts'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, PageSidePanelSection, TextareaInput, toast } from '@renderer/components/kit'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('TranslatePromptField')

const SAVE_AFTER_MS = 400

/** What models are told when they translate. It is stored when the typing pauses, and at the latest on closing. */
export function TranslatePromptField() {
  const { t } = useTranslation()
  const [stored, setStored] = usePreference('feature.translate.model_prompt')
  const [text, setText] = useState(stored)
  const [known, setKnown] = useState(stored)
  const pending = useRef<{ text: string; timer: ReturnType<typeof setTimeout> }>(undefined)
  const [isPending, setIsPending] = useState(false)
  // Another window has changed it, and nobody is typing here.
  if (stored !== known) {
    setKnown(stored)
    if (!isPending) setText(stored)
  }

  const latest = useLatest({ t, setStored })
  const save = async (next: string) => {
    try {
      await latest.current.setStored(next)
    } catch (error) {
      logger.error('Failed to persist translate prompt', error as Error)
      toast.error(latest.current.t('common.save_failed') || 'Failed to save')
    }
  }
  const settle = () => {
    clearTimeout(pending.current?.timer)
    pending.current = undefined
    setIsPending(false)
  }
  const change = (next: string) => {
    clearTimeout(pending.current?.timer)
    setText(next)
    setIsPending(true)
    const timer = setTimeout(() => {
      void save(next).finally(() => {
        if (pending.current?.timer === timer) settle()
      })
    }, SAVE_AFTER_MS)
    pending.current = { text: next, timer }
  }
  const saveRest = useLatest(() => {
    if (!pending.current) return
    clearTimeout(pending.current.timer)
    void save(pending.current.text)
    pending.current = undefined
  })
  useEffect(() => () => saveRest.current(), [saveRest])

  const reset = () => {
    settle()
    setText(TRANSLATE_PROMPT)
    void save(TRANSLATE_PROMPT)
  }
  return (
    <PageSidePanelSection
      title={t('settings.translate.prompt')}
      actions={
        text !== TRANSLATE_PROMPT && (
          <Button variant="ghost" size="sm" onClick={reset}>
            {t('common.reset')}
          </Button>
        )
      }
    >
      <TextareaInput
        aria-label={t('settings.translate.prompt')}
        value={text}
        onValueChange={change}
        className="max-h-80 min-h-32 text-sm"
      />
    </PageSidePanelSection>
  )
}
