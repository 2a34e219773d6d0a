import type { IpcRoutes } from '@shared/ipc'
import type { HandlersOf } from '@shared/ipc/define'

import { agentSessionHandlers } from './agents/agentSessionHandlers'
import { agentTaskHandlers } from './agents/tasks/agentTaskHandlers'
import { skillHandlers } from './agents/skills/SkillService'
import { aiHandlers } from './ai/aiHandlers'
import { aiImageHandlers } from './ai/images/imageHandlers'
import { aiTraceHandlers } from './ai/observability/traceHandlers'
import { shortAnswerHandlers } from './ai/stream/shortAnswers'
import { aiStreamHandlers } from './ai/stream/streamHandlers'
import { oauthHandlers } from './ai/providers/oauth/oauthHandlers'
import { providerImportHandlers } from './ai/providers/providerImport'
import { backupHandlers } from './backup/backupHandlers'
import { cleanupHandlers } from './cleanup/cleanup'
import { diagnosticsHandlers } from './diagnostics/exportBundle'
import { lanTransferHandlers } from './backup/lan/LanTransferService'
import { chatChannelHandlers } from './channels/ChannelManager'
import { binaryHandlers } from './binaries/BinaryManager'
import { codeCliHandlers } from './coding-tools/CodeCliService'
import { openClawHandlers } from './coding-tools/openclaw/OpenClawService'
import { exportHandlers } from './export/exportHandlers'
import { noteServiceHandlers } from './export/services'
import { fileHandlers } from './files/fileHandlers'
import { fileProcessingHandlers } from './files/processing/FileProcessingService'
import { profileHandlers } from './files/profileHandlers'
import { logoHandlers } from './files/logoHandlers'
import { appHandlers } from './services/app/appHandlers'
import { commandHandlers } from './services/command/commandHandlers'
import { selectionHandlers } from './selection/selectionHandlers'
import { notificationHandlers } from './services/desktop/notificationService'
import { systemHandlers } from './services/desktop/systemHandlers'
import { appUpdaterHandlers } from './updates/AppUpdaterService'
import { quickAssistantHandlers } from './services/quickAssistant/QuickAssistantService'
import { userDataHandlers } from './services/userData/userDataHandlers'
import { navigationHandlers, tabHandlers, windowHandlers } from './services/windows/windowHandlers'
import { gatewayHandlers } from './gateway/ApiGatewayService'
import { knowledgeHandlers } from './knowledge/knowledgeHandlers'
import { localModelHandlers } from './local-models/localModelHandlers'
import { ovmsHandlers } from './local-models/ovms/OvmsManager'
import { mcpHandlers } from './mcp/mcpHandlers'
import { webviewHandlers } from './mini-apps/webviewHandlers'
import { notesHandlers } from './notes/notesHandlers'
import { translateHandlers } from './translate/TranslateService'
import { citationHandlers } from './web/citationPreviews'
import { guestHandlers } from './web/guestHandlers'
import { assistantFileHandlers } from './web/assistantFiles'
import { linkPreviewHandlers } from './web/linkPreviews'
import { diagramHandlers } from './web/plantUml'
import { webSearchHandlers } from './web/search/webSearchHandlers'

/** Every route of the pages with its handler; a route without one doesn't compile. */
export const ipcHandlers: HandlersOf<IpcRoutes> = {
  ...agentSessionHandlers,
  ...agentTaskHandlers,
  ...aiHandlers,
  ...aiImageHandlers,
  ...aiStreamHandlers,
  ...aiTraceHandlers,
  ...appHandlers,
  ...assistantFileHandlers,
  ...backupHandlers,
  ...chatChannelHandlers,
  ...binaryHandlers,
  ...citationHandlers,
  ...cleanupHandlers,
  ...codeCliHandlers,
  ...openClawHandlers,
  ...diagnosticsHandlers,
  ...diagramHandlers,
  ...fileHandlers,
  ...fileProcessingHandlers,
  ...commandHandlers,
  ...gatewayHandlers,
  ...guestHandlers,
  ...exportHandlers,
  ...knowledgeHandlers,
  ...lanTransferHandlers,
  ...linkPreviewHandlers,
  ...localModelHandlers,
  ...logoHandlers,
  ...mcpHandlers,
  ...navigationHandlers,
  ...notesHandlers,
  ...noteServiceHandlers,
  ...notificationHandlers,
  ...oauthHandlers,
  ...ovmsHandlers,
  ...profileHandlers,
  ...providerImportHandlers,
  ...quickAssistantHandlers,
  ...appUpdaterHandlers,
  ...shortAnswerHandlers,
  ...selectionHandlers,
  ...skillHandlers,
  ...systemHandlers,
  ...tabHandlers,
  ...translateHandlers,
  ...userDataHandlers,
  ...webSearchHandlers,
  ...webviewHandlers,
  ...windowHandlers,
}
