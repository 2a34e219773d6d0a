export { copyImage } from './copyImage'
export {
  type ImagePreviewAction,
  type ImagePreviewActionErrorHandler,
  ImagePreviewContextMenu,
} from './ImagePreviewContextMenu'
export { ImagePreviewDialog } from './ImagePreviewDialog'
export { getItemKey, ImagePreviewImage, type ImagePreviewItem } from './ImagePreviewImage'
export { ImagePreviewService } from './ImagePreviewService'
export { type ImagePreviewLabels, ImagePreviewToolbar } from './ImagePreviewToolbar'
export { ImagePreviewViewport } from './ImagePreviewViewport'
export { clampOffsets, DEFAULT_TRANSFORM, EMPTY_SIZE, getGeometry, type ImageTransform } from './transform'
export { type ImageTransformControls, useImagePreviewTransform } from './useImagePreviewTransform'
