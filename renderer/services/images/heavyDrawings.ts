import { isHeavyDrawing, readSvgAddress } from '@shared/utils/heavyDrawings'

export const parseSvg = (svg: string): Document => new DOMParser().parseFromString(svg, 'image/svg+xml')

/** Of the source of an SVG picture. */
export const isHeavySvg = (svg: string): boolean => isHeavyDrawing(parseSvg(svg), parseSvg)

/** Of a picture that its address holds itself. */
export function isHeavySvgAddress(address: string): boolean {
  const svg = readSvgAddress(address)
  return svg !== undefined && isHeavySvg(svg)
}
