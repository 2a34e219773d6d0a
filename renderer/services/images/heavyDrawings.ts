import { decodeIfPossible } from '@shared/utils/decodeIfPossible'
import { isHeavyDrawing } from '@shared/utils/heavyDrawings'

/** Of the source of an SVG picture. */
export const isHeavySvg = (svg: string): boolean =>
  isHeavyDrawing(new DOMParser().parseFromString(svg, 'image/svg+xml'))

/** Of a picture that its address holds itself. */
export function isHeavySvgAddress(address: string): boolean {
  const [, base64, payload] = /^\s*data:image\/svg[^,]*?(;\s*base64\s*)?,([^]*)$/i.exec(address) ?? []
  if (!payload) return false
  const content = decodeIfPossible(payload)
  try {
    return isHeavySvg(base64 ? atob(content) : content)
  } catch {
    return false // The browser can't read it either.
  }
}
