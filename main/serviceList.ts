import type { firstServices } from './firstServices'
import { AgentSessionRuntimeService } from './agents/AgentSessionRuntimeService'
import { AgentJobsService } from './agents/tasks/AgentJobsService'
import { ClaudeCodeProcessManager } from './agents/claudeCode/ClaudeCodeProcessManager'
import { SkillService } from './agents/skills/SkillService'
import { AiService } from './ai/AiService'
import { ImageGenerationService } from './ai/images/ImageGenerationService'
import { TraceStorageService } from './ai/observability/TraceStorageService'
import { OAuthRuntimeService } from './ai/providers/oauth/OAuthRuntimeService'
import { EmbeddingInferenceService } from './local-models/EmbeddingInferenceService'
import { OcrInferenceService } from './local-models/OcrInferenceService'
import { OvmsManager } from './local-models/ovms/OvmsManager'
import { NotesService } from './notes/NotesService'
import { AiStreamManager } from './ai/stream/AiStreamManager'
import { ChannelManager } from './channels/ChannelManager'
import { BinaryManager } from './binaries/BinaryManager'
import { CodeCliService } from './coding-tools/CodeCliService'
import { OpenClawService } from './coding-tools/openclaw/OpenClawService'
import { IpcApiService } from './core/ipc/IpcApiService'
import { DataApiService } from './data/api/DataApiService'
import { MainNetworkDevtoolsService } from './devtools/MainNetworkDevtoolsService'
import { DirectoryTreeManager } from './files/DirectoryTreeManager'
import { FileManager } from './files/FileManager'
import { FileStorage } from './files/FileStorage'
import { PathService } from './files/PathService'
import { FileProcessingService } from './files/processing/FileProcessingService'
import { ApiGatewayService } from './gateway/ApiGatewayService'
import { KnowledgeService } from './knowledge/KnowledgeService'
import { AutoBackupService } from './backup/AutoBackupService'
import { LanTransferService } from './backup/lan/LanTransferService'
import { KnowledgeVectorStoreService } from './knowledge/KnowledgeVectorStoreService'
import { McpCatalogService } from './mcp/McpCatalogService'
import { McpRuntimeService } from './mcp/McpRuntimeService'
import { McpPackageService } from './mcp/packages/McpPackageService'
import { PythonService } from './services/app/PythonService'
import { StorageMonitorService } from './services/app/StorageMonitorService'
import { SelectionService } from './selection/SelectionService'
import { CommandService } from './services/command/CommandService'
import { ShortcutService } from './services/command/ShortcutService'
import { TrayService } from './services/desktop/TrayService'
import { JobManager } from './services/jobs/JobManager'
import { ProxyService } from './services/network/ProxyService'
import { PowerService } from './services/power/PowerService'
import { ProtocolService } from './services/protocol/ProtocolService'
import { QuickAssistantService } from './services/quickAssistant/QuickAssistantService'
import { SchedulerService } from './services/scheduler/SchedulerService'
import { AppUpdaterService } from './updates/AppUpdaterService'
import { WebSearchService } from './web/search/WebSearchService'

/**
 * The long-lived services of the main process, under their registration names, but for the few that `firstServices` has.
 * `application.get` is typed by both lists; among services that could start together, those above start first.
 */
export const serviceList = {
  DataApiService,
  IpcApiService,
  ProxyService,
  PathService,
  FileStorage,
  StorageMonitorService,
  PythonService,
  SchedulerService,
  PowerService,
  JobManager,
  FileManager,
  WebSearchService,
  DirectoryTreeManager,
  FileProcessingService,
  OAuthRuntimeService,
  TraceStorageService,
  AiService,
  ImageGenerationService,
  AiStreamManager,
  McpPackageService,
  McpRuntimeService,
  McpCatalogService,
  KnowledgeVectorStoreService,
  KnowledgeService,
  EmbeddingInferenceService,
  OcrInferenceService,
  OvmsManager,
  ApiGatewayService,
  BinaryManager,
  OpenClawService,
  CodeCliService,
  ClaudeCodeProcessManager,
  SkillService,
  AgentSessionRuntimeService,
  AgentJobsService,
  ChannelManager,
  AutoBackupService,
  LanTransferService,
  NotesService,
  CommandService,
  SelectionService,
  ProtocolService,
  QuickAssistantService,
  ShortcutService,
  TrayService,
  AppUpdaterService,
  MainNetworkDevtoolsService,
}

type All = typeof firstServices & typeof serviceList
type Listed = { [Name in keyof All]: All[Name]['prototype'] }

declare module './core/application' {
  interface Services extends Listed {}
}
