import { skillApi } from '@shared/data/api/skills'

import { implementApi } from '../api/implementApi'
import { agentGlobalSkillService } from './AgentGlobalSkillService'

export const skillHandlers = implementApi(skillApi, {
  '/skills': { GET: ({ query }) => agentGlobalSkillService.list(query) },
})
