import { writeAnswer } from '@shared/markdown/keepLines'
import { LanguagesIcon } from 'lucide-react'
import { useState } from 'react'

import { type CommandMenuExtraItem, CommandPopupMenu } from '@renderer/command'
import { markdownToPlainHtml } from '@renderer/components/message/markdown/copyMarkdown'
import { useLanguages } from '@renderer/components/translate'

import { useTranslationOverlayEntry } from '../context'
import type { MessageActionContext } from './messageActions'
import { MessageButton } from './MessageButton'

/** Translates an answer, stops that, or does something with the translation that is there. */
export function TranslateButton({ context }: { context: MessageActionContext }) {
  const { actions, message, parts, text, t } = context
  const isTranslating = useTranslationOverlayEntry(message.id) !== undefined
  // Only who opens the menu needs them. They stay: it isn't empty while it fades.
  const [hasOpened, setHasOpened] = useState(false)
  const languages = useLanguages({ enabled: hasOpened })
  if (isTranslating) {
    return actions.abortMessageTranslation ? (
      <MessageButton
        icon={LanguagesIcon}
        label={t('translate.stop')}
        className="animate-pulse text-primary"
        onClick={() => actions.abortMessageTranslation?.(message.id)}
      />
    ) : null
  }
  const hasTranslation = parts.some(({ type }) => type === 'data-translation')
  if (!hasTranslation && !(actions.translateMessage && text)) return null
  return (
    <CommandPopupMenu
      location="webcontents.context"
      extraItems={hasOpened ? resolveMessageMenuBarTranslationItems(context, languages) : NO_ITEMS}
      side="top"
      contentClassName="max-h-80"
      onOpenChange={() => setHasOpened(true)}
    >
      <MessageButton icon={LanguagesIcon} label={t('chat.message.actions.translate')} />
    </CommandPopupMenu>
  )
}

const NO_ITEMS: CommandMenuExtraItem[] = []

/** Formatted for letters and mails, as the answer itself is copied. */
async function copyTranslation(
  text: string,
  { copyRichContent, copyText }: MessageActionContext['actions'],
  successMessage: string,
): Promise<unknown> {
  if (!copyRichContent) return copyText?.(text, { successMessage })
  const html = await markdownToPlainHtml(writeAnswer(text))
  return copyRichContent({ plainText: text, html }, { successMessage })
}

/** What can be done with the translation that is there, then the languages: below twenty of them nobody found it. */
function resolveMessageMenuBarTranslationItems(
  { actions, message, parts, text, t }: MessageActionContext,
  { languages = [], status, getLabel, refetch }: ReturnType<typeof useLanguages>,
): CommandMenuExtraItem[] {
  const { translateMessage, copyText, removeMessageTranslation, notifyWarning, notifySuccess } = actions
  const item = (
    id: string,
    label: string,
    onSelect: () => unknown,
    emoji?: string,
  ): CommandMenuExtraItem => ({
    type: 'item',
    id,
    label,
    icon: emoji && <span aria-hidden>{emoji}</span>,
    enabled: id !== 'translate-loading',
    onSelect: () => void onSelect(),
  })

  const choices: CommandMenuExtraItem[] = []
  if (translateMessage && text) {
    for (const language of languages) {
      const translate = () => translateMessage(message.id, language, text)
      choices.push(item(language.langCode, getLabel(language, false), translate, language.emoji))
    }
    if (status === 'error') choices.push(item('translate-retry', t('common.retry'), refetch))
    if (status === 'loading') choices.push(item('translate-loading', t('common.loading'), () => {}))
  }

  const translations = parts.flatMap((part) => (part.type === 'data-translation' ? part.data.content : []))
  const own: CommandMenuExtraItem[] = []
  if (translations.length > 0 && copyText) {
    own.push(
      item('translate-copy', `📋 ${t('common.copy')}`, () => {
        const whole = translations.join('\n\n').trim()
        return whole
          ? copyTranslation(whole, actions, t('translate.copied'))
          : notifyWarning?.(t('translate.empty'))
      }),
    )
  }
  if (translations.length > 0 && removeMessageTranslation) {
    own.push(
      item('translate-close', `✖ ${t('translate.close')}`, async () => {
        await removeMessageTranslation(message.id)
        notifySuccess?.(t('translate.closed'))
      }),
    )
  }
  return choices.length && own.length ? [...own, { type: 'separator' }, ...choices] : [...own, ...choices]
}
