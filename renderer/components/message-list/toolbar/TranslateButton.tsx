import { LanguagesIcon } from 'lucide-react'

import { type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'

import { useMessageListState } from '../context'
import type { MessageListState } from '../types'
import type { MessageActionContext } from './messageActions'
import { MessageButton } from './MessageButton'

/** Translates an answer, stops that, or does something with the translation that is there. */
export function TranslateButton({ context }: { context: MessageActionContext }) {
  const { actions, message, t } = context
  const translation = useMessageListState((state) => state.translation)
  const isTranslating = useMessageListState((state) => state.translation?.messageIds.includes(message.id))
  if (isTranslating) {
    return (
      <MessageButton
        icon={LanguagesIcon}
        label={t('translate.stop')}
        className="animate-pulse text-primary"
        onClick={() => actions.abortMessageTranslation?.(message.id)}
      />
    )
  }
  const items = resolveMessageMenuBarTranslationItems(context, translation)
  if (items.length === 0) return null
  return (
    <CommandPopupMenu
      location="webcontents.context"
      extraItems={items}
      side="top"
      contentClassName="max-h-80"
      onOpenChange={(isOpen) => isOpen && actions.requestTranslationLanguages?.()}
    >
      <MessageButton icon={LanguagesIcon} label={t('chat.message.actions.translate')} />
    </CommandPopupMenu>
  )
}

/** The languages, then what can be done with the translation that is there. */
export function resolveMessageMenuBarTranslationItems(
  { actions, message, parts, text, t }: MessageActionContext,
  translation: MessageListState['translation'],
): CommandMenuExtraItem[] {
  const { translateMessage, requestTranslationLanguages, retryTranslationLanguages } = actions
  const { languages = [], status, getLabel } = translation ?? {}
  const item = (id: string, label: string, onSelect: () => unknown): CommandMenuExtraItem => ({
    type: 'item',
    id,
    label,
    onSelect: () => void onSelect(),
  })

  const choices: CommandMenuExtraItem[] = []
  if (translateMessage && text) {
    for (const language of languages)
      choices.push(
        item(language.langCode, getLabel?.(language) ?? language.langCode, () =>
          translateMessage(message.id, language, text),
        ),
      )
    if (choices.length === 0 && requestTranslationLanguages) {
      choices.push(
        status === 'error' && retryTranslationLanguages
          ? item('translate-retry', t('common.retry'), retryTranslationLanguages)
          : {
              type: 'item',
              id: 'translate-loading',
              label: t('common.loading'),
              enabled: false,
              onSelect() {},
            },
      )
    }
  }

  const translations = parts.flatMap((part) => (part.type === 'data-translation' ? part.data.content : []))
  const trailing: CommandMenuExtraItem[] = []
  if (translations.length > 0) {
    const { copyText, removeMessageTranslation, notifyWarning } = actions
    if (copyText)
      trailing.push(
        item('translate-copy', `📋 ${t('common.copy')}`, () => {
          const whole = translations.join('\n\n').trim()
          return whole
            ? copyText(whole, { successMessage: t('translate.copied') })
            : notifyWarning?.(t('translate.empty'))
        }),
      )
    if (removeMessageTranslation)
      trailing.push(
        item('translate-close', `✖ ${t('translate.close')}`, async () => {
          await removeMessageTranslation(message.id)
          actions.notifySuccess?.(t('translate.closed'))
        }),
      )
  }
  return choices.length && trailing.length
    ? [...choices, { type: 'separator' }, ...trailing]
    : [...choices, ...trailing]
}
