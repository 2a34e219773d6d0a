export type SkillSource = 'marketplace' | 'zip' | 'local' | 'system' | 'builtin'

/** A skill of the library that all agents share. */
export interface Skill {
  id: string
  name: string
  description: string | null
  /** Its folder in the library. */
  folderName: string
  source: SkillSource
  sourceUrl: string | null
  namespace: string | null
  author: string | null
  version: string | null
  sourceTags: string[]
  contentHash: string
  /** Of the agent that was asked for, else of the library. */
  isEnabled: boolean
  createdAt: string
  updatedAt: string
}
