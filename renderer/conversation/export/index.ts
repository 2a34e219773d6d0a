export * from './agentSessions'
export { formatCitationsAsFootnotes, processCitations } from './citations'
export { copyTopicAsMarkdown, copyTopicAsPlainText } from './copyConversation'
export * from './messageMarkdown'
export {
  DESTINATION_LABEL_KEYS,
  DESTINATIONS,
  type Destination,
  exportConversationTo,
  exportMessageTo,
} from './destinations'
export { exportToNoteService } from './noteServices'
export { saveDocument } from './saveDocument'
export * from './saveMarkdown'
export { getMessageTitle } from './titles'
