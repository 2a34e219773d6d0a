import { ArrowLeftRightIcon } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { LanguageSelect, Scrollbar } from '@renderer/components/kit'
import { ReadOut } from '@renderer/components/message/ReadOut'
import { useLanguages, useTranslate } from '@renderer/components/translate'
import { useDefaultModel } from '@renderer/hooks/models'
import { usePreference } from '@renderer/hooks/usePreference'

interface TranslateWindowProps {
  text: string
  /** Hears what there is of the translation, and how to stop it while it is coming. */
  onProgress: (result: string, stop: (() => void) | undefined) => void
}

/** The same text in the language that was chosen last. */
export default function TranslateWindow({ text, onProgress }: TranslateWindowProps) {
  const { t } = useTranslation()
  const [result, setResult] = useState('')
  const [target, setTarget] = usePreference('feature.translate.mini_window.target_lang')
  const { translateModel } = useDefaultModel()
  const { languages, getLabel } = useLanguages()
  const { translate, cancel, isTranslating } = useTranslate({
    loggerContext: 'TranslateWindow',
    onResponse: setResult,
  })
  const modelId = translateModel?.id
  useEffect(() => {
    if (text.trim() && modelId) void translate(text, target)
    else cancel()
  }, [text, target, modelId, translate, cancel])

  const report = useEffectEvent(onProgress)
  useEffect(() => report(result, isTranslating ? cancel : undefined), [result, isTranslating, cancel])
  return (
    <div data-ui="quick-assistant.translate" className="flex min-h-0 flex-1 flex-col gap-3 px-4 py-3">
      <div className="flex items-center gap-2">
        <span className="flex h-8 flex-1 items-center rounded-md bg-muted px-3 text-sm text-muted-foreground">
          {t('translate.any.language')}
        </span>
        <ArrowLeftRightIcon aria-hidden className="size-4 text-icon" />
        <LanguageSelect
          aria-label={t('translate.target_language')}
          languages={languages?.map((language) => ({ ...language, value: getLabel(language, false) }))}
          value={target}
          onChange={(code) => setTarget(code as typeof target)}
          showSearch
          size="small"
          className="flex-1"
        />
      </div>
      <ReadOut coming={isTranslating ? 'translation' : ''} getMarkdown={() => result} lang={target} />
      {result ? (
        <Scrollbar data-select-all className="min-h-0 flex-1">
          <p
            lang={target}
            className="text-sm wrap-anywhere whitespace-pre-wrap select-text [unicode-bidi:plaintext]"
          >
            {result}
          </p>
        </Scrollbar>
      ) : (
        <p className="text-sm text-muted-foreground italic">{t('translate.output.placeholder')}...</p>
      )}
    </div>
  )
}
