import type { AgentGlobalSkillService } from './agent/AgentGlobalSkillService'
import type { AgentService } from './agent/AgentService'
import type { AgentSessionMessageService } from './agent/AgentSessionMessageService'
import type { AgentSessionService } from './agent/AgentSessionService'
import type { AgentTaskService } from './agent/AgentTaskService'
import type { AgentWorkspaceService } from './agent/AgentWorkspaceService'
import type { AssistantDataService } from './assistant/AssistantDataService'
import type { AgentChannelService } from './channel/AgentChannelService'
import type { FileEntryService } from './file/FileEntryService'
import type { FileRefService } from './file/FileRefService'
import type { GroupService } from './group/GroupService'
import type { JobScheduleService } from './job/JobScheduleService'
import type { JobService } from './job/JobService'
import type { KnowledgeBaseService } from './knowledge/KnowledgeBaseService'
import type { KnowledgeItemService } from './knowledge/KnowledgeItemService'
import type { McpServerService } from './mcp/McpServerService'
import type { MessageService } from './message/MessageService'
import type { MiniAppService } from './miniApp/MiniAppService'
import type { ModelService } from './model/ModelService'
import type { NoteService } from './note/NoteService'
import type { PaintingService } from './painting/PaintingService'
import type { PinService } from './pin/PinService'
import type { PromptService } from './prompt/PromptService'
import type { ProviderRegistryService } from './provider/ProviderRegistryService'
import type { ProviderService } from './provider/ProviderService'
import type { ContentSearchService } from './search/ContentSearchService'
import type { EntitySearchService } from './search/EntitySearchService'
import type { TagService } from './tag/TagService'
import type { TemporaryTopicService } from './topic/TemporaryTopicService'
import type { TopicService } from './topic/TopicService'
import type { TranslateHistoryService } from './translate/TranslateHistoryService'
import type { TranslateLanguageService } from './translate/TranslateLanguageService'
import type { AiUsageRecordService } from './usage/AiUsageRecordService'

/** Every data service under its name. */
interface DataServices {
  AgentChannelService: AgentChannelService
  AgentGlobalSkillService: AgentGlobalSkillService
  AgentService: AgentService
  AgentSessionMessageService: AgentSessionMessageService
  AgentSessionService: AgentSessionService
  AgentTaskService: AgentTaskService
  AgentWorkspaceService: AgentWorkspaceService
  AiUsageRecordService: AiUsageRecordService
  AssistantDataService: AssistantDataService
  ContentSearchService: ContentSearchService
  EntitySearchService: EntitySearchService
  FileEntryService: FileEntryService
  FileRefService: FileRefService
  GroupService: GroupService
  JobScheduleService: JobScheduleService
  JobService: JobService
  KnowledgeBaseService: KnowledgeBaseService
  KnowledgeItemService: KnowledgeItemService
  McpServerService: McpServerService
  MessageService: MessageService
  MiniAppService: MiniAppService
  ModelService: ModelService
  NoteService: NoteService
  PaintingService: PaintingService
  PinService: PinService
  PromptService: PromptService
  ProviderRegistryService: ProviderRegistryService
  ProviderService: ProviderService
  TagService: TagService
  TemporaryTopicService: TemporaryTopicService
  TopicService: TopicService
  TranslateHistoryService: TranslateHistoryService
  TranslateLanguageService: TranslateLanguageService
}

type Name = keyof DataServices & string

const services = new Map<string, unknown>()

export function registerDataService<N extends Name>(name: N, service: DataServices[N]): void {
  services.set(name, service)
}

/** For services that need each other: the partner is looked up when it is called, not when modules load. */
export function getDataService<N extends Name>(name: N): DataServices[N] {
  if (!services.has(name)) throw new Error(`Data service "${name}" is not registered`)
  return services.get(name) as DataServices[N]
}
