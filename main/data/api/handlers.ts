import type { DataApi } from '@shared/data/api'

import { agentHandlers } from '../agent/agentHandlers'
import { agentSessionHandlers } from '../agent/agentSessionHandlers'
import { agentTaskHandlers } from '../agent/agentTaskHandlers'
import { skillHandlers } from '../agent/skillHandlers'
import { assistantHandlers } from '../assistant/assistantHandlers'
import { agentChannelHandlers } from '../channel/agentChannelHandlers'
import { fileHandlers } from '../file/fileHandlers'
import { groupHandlers } from '../group/groupHandlers'
import { jobHandlers } from '../job/jobHandlers'
import { knowledgeHandlers } from '../knowledge/knowledgeHandlers'
import { mcpServerHandlers } from '../mcp/mcpServerHandlers'
import { messageHandlers } from '../message/messageHandlers'
import { miniAppHandlers } from '../miniApp/miniAppHandlers'
import { modelHandlers } from '../model/modelHandlers'
import { noteHandlers } from '../note/noteHandlers'
import { paintingHandlers } from '../painting/paintingHandlers'
import { pinHandlers } from '../pin/pinHandlers'
import { promptHandlers } from '../prompt/promptHandlers'
import { providerHandlers } from '../provider/providerHandlers'
import { searchHandlers } from '../search/searchHandlers'
import { tagHandlers } from '../tag/tagHandlers'
import { topicHandlers } from '../topic/topicHandlers'
import { translateHandlers } from '../translate/translateHandlers'
import { usageHandlers } from '../usage/usageHandlers'
import type { ApiHandlers } from './implementApi'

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
