import { z } from 'zod'

import type { Skill } from '../data/skill'
import { defineRoute, nothing } from './define'

/** A skill that a folder contains in its ".claude/skills". */
export interface LocalSkill {
  name: string
  description?: string
  /** Name of the skill's folder. */
  filename: string
}

/** A skill of another program on this computer. */
export interface SystemSkill extends LocalSkill {
  id: string
  directoryPath: string
  /** "registered": already in the library. "conflict": a different skill has its folder there. */
  status: 'available' | 'conflict' | 'registered'
  registeredSkillId?: string
  /** Programs that have the skill. */
  placements: { sourceId: string; sourceName: string }[]
}

/** A skill that a marketplace offers. */
export interface SkillSearchResult {
  slug: string
  name: string
  description: string | null
  author: string | null
  stars: number
  downloads: number
  /** The host of the marketplace. */
  sourceRegistry: string
  /** The skill's page there. */
  sourceUrl: string | null
  /** Argument for "skill.install". */
  installSource: string
}

const text = z.string().min(1)
const directory = z.strictObject({ directoryPath: text })
const skill = z.custom<Skill>()

/** Operations on the library of skills that agents share; "/skills" of the data API reads it. */
export const skillRoutes = {
  'skill.list_local': defineRoute({
    input: z.strictObject({ workdir: text }),
    output: z.custom<LocalSkill[]>(),
  }),
  'skill.discover_system': defineRoute({ input: nothing, output: z.custom<SystemSkill[]>() }),
  'skill.import_system': defineRoute({ input: directory, output: skill }),
  /** Searches all marketplaces at once. */
  'skill.search': defineRoute({
    input: z.strictObject({ query: z.string() }),
    output: z.custom<SkillSearchResult[]>(),
  }),
  /** `installSource` is the marketplace and its id of the skill: "clawhub:owner/pdf". */
  'skill.install': defineRoute({ input: z.strictObject({ installSource: text }), output: skill }),
  'skill.install_from_zip': defineRoute({ input: z.strictObject({ zipFilePath: text }), output: skill }),
  'skill.install_from_directory': defineRoute({ input: directory, output: skill }),
  'skill.uninstall': defineRoute({ input: z.strictObject({ skillId: text }), output: nothing }),
  /** Updates the records after changes in the library's folder. */
  'skill.reconcile': defineRoute({ input: nothing, output: nothing }),
}
