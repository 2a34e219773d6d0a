import { skillApi } from '@shared/data/api/skills'

import { agentGlobalSkillService } from '../../services/AgentGlobalSkillService'
import { implementApi } from '../implementApi'

export const skillHandlers = implementApi(skillApi, {
  '/skills': { GET: ({ query }) => agentGlobalSkillService.list(query) },
})
