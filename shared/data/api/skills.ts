import { z } from 'zod'

import type { Skill } from '../skill'
import { answer, type ApiTable } from './define'

/** Skills are installed and removed through typed routes, since their folders change with them. */
export const skillApi = {
  '/skills': {
    GET: {
      query: z.object({
        agentId: z.string().optional(),
        /** Text to find in the name or the description, in any letter case. */
        search: z.string().optional(),
      }),
      response: answer<Skill[]>(),
    },
  },
} satisfies ApiTable
