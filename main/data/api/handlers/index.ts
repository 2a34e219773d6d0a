import type { DataApi } from '@shared/data/api'

import type { ApiHandlers } from '../implementApi'
import { assistantHandlers } from './assistants'
import { groupHandlers } from './groups'
import { messageHandlers } from './messages'
import { modelHandlers } from './models'
import { pinHandlers } from './pins'
import { providerHandlers } from './providers'
import { tagHandlers } from './tags'
import { topicHandlers } from './topics'
import { usageHandlers } from './usage'

/** Every path of the data API. A resource adds its handlers here and its table in shared/data/api/index.ts. */
export const apiHandlers = {
  ...assistantHandlers,
  ...groupHandlers,
  ...messageHandlers,
  ...modelHandlers,
  ...pinHandlers,
  ...providerHandlers,
  ...tagHandlers,
  ...topicHandlers,
  ...usageHandlers,
} satisfies Record<keyof DataApi, ApiHandlers[string]>
