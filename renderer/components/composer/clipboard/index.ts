export {
  type ComposerClipboardFragment,
  createComposerAttachmentFromComposerClipboardToken,
  createComposerClipboardFragment,
  readComposerClipboardFragment,
} from './fragment'
export { getComposerTextFromMessage, getComposerTextFromParts } from './messageText'
export * from './richContent'
