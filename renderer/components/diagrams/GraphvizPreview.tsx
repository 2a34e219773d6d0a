import { memo } from 'react'

import { WhiteHost } from './hosts'
import { ImagePreviewLayout } from './ImagePreviewLayout'
import { layOutGraph } from './layOutGraph'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import type { DiagramPreviewProps } from './SvgPreview'
import { type RenderAction, useDebouncedRender } from './useDebouncedRender'

const render: RenderAction = async (source, container, signal) => {
  const drawing = await layOutGraph(source, signal)
  if (!signal.aborted) renderSvgInShadowHost(drawing, container)
}

export const GraphvizPreview = memo(function GraphvizPreview({
  children = '',
  enableToolbar = false,
  ref,
}: DiagramPreviewProps) {
  const { containerRef, error, isLoading } = useDebouncedRender(children, render)
  return (
    <ImagePreviewLayout
      source="graphviz"
      loading={isLoading}
      error={error}
      enableToolbar={enableToolbar}
      ref={ref}
      imageRef={containerRef}
    >
      <WhiteHost ref={containerRef} className="graphviz special-preview" />
    </ImagePreviewLayout>
  )
})
