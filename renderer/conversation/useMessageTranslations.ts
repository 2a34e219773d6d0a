import { useMemo, useSyncExternalStore } from 'react'

import type { MessageListState } from '@renderer/components/message-list'
import { useLanguages } from '@renderer/components/translate'

import { messageTranslations } from './actions/MessageTranslations'

const { subscribe, getOverlay } = messageTranslations

/** What a list of messages shows of translations: those that come, and the languages that can be chosen. */
export function useMessageTranslations(): Pick<MessageListState, 'translationOverlay' | 'translation'> {
  const translationOverlay = useSyncExternalStore(subscribe, getOverlay)
  const { languages, status, getLabel } = useLanguages()
  const ids = Object.keys(translationOverlay).join(' ')
  const translation = useMemo(
    () => ({
      messageIds: ids ? ids.split(' ') : [],
      languages: languages ?? [],
      status,
      getLabel: ({ langCode }: { langCode: string }) => {
        const language = languages?.find((candidate) => candidate.langCode === langCode)
        return language ? getLabel(language) : langCode
      },
    }),
    [ids, languages, status, getLabel],
  )
  return useMemo(() => ({ translationOverlay, translation }), [translationOverlay, translation])
}
