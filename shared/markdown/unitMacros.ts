/** The names of units, and what stands before and behind them. */
const SIGNS = {
  metre: 'm',
  meter: 'm',
  second: 's',
  gram: 'g',
  kilogram: 'kg',
  newton: 'N',
  joule: 'J',
  watt: 'W',
  pascal: 'Pa',
  hertz: 'Hz',
  ampere: 'A',
  volt: 'V',
  coulomb: 'C',
  farad: 'F',
  tesla: 'T',
  weber: 'Wb',
  henry: 'H',
  kelvin: 'K',
  mole: 'mol',
  candela: 'cd',
  litre: 'L',
  liter: 'L',
  minute: 'min',
  hour: 'h',
  electronvolt: 'eV',
  decibel: 'dB',
  angstrom: String.raw`\text{Å}`,
  ohm: String.raw`\Omega`,
  celsius: String.raw`{^\circ}C`,
  degreeCelsius: String.raw`{^\circ}C`,
  percent: String.raw`\%`,
  pico: 'p',
  nano: 'n',
  micro: String.raw`\mu`,
  milli: 'm',
  centi: 'c',
  deci: 'd',
  kilo: 'k',
  mega: 'M',
  giga: 'G',
  per: '/',
  squared: '^2',
  cubed: '^3',
  tothe: '^{#1}',
}

/** What KaTeX gives to a macro that writes itself. */
export interface Reader {
  /** The signs of each, the last one first. What they stand between is told where it isn't braces. */
  consumeArgs(count: number, between?: string[][]): { text: string }[][]
  /** The sign that comes next. */
  future(): { text: string }
}

/** The arguments as they were written, with a blank behind each command. */
export const readTexts = (reader: Reader, count: number, between?: string[][]): string[] =>
  reader
    .consumeArgs(count, between)
    .map((signs) => signs.toReversed().map(({ text }) => (/^\\[a-z]/i.test(text) ? `${text} ` : text)))
    .map((texts) => texts.join(''))

/** "9,81" is no list, and "1.5e-3" a power of ten. */
const writeNumber = (number = ''): string =>
  number.replaceAll(',', '{,}').replace(/(?<=\d)\s*e\s*([+-]?\d+)/i, String.raw`\times 10^{$1}`)

/** Stand before the unit that they raise: "\cubic\centi\metre". */
const POWERS =
  /\\(square|cubic) \s*((?:\\(?:pico|nano|micro|milli|centi|deci|kilo|mega|giga) \s*)?\\[a-z]+ )/gi

/** "m s" is no millisecond; but "kWh" is known best like that. */
const NEIGHBOURS =
  /(\\(?!(?:pico|nano|micro|milli|centi|deci|kilo|mega|giga|per) )[a-z]+ (?:\^\d)?)(?=\\(?!(?:per|squared|cubed|tothe|hour) )[a-z])/gi

/** "\GHz", "\um" and their like, and names that mean something else outside of units. */
const SHORT = /\\(?:([fpnumcdhkMGT]?)(mol|ohm|Hz|eV|Pa|Wh|[BCFHJKLNTVWAglms])|(bar)) /g

const writeUnit = (unit = ''): string => {
  const raised = unit
    .replace(POWERS, (_, power: string, name: string) => name + (power === 'cubic' ? '^3' : '^2'))
    .replace(NEIGHBOURS, String.raw`$1\,`)
    .replace(SHORT, (_, prefix = '', name = '', other = '') =>
      [prefix === 'u' ? String.raw`\mu ` : prefix, name === 'ohm' ? String.raw`\Omega ` : name, other].join(
        '',
      ),
    )
    // As in "m.s^{-2}".
    .replaceAll(/(?<=[a-z}\d])\.(?=[a-z])/gi, String.raw`{\cdot}`)
  return String.raw`\mathrm{${raised}}`
}

const writeQuantity = (reader: Reader): string => {
  // Another package has the same name for brackets.
  if (reader.future().text === '(')
    return String.raw`\left(${readTexts(reader, 1, [['('], [')']]).join('')}\right)`
  const [number, unit] = readTexts(reader, 2)
  return String.raw`${writeNumber(number)}\,${writeUnit(unit)}`
}

const writeRange = (reader: Reader): string => {
  const [from, to, unit] = readTexts(reader, 3)
  return String.raw`${writeNumber(from)}\text{–}${writeNumber(to)}\,${writeUnit(unit)}`
}

/** Quantities as physicists write them in LaTeX, "\SI{9.81}{\metre\per\second\squared}", which KaTeX doesn't know. */
export const UNIT_MACROS: Readonly<Record<string, string | ((reader: Reader) => string)>> = {
  ...Object.fromEntries(Object.entries(SIGNS).map(([name, sign]) => [`\\${name}`, sign])),
  '\\si': (reader) => writeUnit(...readTexts(reader, 1)),
  '\\unit': (reader) => writeUnit(...readTexts(reader, 1)),
  '\\SI': writeQuantity,
  '\\qty': writeQuantity,
  '\\SIrange': writeRange,
  '\\qtyrange': writeRange,
  '\\num': (reader) => writeNumber(...readTexts(reader, 1)),
  '\\ang': String.raw`#1^\circ`,
}
