import type { ReactNode } from 'react'

import { AgentCatalog } from './agents/AgentCatalog'
import { AssistantCatalog } from './assistants/AssistantCatalog'
import { SkillCatalog } from './skills/SkillCatalog'

export type CatalogKind = 'assistant' | 'agent' | 'skill'

export interface ResourceCatalogViewProps {
  title?: string
  /** The host's controls at the start of the toolbar. */
  toolbarLeading?: ReactNode
  /** Opens a conversation with an assistant or agent. */
  onOpenConversation?: (id: string) => unknown
  /** Back to what it stands before. */
  onClose?: () => void
}

const CATALOGS = { assistant: AssistantCatalog, agent: AgentCatalog, skill: SkillCatalog }

/** The library of one kind: finds, installs and arranges what the user has of it. */
export function ResourceCatalogView({
  resourceType,
  ...props
}: ResourceCatalogViewProps & { resourceType: CatalogKind }) {
  const Catalog = CATALOGS[resourceType]
  return <Catalog {...props} />
}
