import { jobApi } from '@shared/data/api/jobs'
import { DataApiErrorFactory } from '@shared/data/api/errors'

import { implementApi } from '../api/implementApi'
import { jobService } from './JobService'

export const jobHandlers = implementApi(jobApi, {
  '/jobs/:jobId': {
    GET: ({ params: { jobId } }) => {
      const job = jobService.getById(jobId)
      if (!job) throw DataApiErrorFactory.notFound('Job', jobId)
      return job
    },
  },
})
