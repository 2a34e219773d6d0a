import type { z } from 'zod'

import { agentSessionRoutes } from './agentSession'
import { agentTaskRoutes } from './agentTask'
import { aiRoutes } from './ai'
import { aiImageRoutes } from './aiImage'
import { aiStreamRoutes, type AiStreamEvents } from './aiStream'
import { aiTraceRoutes } from './aiTrace'
import { appRoutes } from './app'
import { type AppUpdaterEvents, appUpdaterRoutes } from './appUpdater'
import { assistantFileRoutes } from './assistantFile'
import { backupRoutes, type BackupEvents } from './backup'
import { chatChannelRoutes, type ChatChannelEvents } from './channels'
import { binaryRoutes, type BinaryEvents } from './binary'
import { citationRoutes } from './citation'
import { cleanupRoutes } from './cleanup'
import { codingToolRoutes } from './codingTools'
import { diagnosticsRoutes } from './diagnostics'
import { diagramRoutes } from './diagram'
import { exportRoutes } from './export'
import { fileRequestSchemas, type FileEvents } from './file'
import { fileProcessingRoutes } from './fileProcessing'
import { commandRoutes } from './command'
import { gatewayRoutes } from './gateway'
import { guestRoutes } from './guest'
import { knowledgeRoutes } from './knowledge'
import { lanTransferRoutes, type LanTransferEvents } from './lanTransfer'
import { linkPreviewRoutes } from './linkPreview'
import { localModelRoutes, type LocalModelEvents } from './localModels'
import { logoRoutes } from './logo'
import { mcpRoutes, type McpEvents } from './mcp'
import { navigationRoutes, type NavigationEvents } from './navigation'
import { noteServiceRoutes } from './noteServices'
import { notesRoutes } from './notes'
import { notificationRoutes, type NotificationEvents } from './notification'
import { openClawRoutes } from './openClaw'
import { oauthRoutes, type OAuthEvents } from './oauth'
import { ovmsRoutes } from './ovms'
import { profileRoutes } from './profile'
import type { ProtocolEvents } from './protocol'
import { providerImportRoutes } from './providerImport'
import { quickAssistantRoutes, type QuickAssistantEvents } from './quickAssistant'
import { shortAnswerRoutes } from './shortAnswer'
import { selectionRoutes, type SelectionEvents } from './selection'
import { skillRoutes } from './skills'
import { systemRoutes, type SystemEvents } from './system'
import { translateRoutes } from './translate'
import { userDataRoutes } from './userData'
import { webSearchRoutes } from './webSearch'
import { webviewRoutes, type WebviewEvents } from './webview'
import { tabRoutes, windowRoutes, type WindowEvents } from './window'

/**
 * Every typed route, gathered from the tables of the domains. A domain adds its table and its events here,
 * and its handlers in main/ipcHandlers.ts.
 */
export const ipcRequestSchemas = {
  ...agentSessionRoutes,
  ...agentTaskRoutes,
  ...aiRoutes,
  ...aiImageRoutes,
  ...aiStreamRoutes,
  ...aiTraceRoutes,
  ...appRoutes,
  ...appUpdaterRoutes,
  ...assistantFileRoutes,
  ...backupRoutes,
  ...chatChannelRoutes,
  ...binaryRoutes,
  ...citationRoutes,
  ...cleanupRoutes,
  ...codingToolRoutes,
  ...diagnosticsRoutes,
  ...diagramRoutes,
  ...fileRequestSchemas,
  ...fileProcessingRoutes,
  ...commandRoutes,
  ...gatewayRoutes,
  ...guestRoutes,
  ...exportRoutes,
  ...knowledgeRoutes,
  ...lanTransferRoutes,
  ...linkPreviewRoutes,
  ...localModelRoutes,
  ...logoRoutes,
  ...mcpRoutes,
  ...navigationRoutes,
  ...notesRoutes,
  ...noteServiceRoutes,
  ...notificationRoutes,
  ...oauthRoutes,
  ...openClawRoutes,
  ...ovmsRoutes,
  ...profileRoutes,
  ...providerImportRoutes,
  ...quickAssistantRoutes,
  ...shortAnswerRoutes,
  ...selectionRoutes,
  ...skillRoutes,
  ...systemRoutes,
  ...tabRoutes,
  ...translateRoutes,
  ...userDataRoutes,
  ...webSearchRoutes,
  ...webviewRoutes,
  ...windowRoutes,
}

export type IpcRoutes = typeof ipcRequestSchemas
export type IpcRoute = keyof IpcRoutes & string
export type IpcInput<Route extends IpcRoute> = z.input<IpcRoutes[Route]['input']>
export type IpcOutput<Route extends IpcRoute> = z.output<IpcRoutes[Route]['output']>

/** Payload of each event, by the event's name. */
export interface IpcEvents
  extends
    AiStreamEvents,
    AppUpdaterEvents,
    BackupEvents,
    ChatChannelEvents,
    BinaryEvents,
    FileEvents,
    LanTransferEvents,
    LocalModelEvents,
    McpEvents,
    NavigationEvents,
    NotificationEvents,
    OAuthEvents,
    ProtocolEvents,
    SelectionEvents,
    QuickAssistantEvents,
    SystemEvents,
    WebviewEvents,
    WindowEvents {}
export type IpcEvent = keyof IpcEvents & string
