import { jobApi } from '@shared/data/api/jobs'
import { DataApiErrorFactory } from '@shared/data/api/errors'

import { jobService } from '../../services/JobService'
import { implementApi } from '../implementApi'

export const jobHandlers = implementApi(jobApi, {
  '/jobs/:jobId': {
    GET: ({ params: { jobId } }) => {
      const job = jobService.getById(jobId)
      if (!job) throw DataApiErrorFactory.notFound('Job', jobId)
      return job
    },
  },
})
