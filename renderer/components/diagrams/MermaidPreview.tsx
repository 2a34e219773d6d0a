import { memo, useCallback, useEffect, useRef, useState } from 'react'

import { uuid } from '@renderer/components/kit'

import { TransparentHost } from './hosts'
import { ImagePreviewLayout } from './ImagePreviewLayout'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import type { DiagramPreviewProps } from './SvgPreview'
import { type RenderAction, useDebouncedRender } from './useDebouncedRender'
import { useMermaid } from './useMermaid'

/** Some diagrams place an element at a point that they never worked out. */
const MISPLACED = /translate\(undefined,\s*NaN\)/g

export const MermaidPreview = memo(function MermaidPreview({
  children = '',
  enableToolbar = false,
  ref,
}: DiagramPreviewProps) {
  const [id] = useState(() => `mermaid-${uuid().slice(0, 6)}`)
  const { mermaid, isLoading: isLibraryLoading, error: libraryError, forceRenderKey } = useMermaid()
  const [isInSight, setIsInSight] = useState(false)

  const render = useCallback<RenderAction>(
    async (source, container, signal) => {
      await mermaid!.parse(source)
      const { width } = container.getBoundingClientRect()
      const measure = document.createElement('div')
      Object.assign(measure.style, {
        position: 'absolute',
        left: '-9999px',
        top: '-9999px',
        width: `${width}px`,
      })
      document.body.append(measure)
      try {
        const { svg } = await mermaid!.render(id, source, measure)
        if (!signal.aborted) renderSvgInShadowHost(svg.replaceAll(MISPLACED, 'translate(0, 0)'), container)
      } finally {
        measure.remove()
      }
    },
    // The theme is a setting of the library, which is always the same object.
    // oxlint-disable-next-line react/exhaustive-deps
    [mermaid, id, forceRenderKey, isInSight],
  )
  const isReady = mermaid !== undefined && !isLibraryLoading && isInSight
  const { containerRef, error, isLoading } = useDebouncedRender(children, render, {
    shouldRender: () => isReady,
  })

  const hasBeenSeen = useRef(false)
  useEffect(() => {
    if (hasBeenSeen.current) return
    // A closed section or a hidden tab gives it no room.
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect
      if (width === 0 || height === 0) return
      hasBeenSeen.current = true
      setIsInSight(true)
      observer.disconnect()
    })
    observer.observe(containerRef.current!)
    return () => observer.disconnect()
  }, [containerRef])

  return (
    <ImagePreviewLayout
      source="mermaid"
      loading={isLibraryLoading || isLoading}
      error={libraryError ?? error}
      enableToolbar={enableToolbar}
      ref={ref}
      imageRef={containerRef}
    >
      <TransparentHost ref={containerRef} className="mermaid special-preview" />
    </ImagePreviewLayout>
  )
})
