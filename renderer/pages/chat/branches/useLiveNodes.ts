import { cutAtWord } from '@shared/utils/cutAtWord'
import { useMemo } from 'react'

import { useExecutionOverlay } from '@renderer/conversation/stream/useExecutionOverlay'
import { getRenderableTextContent } from '@renderer/services/generate/messageText'

import type { LiveNode } from './flowGraph'

/** As much as a card can show. */
const PREVIEW_LENGTH = 120

/** The answers that are still coming, the same list as long as the map looks the same. */
export function useLiveNodes(topicId: string): readonly LiveNode[] {
  const { overlay, liveAssistants } = useExecutionOverlay(topicId)
  const key = JSON.stringify(
    liveAssistants.map(({ id, parts, metadata }): LiveNode => {
      const texts = (overlay[id] ?? parts).map((part) => getRenderableTextContent(part).trim())
      return {
        id,
        parentId: metadata?.parentId ?? '',
        role: 'assistant',
        preview: cutAtWord(texts.find(Boolean) ?? '', PREVIEW_LENGTH),
        modelId: metadata?.modelId ?? null,
        status: 'pending',
        createdAt: metadata?.createdAt ?? '',
      }
    }),
  )
  return useMemo(() => JSON.parse(key) as LiveNode[], [key])
}
