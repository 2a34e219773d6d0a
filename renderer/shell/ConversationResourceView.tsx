import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { ResourceCatalogView } from '@renderer/components/assistants/library'

interface ConversationResourceViewProps {
  kind: 'assistant' | 'agent'
  toolbarLeading: ReactNode
  /** Opens a conversation with one of them. */
  onOpenConversation: (id: string) => unknown
  onClose: () => void
}

/** The library of assistants or agents, in the place of the conversation. */
export function ConversationResourceView({ kind, ...props }: ConversationResourceViewProps) {
  const { t } = useTranslation()
  return <ResourceCatalogView resourceType={kind} title={t(`library.title.${kind}`)} {...props} />
}
