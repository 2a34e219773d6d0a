import type { Skill } from '@shared/data/skill'
import type { SkillSearchResult } from '@shared/ipc/skills'

/** A skill knows its page, or else the repository that it was taken from. */
export function isSameSkill(
  { source, sourceUrl, name }: Pick<Skill, 'source' | 'sourceUrl' | 'name'>,
  result: Pick<SkillSearchResult, 'sourceUrl' | 'name' | 'installSource'>,
): boolean {
  if (source !== 'marketplace' || !sourceUrl) return false
  if (sourceUrl === result.sourceUrl) return true
  const repository = new URL(sourceUrl).pathname.slice(1).split('/').slice(0, 2).join('/')
  const identifier = result.installSource.slice(result.installSource.indexOf(':') + 1)
  return identifier.startsWith(`${repository}/`) && name.toLowerCase() === result.name.toLowerCase()
}
