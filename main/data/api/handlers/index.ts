import type { DataApi } from '@shared/data/api'

import type { ApiHandlers } from '../implementApi'
import { agentChannelHandlers } from './agentChannels'
import { agentHandlers } from './agents'
import { agentSessionHandlers } from './agentSessions'
import { agentTaskHandlers } from './agentTasks'
import { assistantHandlers } from './assistants'
import { fileHandlers } from './files'
import { groupHandlers } from './groups'
import { jobHandlers } from './jobs'
import { knowledgeHandlers } from './knowledge'
import { mcpServerHandlers } from './mcpServers'
import { messageHandlers } from './messages'
import { miniAppHandlers } from './miniApps'
import { modelHandlers } from './models'
import { noteHandlers } from './notes'
import { paintingHandlers } from './paintings'
import { pinHandlers } from './pins'
import { promptHandlers } from './prompts'
import { providerHandlers } from './providers'
import { searchHandlers } from './search'
import { skillHandlers } from './skills'
import { tagHandlers } from './tags'
import { topicHandlers } from './topics'
import { translateHandlers } from './translate'
import { usageHandlers } from './usage'

/** Every path of the data API. A resource adds its handlers here and its table in shared/data/api/index.ts. */
export const apiHandlers = {
  ...agentChannelHandlers,
  ...agentHandlers,
  ...agentSessionHandlers,
  ...agentTaskHandlers,
  ...assistantHandlers,
  ...fileHandlers,
  ...groupHandlers,
  ...jobHandlers,
  ...knowledgeHandlers,
  ...mcpServerHandlers,
  ...messageHandlers,
  ...miniAppHandlers,
  ...modelHandlers,
  ...noteHandlers,
  ...paintingHandlers,
  ...pinHandlers,
  ...promptHandlers,
  ...providerHandlers,
  ...searchHandlers,
  ...skillHandlers,
  ...tagHandlers,
  ...topicHandlers,
  ...translateHandlers,
  ...usageHandlers,
} satisfies Record<keyof DataApi, ApiHandlers[string]>
