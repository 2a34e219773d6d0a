import { ArrowLeftRightIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { LanguageSelect, LoadingIcon } from '@renderer/components/kit'
import { ReadOut } from '@renderer/components/message/ReadOut'
import { useLanguages } from '@renderer/components/translate'
import { usePreference } from '@renderer/hooks/usePreference'

import { ActionWindow } from './ActionWindow'
import type { ActionProps } from './AnswerAction'
import { getSelectionActionErrorMessage } from './errorMessage'
import { useSelectionTranslation } from './useSelectionTranslation'

/** Translates into the person's own language, and what is in it already into the second one. */
export function TranslateAction({ action, text }: ActionProps) {
  const { t } = useTranslation()
  const { languages, getLabel } = useLanguages()
  const [preferred, setPreferred] = usePreference('feature.translate.action.preferred_lang')
  const [alternative, setAlternative] = usePreference('feature.translate.action.alter_lang')
  const { result, lang, isLoading, error, retry, stop } = useSelectionTranslation(
    text,
    preferred,
    alternative,
  )

  const choices = languages?.map((language) => ({ ...language, value: getLabel(language, false) }))
  const look = { languages: choices, size: 'small', showSearch: true, className: 'min-w-0 flex-1' } as const
  return (
    <ActionWindow
      action={action}
      text={text}
      result={result}
      isLoading={isLoading}
      onStop={stop}
      onRetry={retry}
      options={
        <div className="flex shrink-0 items-center gap-2 px-3 pb-2">
          <LanguageSelect
            {...look}
            aria-label={t('selection.action.translate.preferred')}
            value={preferred}
            onChange={setPreferred}
          />
          <ArrowLeftRightIcon aria-hidden className="size-4 text-icon" />
          <LanguageSelect
            {...look}
            aria-label={t('selection.action.translate.alternative')}
            value={alternative}
            onChange={setAlternative}
          />
        </div>
      }
    >
      <div lang={lang} className="wrap-anywhere whitespace-pre-wrap [unicode-bidi:plaintext]">
        {result}
      </div>
      <ReadOut coming={isLoading ? 'translation' : ''} getMarkdown={() => result} lang={lang} />
      {isLoading && !result && <LoadingIcon size={16} className="text-muted-foreground" />}
      {error !== undefined && (
        <p role="alert" className="text-destructive">
          {getSelectionActionErrorMessage(error, t)}
        </p>
      )}
    </ActionWindow>
  )
}
