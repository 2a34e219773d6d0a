export {
  createComposerAttachmentFromComposerClipboardToken,
  createComposerClipboardFragment,
  readComposerClipboardFragment,
} from './fragment'
export { getComposerTextFromMessage } from './messageText'
export * from './richContent'
