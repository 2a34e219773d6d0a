/** Shows files of this computer; `plugins.ts` lists which, and how. */
export { FilePreview } from './FilePreview'
export { FilePreviewPluginRenderer } from './FilePreviewPluginRenderer'
export { FilePreviewState } from './FilePreviewState'
export { FilePreviewLayout, FilePreviewLoading } from './layout'
export {
  getFilePreviewExtension,
  getFilePreviewFileName,
  normalizeFilePreviewPath,
  toSafeFileUrl,
} from './paths'
export {
  FilePreviewToolbar,
  FilePreviewToolbarButton,
  FilePreviewToolbarPortalHost,
  FilePreviewToolbarPortalProvider,
} from './toolbar'
