import chardet from 'chardet'
import fs from 'node:fs/promises'

import { app } from '@runtime'

import { decodeInSlices, joinPieces } from '../core/atomicFiles/slices'
import { getAppLanguage } from '../core/i18n'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('TextDecoding')

/** The text of bytes that hold text, in UTF-8 or in an older encoding that can be told for sure; else null. */
export async function decodeTextBufferIfText(bytes: Uint8Array): Promise<string | null> {
  const sample = bytes.subarray(0, SAMPLE)
  if (sample.includes(0)) {
    // Half of every letter in UTF-16, and in no other text at all.
    if (!hasUtf16Mark(sample)) return null
  } else {
    const text = await decodeWithoutSuspiciousCharacters(bytes, 'UTF-8')
    if (text !== null) return text
  }
  const [guess] = guessEncodings(sample)
  if (!guess || guess.confidence < MIN_CONFIDENCE || !RELIABLE.has(guess.name.toUpperCase())) return null
  return decodeWithoutSuspiciousCharacters(bytes, guess.name)
}

/** Whether the beginning of a file is text; false also when it can't be read. */
export async function isTextByContent(file: string): Promise<boolean> {
  try {
    const beginning = await readBeginning(file, CONTENT_SAMPLE + LONGEST_CHARACTER)
    // The limit may cut a character; one of the longer samples has it whole.
    for (let end = Math.min(CONTENT_SAMPLE, beginning.length); end <= beginning.length; end += 1) {
      if ((await decodeTextBufferIfText(beginning.subarray(0, end))) !== null) return true
    }
  } catch (error) {
    logger.debug('Cannot look into the file', { file }, error)
  }
  return false
}

/** Always a text: in the detected encoding, else in UTF-8 with marks in place of what can't be read. */
export function decodeTextWithAutoEncoding(bytes: Uint8Array): Promise<string> {
  return decodeAs(detectEncoding(bytes), bytes, {
    invalid: (name) => `Auto-detected ${name} but content has invalid characters; trying other encodings`,
    failed: (name) => `Failed to decode buffer with encoding ${name}:`,
    nothingFits: 'Failed to decode buffer with all candidate encodings; falling back to UTF-8',
  })
}

export async function readTextFileWithAutoEncoding(file: string): Promise<string> {
  const bytes = await fs.readFile(file)
  const encoding = detectEncoding(bytes)
  logger.debug(`File ${file} detected encoding: ${encoding}`)
  return decodeAs(encoding, bytes, {
    invalid: (name) =>
      `File ${file} was auto-detected as ${name} encoding, but contains invalid characters. Trying other encodings`,
    failed: (name) => `Failed to decode file ${file} with encoding ${name}:`,
    nothingFits: `File ${file} failed to decode with all possible encodings, trying UTF-8 encoding`,
  })
}

/** Whether a text looks like the product of a wrong decoding. */
export function hasSuspiciousDecodedCharacters(text: string): boolean {
  return isBroken(text) || hasTooManyControls(countCharacters(text))
}

// ---- encodings ------------------------------------------------------------------------------------------------

const SAMPLE = 1024 * 1024
const CONTENT_SAMPLE = 8192
const LONGEST_CHARACTER = 4

/** Russian texts seldom reach 50; noise that gets this far gives itself away by its control characters. */
const MIN_CONFIDENCE = 30
const RELIABLE = new Set(
  (
    'GB18030 GBK GB2312 BIG5 SHIFT_JIS EUC-JP EUC-KR KOI8-R ' +
    'ISO-8859-1 ISO-8859-2 ISO-8859-7 ISO-8859-8 ISO-8859-9 ' +
    'WINDOWS-1250 WINDOWS-1251 WINDOWS-1252 WINDOWS-1253 WINDOWS-1254 WINDOWS-1255 WINDOWS-1256 ' +
    'UTF-16LE UTF-16BE'
  ).split(' '),
)

const hasUtf16Mark = ([first, second]: Uint8Array) =>
  (first === 0xff && second === 0xfe) || (first === 0xfe && second === 0xff)

function detectEncoding(bytes: Uint8Array): string {
  const sample = bytes.subarray(0, SAMPLE)
  const guesses = guessEncodings(sample)
  // An English text with one "é" looks more like an old encoding, yet is hardly valid UTF-8 by chance, nor is one with a
  // damaged letter among many others. And ASCII so far is UTF-8: what follows the sample may hold more.
  const isUtf8 = guesses.some(
    ({ name, confidence }) => (name === 'UTF-8' || name === 'ASCII') && confidence >= MOSTLY_VALID,
  )
  const home = homeEncoding()
  const [first] = guesses
  // Many Chinese notes are as likely Japanese to the detector.
  const best = guesses.find((one) => one.name === home && one.confidence === first?.confidence) ?? first
  if (isUtf8 || !best) return 'UTF-8'
  if (best.confidence < UNSURE) {
    const guessed = guesses.map(({ name }) => name)
    // Hungarian and Turkish letters also arrive on English systems, whose encoding makes "hétfõn" of "hétfőn".
    const isFromElsewhere = CENTRAL_OR_TURKISH.test(best.name) && countForeignLetters(sample) > 3
    const likeliest = isFromElsewhere ? [best.name, home] : [home]
    // Of "Имя;Город" the detector doesn't think at all.
    return readBest(sample, [...likeliest, ...guessed, ...HOME_ENCODINGS.map(([, name]) => name)])
  }
  // The Turkish one has "ğ", "ı" and "ş" where the Western ones have letters of Icelanders.
  const isTurkish = home === TURKISH && /^(?:ISO-8859-1|windows-1252)$/.test(best.name)
  // The detector takes one Greek encoding for the other, and "Άννα" became "’ννα".
  return readBest(sample, [isTurkish ? home : best.name.replace('ISO-8859-7', GREEK), best.name, home])
}

/** So says the detector of UTF-8 with ten times as many letters that are whole as damaged ones. */
const MOSTLY_VALID = 25
/** A list with a few names tells the detector little, and Chinese would become Hebrew. */
const UNSURE = 60
const CENTRAL_OR_TURKISH = /^(?:windows-125[04]|ISO-8859-[29])$/
const GREEK = 'windows-1253'
const TURKISH = 'windows-1254'
const HOME_ENCODINGS: readonly (readonly [RegExp, encoding: string])[] = [
  [/^zh-(?:TW|HK|MO|Hant)/, 'Big5'],
  [/^zh/, 'GB18030'],
  [/^ja/, 'Shift_JIS'],
  [/^ko/, 'EUC-KR'],
  [/^(?:be|bg|mk|ru|sr|uk)\b/, 'windows-1251'],
  [/^el/, GREEK],
  [/^(?:cs|hr|hu|pl|ro|sk|sl)\b/, 'windows-1250'],
  [/^tr/, TURKISH],
  [/^vi/, 'windows-1258'],
  [/^he/, 'windows-1255'],
  [/^ar/, 'windows-1256'],
]

/** What programs on a system of this language write when they don't write UTF-8. */
function homeEncoding(): string {
  const encodingOf = (name: string) => HOME_ENCODINGS.find(([language]) => language.test(name))?.[1]
  return encodingOf(app.getLocale()) ?? encodingOf(getAppLanguage()) ?? 'windows-1252'
}

/** The first encoding in which the text looks least like one that was read wrongly. */
function readBest(sample: Uint8Array, encodings: readonly string[]): string {
  const part = findTellingPart(sample, WORD)
  const faults = encodings.map((encoding) => {
    const text = new TextDecoder(encoding).decode(part, { stream: true })
    const misread = MISREADINGS.reduce((sum, pattern) => sum + (text.match(pattern)?.length ?? 0), 0)
    return misread + MARK_WEIGHT * countMarks(text)
  })
  return encodings[faults.indexOf(Math.min(...faults))]!
}

/** A letter that is lost is worse than one that looks odd; but a long text may hold one that was cut in two. */
const MARK_WEIGHT = 10

/** What words hold in no language. */
const MISREADINGS = [
  // "нПУЛЧБ" for "Москва", but "кВт" and "мА" are units.
  /(?!(?<!\p{L})[кмд][А-Я][а-я]?(?!\p{L}))(?:[\p{Ll}--[a-zß]]\p{Lu}|\p{Ll}[\p{Lu}--[A-Z]])/gv,
  /(?<!\p{L})[\p{Script=Latin}--[A-Za-z]]{3,}(?!\p{L})/gv, // "Ìîñêâà" for the same
  /[A-Za-z][\p{L}--\p{Script=Latin}][A-Za-z]/gv, // "M黮ler" for "Müller"
  /[A-Za-z][[\p{Ll}\p{Lu}]--\p{Script=Latin}]|[[\p{Ll}\p{Lu}]--\p{Script=Latin}--[µ]][A-Za-z]/gv, // "GroЯ" for "Groß"
  /(?:¶|\p{L}[¡-¬®-³µ¶¸-¿ˆ˜†‡‰™]+)\p{L}/gv, // "Braºov" for "Braşov"
  /[\p{Cc}--\s]/gv,
]

/** The likeliest first. */
const guessEncodings = (sample: Uint8Array) =>
  chardet.analyse(findTellingPart(sample)).filter(({ name }) => !UNKNOWN.test(name))

/** Nobody writes texts in these, and `TextDecoder` can't read them. A last "ß" looks like one. */
const UNKNOWN = /^(?:UTF-32|ISO-2022-(?:CN|KR))/

/** The detector takes its time, and the letters of ASCII tell it nothing: it gets what begins at the first other. */
function findTellingPart(sample: Uint8Array, before = 0): Uint8Array {
  const start = sample.findIndex((byte) => byte >= 0x80 || byte === ESCAPE)
  return sample.subarray(Math.max(0, start - before)).subarray(0, TELLING_BYTES)
}

/** How many different ones there are beyond ASCII. One or two accents look alike in many encodings. */
const countForeignLetters = (sample: Uint8Array): number =>
  new Set(findTellingPart(sample).filter((byte) => byte >= 0x80)).size

const TELLING_BYTES = 16 * 1024
/** The beginning of the word in which the first other letter stands. */
const WORD = 32
/** Begins the foreign characters of the Japanese and Korean encodings that are made of ASCII bytes. */
const ESCAPE = 0x1b

interface Reports {
  invalid(encoding: string): string
  failed(encoding: string): string
  nothingFits: string
}

async function decodeAs(detected: string, bytes: Uint8Array, reports: Reports): Promise<string> {
  for (const encoding of [detected, 'UTF-8']) {
    try {
      const text = await decodeUnless(isInvalid, bytes, encoding)
      if (text !== null) return text
      logger.warn(reports.invalid(encoding))
    } catch (error) {
      logger.error(reports.failed(encoding), error)
    }
  }
  logger.error(reports.nothingFits)
  const text = await joinPieces(decodeInSlices(bytes, detected))
  // Of a long Chinese text with one damaged letter UTF-8 would leave nothing.
  return countMarks(text) < text.length / 100 ? text : joinPieces(decodeInSlices(bytes, 'UTF-8'))
}

async function decodeWithoutSuspiciousCharacters(
  bytes: Uint8Array,
  encoding: string,
): Promise<string | null> {
  const total = { characters: 0, controls: 0 }
  const text = await decodeUnless(
    (piece) => {
      const { characters, controls } = countCharacters(piece)
      total.characters += characters
      total.controls += controls
      return isBroken(piece)
    },
    bytes,
    encoding,
  )
  return hasTooManyControls(total) ? null : text
}

/** Null as soon as one piece of the text is unfit. */
async function decodeUnless(
  isUnfit: (piece: string) => boolean,
  bytes: Uint8Array,
  encoding: string,
): Promise<string | null> {
  let text = ''
  for await (const piece of decodeInSlices(bytes, encoding)) {
    if (isUnfit(piece)) return null
    text += piece
  }
  return text
}

// ---- characters -----------------------------------------------------------------------------------------------

const isInvalid = (text: string) => text.includes('\uFFFD')
const countMarks = (text: string) => text.split('\uFFFD').length - 1
const isBroken = (text: string) => isInvalid(text) || text.includes('\0')

function countCharacters(text: string): { characters: number; controls: number } {
  const pairs = text.match(/[\u{10000}-\u{10FFFF}]/gu)?.length ?? 0
  // oxlint-disable-next-line no-control-regex
  const controls = text.match(/[\0-\x08\x0B\x0C\x0E-\x1F\x7F-\x9F]/g)?.length ?? 0
  return { characters: text.length - pairs, controls }
}

const hasTooManyControls = ({ characters, controls }: { characters: number; controls: number }) =>
  controls / Math.max(1, characters) > 0.01

async function readBeginning(file: string, length: number): Promise<Uint8Array> {
  const handle = await fs.open(file)
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await handle.close()
  }
}
