import { ThemeMode } from '@shared/data/preference'
import { memo, useCallback, useEffect, useRef, useState } from 'react'

import { useTheme } from '@renderer/hooks/useTheme'

import { drawMermaid } from './drawMermaid'
import { TransparentHost } from './hosts'
import { ImagePreviewLayout } from './ImagePreviewLayout'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import type { DiagramPreviewProps } from './SvgPreview'
import { type RenderAction, useDebouncedRender } from './useDebouncedRender'

export const MermaidPreview = memo(function MermaidPreview({
  children = '',
  enableToolbar = false,
  ref,
}: DiagramPreviewProps) {
  const isDark = useTheme().theme === ThemeMode.dark
  const [isInSight, setIsInSight] = useState(false)

  const render = useCallback<RenderAction>(
    async (source, container, signal) => {
      const { width } = container.getBoundingClientRect()
      const drawing = await drawMermaid(source, width, isDark)
      if (!signal.aborted) renderSvgInShadowHost(drawing, container)
    },
    // It is drawn as soon as it is in sight.
    // oxlint-disable-next-line react/exhaustive-deps
    [isDark, isInSight],
  )
  const { containerRef, error, isLoading } = useDebouncedRender(children, render, {
    shouldRender: () => isInSight,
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
      loading={isLoading}
      error={error}
      enableToolbar={enableToolbar}
      ref={ref}
      imageRef={containerRef}
    >
      <TransparentHost ref={containerRef} className="mermaid special-preview" />
    </ImagePreviewLayout>
  )
})
