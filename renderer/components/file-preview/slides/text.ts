import { type Palette, readColor } from './colors'
import { attribute, box, dress, find, findAll, firstOf, isTrue, numberOf, toPixels } from './xml'

interface TextContext {
  palette: Palette
  /** Fonts of the theme, by "+mj-lt" and "+mn-lt". */
  fonts: ReadonlyMap<string, string>
  /** Lists of styles, the nearest first; a paragraph takes each property from the first that has it. */
  styles: readonly Element[]
  /** In a table or a shape with a colour of its own. */
  color?: string
  isBold?: boolean
}

const ALIGNMENTS: Readonly<Record<string, string>> = {
  ctr: 'center',
  r: 'right',
  just: 'justify',
  dist: 'justify',
}

/** The paragraphs of a shape or a cell. */
export function drawText(body: Element, context: TextContext): HTMLElement[] {
  const fit = find(body, 'bodyPr', 'normAutofit')
  const scale = (numberOf(fit, 'fontScale') ?? 100_000) / 100_000
  const counters: number[] = []
  return findAll(body, 'p').map((paragraph) => {
    const own = find(paragraph, 'pPr')
    const level = numberOf(own, 'lvl') ?? 0
    const inherited = context.styles.flatMap((list) => find(list, `lvl${level + 1}pPr`) ?? [])
    const properties = [...(own ? [own] : []), ...inherited]
    const first = <Value>(read: (from: Element) => Value | undefined) => firstOf(properties, read)
    const runStyles = properties.flatMap((from) => find(from, 'defRPr') ?? [])
    const runs = [...paragraph.children].filter(({ localName }) => ['r', 'fld', 'br'].includes(localName))
    const runProperties = runs.flatMap((run) => find(run, 'rPr') ?? [])
    const size = fontSize([...runProperties, ...findAll(paragraph, 'endParaRPr'), ...runStyles], scale)

    const left = toPixels(first((from) => numberOf(from, 'marL')) ?? 0)
    const indent = toPixels(first((from) => numberOf(from, 'indent')) ?? 0)
    const bullet = runs.length > 0 ? first((from) => readBullet(from, counters, level)) : undefined
    if (!bullet?.isNumbered) counters[level] = 0
    counters.length = level + 1

    const before = first((from) => readSpace(find(from, 'spcBef'), size))
    const after = first((from) => readSpace(find(from, 'spcAft'), size))
    const spacing = first((from) => numberOf(find(from, 'lnSpc', 'spcPct'), 'val')) ?? 100_000
    const line = box({
      margin: `${before ?? 0}px 0 ${after ?? 0}px`,
      paddingLeft: Math.max(0, left),
      textIndent: `${indent}px`,
      textAlign: ALIGNMENTS[first((from) => attribute(from, 'algn')) ?? ''] ?? 'left',
      lineHeight: String((1.2 * spacing) / 100_000),
      fontSize: size,
      minHeight: '1.2em',
    })
    if (bullet?.text) {
      const mark = document.createElement('span')
      const color = first((from) => readColor(find(from, 'buClr'), context.palette))
      const look = runLook([...runProperties.slice(0, 1), ...runStyles], context, scale)
      line.append(
        dress(
          mark,
          {
            ...look,
            color: color ?? look.color,
            display: 'inline-block',
            minWidth: Math.max(0, -indent),
            textIndent: '0',
          },
          `${bullet.text}\u00A0`,
        ),
      )
    }
    for (const run of runs) {
      if (run.localName === 'br') line.append(document.createElement('br'))
      else {
        const rPr = find(run, 'rPr')
        const look = runLook([...(rPr ? [rPr] : []), ...runStyles], context, scale)
        line.append(dress(document.createElement('span'), look, find(run, 't')?.textContent ?? ''))
      }
    }
    return line
  })
}

/** Sizes are written in hundredths of a point. */
function fontSize(properties: readonly Element[], scale: number): number {
  return ((firstOf(properties, (from) => numberOf(from, 'sz')) ?? 1800) / 75) * scale
}

function runLook(
  properties: readonly Element[],
  { palette, fonts, color, isBold }: TextContext,
  scale: number,
) {
  const first = (read: (from: Element) => string | undefined) => firstOf(properties, read)
  const typeface = first((from) => attribute(find(from, 'latin'), 'typeface'))
  const font = typeface && (fonts.get(typeface) ?? typeface)
  const bold = first((from) => attribute(from, 'b'))
  const underline = first((from) => attribute(from, 'u'))
  const strike = first((from) => attribute(from, 'strike'))
  const lines = [
    underline && underline !== 'none' && 'underline',
    strike && strike !== 'noStrike' && 'line-through',
  ]
  const raised = Number(first((from) => attribute(from, 'baseline')) ?? 0)
  return {
    fontSize: fontSize(properties, scale) * (raised ? 0.66 : 1),
    fontWeight: (bold ? isTrue(bold) : isBold) ? '700' : '400',
    fontStyle: isTrue(first((from) => attribute(from, 'i'))) ? 'italic' : 'normal',
    fontFamily: `${font ? `${JSON.stringify(font)}, ` : ''}sans-serif`,
    color: first((from) => readColor(find(from, 'solidFill'), palette)) ?? color ?? readDefault(palette),
    textDecoration: lines.filter(Boolean).join(' ') || 'none',
    verticalAlign: raised > 0 ? 'super' : raised < 0 ? 'sub' : 'baseline',
  }
}

const readDefault = (palette: Palette) => `#${palette.get('tx1') ?? '000000'}`

interface Bullet {
  text: string
  isNumbered: boolean
}

function readBullet(from: Element, counters: number[], level: number): Bullet | undefined {
  if (find(from, 'buNone')) return { text: '', isNumbered: false }
  const character = attribute(find(from, 'buChar'), 'char')
  // Symbol fonts have their signs where others have letters.
  if (character) return { text: /[\uE000-\uF8FF§Øüvq]/.test(character) ? '▪' : character, isNumbered: false }
  const numbering = find(from, 'buAutoNum')
  if (!numbering) return undefined
  const count = (counters[level] ?? 0) + 1
  counters[level] = count
  const start = (numberOf(numbering, 'startAt') ?? 1) - 1
  const isLetter = attribute(numbering, 'type')?.startsWith('alpha')
  const mark = isLetter ? String.fromCodePoint(96 + ((count + start - 1) % 26) + 1) : String(count + start)
  return { text: `${mark}.`, isNumbered: true }
}

function readSpace(from: Element | undefined, size: number): number | undefined {
  const points = numberOf(find(from, 'spcPts'), 'val')
  if (points !== undefined) return points / 75
  const percent = numberOf(find(from, 'spcPct'), 'val')
  return percent === undefined ? undefined : (percent / 100_000) * size * 1.2
}
