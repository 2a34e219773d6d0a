import { usageApi } from '@shared/data/api/usage'

import { implementApi } from '../api/implementApi'
import { aiUsageRecordService } from './AiUsageRecordService'

export const usageHandlers = implementApi(usageApi, {
  '/ai-usage-records': { GET: ({ query }) => aiUsageRecordService.list(query) },
  '/ai-usage-records/stats': { GET: ({ query }) => aiUsageRecordService.stats(query) },
  '/ai-usage-records/timeline': { GET: ({ query }) => aiUsageRecordService.timeline(query) },
})
