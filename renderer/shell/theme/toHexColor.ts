/** "#rrggbb" for any colour that a style sheet may name, or null. Transparency is left out. */
export function toHexColor(text: string): string | null {
  if (/^#[\da-f]{6}$/i.test(text)) return text
  if (!CSS.supports('color', text)) return null
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!
  context.fillStyle = text
  context.fillRect(0, 0, 1, 1)
  const channels = [...context.getImageData(0, 0, 1, 1).data].slice(0, 3)
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}
