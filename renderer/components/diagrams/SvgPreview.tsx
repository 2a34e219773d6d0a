import { memo, type Ref } from 'react'

import { ImagePreviewLayout, type PreviewHandle } from './ImagePreviewLayout'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import { PaperHost } from './hosts'
import { useDebouncedRender } from './useDebouncedRender'

export interface DiagramPreviewProps {
  /** The source text. */
  children?: string
  /** Shows the buttons that move and zoom the picture. */
  enableToolbar?: boolean
  ref?: Ref<PreviewHandle>
}

/** The picture that SVG source describes. */
export const SvgPreview = memo(function SvgPreview({
  children = '',
  enableToolbar = false,
  className = 'svg-preview special-preview',
  ref,
}: DiagramPreviewProps & { className?: string }) {
  const { containerRef, error, isLoading } = useDebouncedRender(children, renderSvgInShadowHost)
  return (
    <ImagePreviewLayout
      source="svg"
      loading={isLoading}
      error={error}
      enableToolbar={enableToolbar}
      ref={ref}
      imageRef={containerRef}
    >
      <PaperHost ref={containerRef} className={className} />
    </ImagePreviewLayout>
  )
})
