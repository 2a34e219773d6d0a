export type SkillSource = 'marketplace' | 'zip' | 'local' | 'system' | 'builtin'

/** A skill in the library that all agents share. */
export interface Skill {
  id: string
  name: string
  description: string | null
  /** Name of its folder in the library. */
  folderName: string
  source: SkillSource
  sourceUrl: string | null
  namespace: string | null
  author: string | null
  version: string | null
  sourceTags: string[]
  contentHash: string
  /** Whether the requested agent uses it; without an agent, whether the library has it enabled. */
  isEnabled: boolean
  createdAt: string
  updatedAt: string
}
