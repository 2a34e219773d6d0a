import { clamp } from '@shared/utils/clamp'

export interface ImageTransform {
  flipX: boolean
  flipY: boolean
  /** In pixels of the viewport, whichever way the image is turned. */
  offsetX: number
  offsetY: number
  /** In degrees, from 0 up to 360. */
  rotation: number
  /** 1 is the image as it fits the viewport. */
  zoom: number
}

export const DEFAULT_TRANSFORM: ImageTransform = {
  flipX: false,
  flipY: false,
  offsetX: 0,
  offsetY: 0,
  rotation: 0,
  zoom: 1,
}

export interface Size {
  width: number
  height: number
}

/** Of what hasn't been measured yet. */
export const EMPTY_SIZE: Size = { width: 0, height: 0 }

const finite = (value: number | undefined, otherwise: number) => (Number.isFinite(value) ? value! : otherwise)

export function normalizeTransform(
  transform: Partial<ImageTransform>,
  { minZoom, maxZoom }: { minZoom: number; maxZoom: number },
): ImageTransform {
  return {
    flipX: transform.flipX ?? false,
    flipY: transform.flipY ?? false,
    offsetX: finite(transform.offsetX, 0),
    offsetY: finite(transform.offsetY, 0),
    rotation: ((finite(transform.rotation, 0) % 360) + 360) % 360,
    zoom: clamp(finite(transform.zoom, 1), minZoom, maxZoom),
  }
}

/** How much the image shrinks to fit, and how far it can be moved until its edge meets that of the viewport. */
export function getGeometry(image: Size, viewport: Size, { rotation, zoom }: ImageTransform) {
  if ([image.width, image.height, viewport.width, viewport.height].some((side) => side <= 0)) {
    return { fitScale: 1, maxOffsetX: 0, maxOffsetY: 0 }
  }
  const isUpright = rotation % 180 === 0
  const width = isUpright ? image.width : image.height
  const height = isUpright ? image.height : image.width
  const fitScale = Math.min(1, viewport.width / width, viewport.height / height)
  const reach = (side: number, room: number) => Math.max(0, (side * fitScale * zoom - room) / 2)
  return {
    fitScale,
    maxOffsetX: reach(width, viewport.width),
    maxOffsetY: reach(height, viewport.height),
  }
}

export function clampOffsets(transform: ImageTransform, image: Size, viewport: Size) {
  const { maxOffsetX, maxOffsetY } = getGeometry(image, viewport, transform)
  return {
    offsetX: clamp(transform.offsetX, -maxOffsetX, maxOffsetX),
    offsetY: clamp(transform.offsetY, -maxOffsetY, maxOffsetY),
  }
}
