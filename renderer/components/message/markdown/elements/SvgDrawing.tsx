import { useLayoutEffect, useRef, useState } from 'react'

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
  const { 'data-needs-measurement': needsMeasurement, width, height, style, ...rest } = props
  const drawing = useRef<SVGSVGElement>(null)
  const [size, setSize] = useState<Size>()
  useLayoutEffect(() => {
    if (!needsMeasurement || size || !drawing.current) return
    const { width: measured, height: tall } = drawing.current.getBoundingClientRect()
    if (measured > 0 && tall > 0) setSize({ width: measured, height: tall })
  }, [needsMeasurement, size])

  if (!size) {
    const shape = props.viewBox && shapeOf(width, height)
    return (
      <svg
        ref={drawing}
        {...rest}
        width={width}
        height={height}
        style={shape ? { ...style, maxWidth: '100%', height: 'auto', aspectRatio: shape } : style}
      />
    )
  }
  return (
    <svg
      {...rest}
      viewBox={`0 0 ${size.width} ${size.height}`}
      width="100%"
      style={{ maxWidth: size.width, ...style }}
    />
  )
}

/** Of a drawing that can shrink with the column: its own height would stay, and the sides are not always its own. */
function shapeOf(...sides: unknown[]): string | undefined {
  return sides.every((side) => /^[\d.]+(?:px)?$/.test(String(side)))
    ? sides.map((side) => parseFloat(String(side))).join(' / ')
    : undefined
}
