import type { JobSnapshot } from '../job'
import { answer, type ApiTable } from './define'

export const jobApi = {
  /** Fallback for windows that don't find the job in the shared cache. */
  '/jobs/:jobId': { GET: { response: answer<JobSnapshot>() } },
} satisfies ApiTable
