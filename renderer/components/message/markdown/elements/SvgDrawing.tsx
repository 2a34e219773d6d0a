import { EyeIcon } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import { ImagePreviewService } from '@renderer/components/image-preview'
import { cn } from '@renderer/components/kit'
import { toStandaloneSvg } from '@renderer/services/images'

import type { ElementProps } from './types'

interface Size {
  width: number
  height: number
}

/** A drawing in the text. One whose size says nothing of its proportions is measured once, and can then shrink. */
export function MarkdownSvgRenderer({
  node: _node,
  ...props
}: ElementProps<'svg'> & { 'data-needs-measurement'?: string }) {
  const { t } = useTranslation()
  const { 'data-needs-measurement': needsMeasurement, width, height, style, ...rest } = props
  const drawing = useRef<SVGSVGElement>(null)
  const [size, setSize] = useState<Size>()
  useLayoutEffect(() => {
    if (!needsMeasurement || size || !drawing.current) return
    const { width: measured, height: tall } = drawing.current.getBoundingClientRect()
    if (measured > 0 && tall > 0) setSize({ width: measured, height: tall })
  }, [needsMeasurement, size])

  const shape = props.viewBox && shapeOf(width, height)
  const fit = size
    ? {
        viewBox: `0 0 ${size.width} ${size.height}`,
        width: '100%',
        style: { maxWidth: size.width, ...style },
      }
    : {
        width,
        height,
        style: shape ? { ...style, maxWidth: '100%', height: 'auto', aspectRatio: shape } : style,
      }
  const preview = {
    type: 'item',
    id: 'svg.preview',
    label: t('common.preview'),
    icon: <EyeIcon aria-hidden size={16} />,
    onSelect: () => {
      if (drawing.current) void ImagePreviewService.show(toStandaloneSvg(drawing.current), { format: 'svg' })
    },
  } as const
  return (
    <CommandContextMenu location="webcontents.context" extraItems={[preview]}>
      {/* Black on nothing is meant for white paper. */}
      <svg ref={drawing} {...rest} {...fit} className={cn('dark:bg-white dark:text-black', rest.className)} />
    </CommandContextMenu>
  )
}

/** Of a drawing that can shrink with the column: its own height would stay, and the sides are not always its own. */
function shapeOf(...sides: unknown[]): string | undefined {
  return sides.every((side) => /^[\d.]+(?:px)?$/.test(String(side)))
    ? sides.map((side) => parseFloat(String(side))).join(' / ')
    : undefined
}
