import { z } from 'zod'

import { application } from '../../core/application'
import { agentService } from '../../data/agent/AgentService'
import { createToolServer, defineTool } from '../../ai/tools/toolServer'
import type { SessionContext } from '../settings/SessionContext'

const MAX_RESULTS = 20

/** Lets an agent find skills that it lacks. */
export const createSkillServer = ({ agent: { id } }: SessionContext) =>
  createToolServer('skills', [
    defineTool({
      name: 'search_skills',
      description:
        'Search the skill marketplaces for a skill that would help with a task: a folder of instructions for something that you do not know how to do well. Each result has an `installSource` for install_skill.',
      input: z.object({ query: z.string().min(1).describe('A word or two, in English') }),
      async call({ query }) {
        const found = await application.get('SkillService').search(query)
        return found.length > 0 ? JSON.stringify(found.slice(0, MAX_RESULTS)) : 'No skills found.'
      },
    }),
    defineTool({
      name: 'install_skill',
      description:
        'Install a skill that search_skills has found, and switch it on for yourself. You can use it with the next message that you get.',
      input: z.object({ installSource: z.string().min(1).describe('As search_skills gives it') }),
      async call({ installSource }) {
        const skill = await application.get('SkillService').install(installSource)
        agentService.updateAgent(id, { skillUpdates: [{ skillId: skill.id, isEnabled: true }] })
        return `Skill "${skill.name}" installed. It is available with the next message that you get.`
      },
    }),
  ])
