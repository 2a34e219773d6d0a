export * from './agentSessions'
export { formatCitationsAsFootnotes, processCitations } from './citations'
export {
  conversationToMarkdown,
  copyConversation,
  type ExportedConversation,
  saveConversation,
} from './conversation'
export * from './messageMarkdown'
export {
  DESTINATION_LABEL_KEYS,
  DESTINATIONS,
  type Destination,
  exportConversationTo,
  exportMessageTo,
} from './destinations'
export { drawDiagramsOf } from './drawings'
export { exportToNoteService } from './noteServices'
export { saveDocument } from './saveDocument'
export * from './saveMarkdown'
export { getMessageTitle, getTitleFromString } from './titles'
