import type { LetterLogo } from './letterLogos'
import { type Draw, type IconObject, makeLogo } from './logo'

const BLACK = '#000000'
const WHITE = '#ffffff'

/** "SiliconFlow" → "SF", "Baichuan" → "B" */
const shorten = (name: string): string => (name.match(/\p{Lu}|\d/gu)?.join('') || name.charAt(0)).slice(0, 2)

/** White looks best on strong colours, as long as it can be read there. */
function getLetterColor(ground: string): string {
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(ground.slice(at, at + 2), 16)) as [
    number,
    number,
    number,
  ]
  return 0.299 * red + 0.587 * green + 0.114 * blue > 165 ? BLACK : WHITE
}

const drawLetters =
  (box: number, letters: string, color: string, ground?: string): Draw =>
  () => (
    <>
      {ground && <path fill={ground} d={`M0 0h${box}v${box}H0z`} />}
      <text
        x={box / 2}
        y={box / 2}
        fill={color}
        fontSize={box * (letters.length > 2 ? 0.36 : 0.46)}
        fontWeight="600"
        textAnchor="middle"
        dominantBaseline="central"
      >
        {letters}
      </text>
    </>
  )

/** `box` is the side of the drawing's own square. */
export function makeLetterLogo(
  logoName: string,
  { name, color, letters = shorten(name) }: LetterLogo,
  box: number,
): IconObject {
  const drawings = color
    ? { light: drawLetters(box, letters, getLetterColor(color), color) }
    : { light: drawLetters(box, letters, BLACK), dark: drawLetters(box, letters, WHITE) }
  return makeLogo({
    name: logoName,
    viewBox: `0 0 ${box} ${box}`,
    ...drawings,
    colorPrimary: (color ?? BLACK).toUpperCase(),
  })
}
