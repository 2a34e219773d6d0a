function isHexColor(text: string): boolean {
  return /^#(?:[\da-f]{3}|[\da-f]{6})$/i.test(text)
}

function getRelativeLuminance(color: string): number {
  const short = color.length === 4
  const pairs = color.match(short ? /[\da-f]/gi : /[\da-f]{2}/gi)!
  const [red, green, blue] = pairs.map((pair) => {
    const channel = Number.parseInt(short ? pair + pair : pair, 16) / 255
    return channel <= 0.03928 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** Black or white, whichever reads better on the background. */
export function getForegroundColor(background: string): '#000000' | '#FFFFFF' {
  if (!isHexColor(background)) throw new Error(`Invalid hex color string: ${background}`)
  return getRelativeLuminance(background) > 0.179 ? '#000000' : '#FFFFFF'
}

/** A colour for letter avatars: the same first character always gives the same one. */
export function generateColorFromChar(text: string | undefined): string {
  const modulus = 2 ** 32
  let value = text ? text.charCodeAt(0) : 0
  const channels = [0, 0, 0].map(() => {
    value = (1664525 * value + 1013904223) % modulus
    return Math.floor((value * 256) / modulus)
  })
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}
