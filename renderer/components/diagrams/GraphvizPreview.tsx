import { memo } from 'react'

import { AsyncInitializer } from '@renderer/services/AsyncInitializer'

import { WhiteHost } from './hosts'
import { ImagePreviewLayout } from './ImagePreviewLayout'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import type { DiagramPreviewProps } from './SvgPreview'
import { type RenderAction, useDebouncedRender } from './useDebouncedRender'

const engine = new AsyncInitializer(async () => (await import('@viz-js/viz')).instance())

const render: RenderAction = async (source, container, signal) => {
  const viz = await engine.get()
  if (!signal.aborted) renderSvgInShadowHost(viz.renderString(source, { format: 'svg' }), container)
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
