import { useCallback, useMemo, useState } from 'react'

import { DEFAULT_TRANSFORM, type ImageTransform, normalizeTransform } from './transform'

interface ImagePreviewTransformOptions {
  initialTransform?: Partial<ImageTransform>
  minZoom?: number
  maxZoom?: number
  zoomStep?: number
}

type Patch = Partial<ImageTransform>

export interface ImageTransformControls {
  transform: ImageTransform
  update: (change: Patch | ((current: ImageTransform) => Patch)) => void
  reset: () => void
  zoomIn: () => void
  zoomOut: () => void
  rotateLeft: () => void
  rotateRight: () => void
  flipHorizontal: () => void
  flipVertical: () => void
  canZoomIn: boolean
  canZoomOut: boolean
  minZoom: number
  maxZoom: number
}

const fields = Object.keys(DEFAULT_TRANSFORM) as (keyof ImageTransform)[]

/** How a previewed image is zoomed, turned, mirrored and moved, with the operations that change it. */
export function useImagePreviewTransform({
  initialTransform = DEFAULT_TRANSFORM,
  minZoom = 1,
  maxZoom = 5,
  zoomStep = 0.25,
}: ImagePreviewTransformOptions = {}): ImageTransformControls {
  if (minZoom > maxZoom) throw new Error('useImagePreviewTransform requires minZoom <= maxZoom')
  if (!(zoomStep > 0 && Number.isFinite(zoomStep))) {
    throw new Error('useImagePreviewTransform requires zoomStep > 0')
  }
  const initial = useMemo(
    () => normalizeTransform(initialTransform, { minZoom, maxZoom }),
    [initialTransform, minZoom, maxZoom],
  )
  const [transform, setTransform] = useState(initial)

  const update = useCallback<ImageTransformControls['update']>(
    (change) =>
      setTransform((current) => {
        const patch = typeof change === 'function' ? change(current) : change
        const next = normalizeTransform({ ...current, ...patch }, { minZoom, maxZoom })
        return fields.every((field) => next[field] === current[field]) ? current : next
      }),
    [minZoom, maxZoom],
  )

  return useMemo(() => {
    const zoom = (by: number) => () => update((current) => ({ zoom: current.zoom + by }))
    const rotate = (by: number) => () =>
      update((current) => ({ rotation: current.rotation + by, offsetX: 0, offsetY: 0 }))
    return {
      transform,
      update,
      reset: () => update(initial),
      zoomIn: zoom(zoomStep),
      zoomOut: zoom(-zoomStep),
      rotateLeft: rotate(-90),
      rotateRight: rotate(90),
      flipHorizontal: () => update((current) => ({ flipX: !current.flipX })),
      flipVertical: () => update((current) => ({ flipY: !current.flipY })),
      canZoomIn: transform.zoom < maxZoom,
      canZoomOut: transform.zoom > minZoom,
      minZoom,
      maxZoom,
    }
  }, [transform, update, initial, zoomStep, minZoom, maxZoom])
}
