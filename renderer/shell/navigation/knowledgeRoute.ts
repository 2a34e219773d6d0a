import type { RouteSearch } from '../tabs/routes'

export const urlForKnowledgeBase = (id: string): string =>
  `/app/knowledge?${new URLSearchParams({ base: id })}`

export const readKnowledgeBaseId = ({ base }: RouteSearch): string | undefined =>
  typeof base === 'string' ? base : undefined
