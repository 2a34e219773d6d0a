import { z } from 'zod'

import type { Skill } from '../data/skill'
import { defineRoute, nothing } from './define'

/** A skill that a folder carries itself, in its ".claude/skills". */
export interface LocalSkill {
  name: string
  description?: string
  /** The name of its folder. */
  filename: string
}

/** A skill that another program on this computer has. */
export interface SystemSkill extends LocalSkill {
  id: string
  directoryPath: string
  /** "registered" is in the library already; "conflict" would take the folder of a different skill there. */
  status: 'available' | 'conflict' | 'registered'
  registeredSkillId?: string
  /** The programs that have it. */
  placements: { sourceId: string; sourceName: string }[]
}

/** What a marketplace offers. */
export interface SkillSearchResult {
  slug: string
  name: string
  description: string | null
  author: string | null
  stars: number
  downloads: number
  /** The host of the marketplace. */
  sourceRegistry: string
  /** Its page there. */
  sourceUrl: string | null
  /** What "skill.install" takes. */
  installSource: string
}

const text = z.string().min(1)
const directory = z.strictObject({ directoryPath: text })
const skill = z.custom<Skill>()

/** The skills that agents share. Those in the library are read at "/skills" of the data API. */
export const skillRoutes = {
  'skill.list_local': defineRoute({
    input: z.strictObject({ workdir: text }),
    output: z.custom<LocalSkill[]>(),
  }),
  'skill.discover_system': defineRoute({ input: nothing, output: z.custom<SystemSkill[]>() }),
  'skill.import_system': defineRoute({ input: directory, output: skill }),
  /** Asks all marketplaces at once. */
  'skill.search': defineRoute({
    input: z.strictObject({ query: z.string() }),
    output: z.custom<SkillSearchResult[]>(),
  }),
  /** The marketplace and what it calls the skill: "clawhub:owner/pdf". */
  'skill.install': defineRoute({ input: z.strictObject({ installSource: text }), output: skill }),
  'skill.install_from_zip': defineRoute({ input: z.strictObject({ zipFilePath: text }), output: skill }),
  'skill.install_from_directory': defineRoute({ input: directory, output: skill }),
  'skill.uninstall': defineRoute({ input: z.strictObject({ skillId: text }), output: nothing }),
  /** Takes up what has changed in the library's folder. */
  'skill.reconcile': defineRoute({ input: nothing, output: nothing }),
}
