/** Shows files of this computer; `plugins.ts` lists which, and how. */
export { FilePreview, FilePreviewShell } from './FilePreview'
export { FilePreviewPluginRenderer } from './FilePreviewPluginRenderer'
export { FILE_PREVIEW_STATE_KEYS, FilePreviewState, type FilePreviewStateKind } from './FilePreviewState'
export { FilePreviewLayout, FilePreviewLoading } from './layout'
export {
  getFilePreviewExtension,
  getFilePreviewFileName,
  normalizeFilePreviewPath,
  toSafeFileUrl,
} from './paths'
export type { FilePreviewPlugin, FilePreviewPluginProps, FilePreviewType } from './plugins'
export {
  FilePreviewToolbar,
  FilePreviewToolbarButton,
  FilePreviewToolbarPortalHost,
  FilePreviewToolbarPortalProvider,
} from './toolbar'
