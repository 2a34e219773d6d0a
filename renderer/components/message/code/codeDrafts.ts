import { parseJSON } from '@shared/utils/parseJson'
import { useState } from 'react'

import { useOptionalMessageListTopicId } from '@renderer/components/message-list'
import { keepText } from '@renderer/services/keepText'

/** By the names of their blocks. A draft counts while the code is still there with which it began. */
type CodeDrafts = Record<string, { code: string; draft: string } | undefined>

const keyOf = (conversationId: string) => `zentri.codeDrafts.${conversationId}`
const readAll = (conversationId: string) =>
  (parseJSON(localStorage.getItem(keyOf(conversationId)) ?? '') ?? {}) as CodeDrafts

export const dropCodeDrafts = (conversationId: string): void => keepText(keyOf(conversationId), undefined)

/**
 * What somebody has made of code in a message and not saved yet; undefined when it is as it was. It is kept with every
 * letter: lists take down what is scrolled away, tabs show other conversations, and the program may end.
 */
export function useCodeDraft(
  name: string | undefined,
  code: string,
): [draft: string | undefined, keep: (draft: string | undefined) => void] {
  const conversationId = useOptionalMessageListTopicId()
  const isKept = conversationId !== undefined && name !== undefined
  const [draft, setDraft] = useState(() => {
    const kept = isKept ? readAll(conversationId)[name] : undefined
    return kept?.code === code ? kept.draft : undefined
  })
  const keep = (next: string | undefined) => {
    setDraft(next)
    if (!isKept) return
    const { [name]: _old, ...others } = readAll(conversationId)
    const isChanged = next !== undefined && next !== code
    const drafts = isChanged ? { ...others, [name]: { code, draft: next } } : others
    const isEmpty = Object.keys(drafts).length === 0
    keepText(keyOf(conversationId), isEmpty ? undefined : JSON.stringify(drafts))
  }
  return [draft === code ? undefined : draft, keep]
}
