import type { JobSnapshot } from '../job'
import { answer, type ApiTable } from './define'

export const jobApi = {
  /** For windows that find nothing of the job in the shared cache. */
  '/jobs/:jobId': { GET: { response: answer<JobSnapshot>() } },
} satisfies ApiTable
