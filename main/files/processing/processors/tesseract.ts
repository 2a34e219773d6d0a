import fs from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'

import { FILE_TYPE } from '@shared/data/file'
import { TESSERACT_LANGUAGES } from '@shared/data/fileProcessing'
import { KeyedMutex } from '@shared/utils/keyedMutex'
import type { Worker } from 'tesseract.js'
import { z } from 'zod'

import { application } from '../../../core/application'
import { getOwnLocale } from '../../../core/i18n'
import { loggerService } from '../../../core/logger'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import type { CapabilityHandler } from '../types'

const logger = loggerService.withContext('Tesseract')

/** What comes with the application; other languages are fetched when they are first wanted. */
const BUNDLED_LANGS = ['chi_sim', 'eng']

/** Who chose none reads letters in their own language, and some in English. The engine takes Japanese ones for Chinese. */
function getDefaultLangs(): { langs: readonly string[]; hasLatinLetters: boolean } {
  const { language, script } = new Intl.Locale(getOwnLocale()).maximize()
  const names = Object.entries(TESSERACT_LANGUAGES)
  const [own = 'eng'] = names.find(([, tag]) => tag === language || tag === `${language}-${script}`) ?? []
  const langs = BUNDLED_LANGS.includes(own) ? BUNDLED_LANGS : [own, 'eng'].sort()
  return { langs, hasLatinLetters: script === 'Latn' }
}

const TesseractProcessorOptionsSchema = z.object({
  langs: z.array(z.string().regex(/^\s*[\w/]*\s*$/)).optional(),
})

export const tesseractImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, { id, options = {} }, signal) {
    signal?.throwIfAborted()
    if (file.type !== FILE_TYPE.IMAGE) throw new Error('Tesseract OCR only supports image files')
    const { data, error } = TesseractProcessorOptionsSchema.safeParse(options)
    if (error) logger.warn('Invalid Tesseract OCR options; falling back to default languages', { id })
    const chosen = (data?.langs ?? [])
      .map((lang) => lang.trim())
      .filter(Boolean)
      .sort()
    return {
      mode: 'background',
      async execute({ signal: runSignal }) {
        const image = await fs.readFile(file.path)
        if (chosen.length > 0) return { kind: 'text', text: await recognize(image, chosen, runSignal) }
        const { langs, hasLatinLetters } = getDefaultLangs()
        const text = await recognize(image, langs, runSignal).catch((error: unknown) => {
          // What can't be fetched now is read nearly as well in English, but for letters that English doesn't have.
          if (!hasLatinLetters || langs === BUNDLED_LANGS || runSignal.aborted) throw error
          return recognize(image, BUNDLED_LANGS, runSignal)
        })
        return { kind: 'text', text }
      },
    }
  },
}

// ---- the engine -----------------------------------------------------------------------------------------

/** It takes a second to start and 100 MB to keep, so one serves all pictures that come soon after each other. */
const IDLE_MS = 60_000

/** The engine puts them there; nobody writes so, and no search would find the words. */
const BLANK_BETWEEN_SIGNS =
  /(?<=[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}，。；：！？]) (?=[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}，。；：！？])/gu

let engine: { langs: string; worker: Promise<Worker> } | undefined
let idle: NodeJS.Timeout | undefined
const pictures = new KeyedMutex()

async function recognize(image: Buffer, langs: readonly string[], signal: AbortSignal): Promise<string> {
  return pictures.runExclusive('engine', async () => {
    signal.throwIfAborted()
    clearTimeout(idle)
    try {
      const worker = await getEngine(langs)
      const { data } = await raceWithAbort(worker.recognize(image), signal)
      return data.text.replace(BLANK_BETWEEN_SIGNS, '').trim()
    } catch (error) {
      // One that is still at work, or has broken down, is of no use to the next picture.
      await stopEngine()
      throw error
    } finally {
      idle = setTimeout(() => void stopEngine(), IDLE_MS).unref()
    }
  })
}

async function getEngine(langs: readonly string[]): Promise<Worker> {
  const key = langs.join('+')
  if (engine?.langs === key) return engine.worker
  await stopEngine()
  engine = { langs: key, worker: startEngine(langs) }
  return engine.worker
}

async function startEngine(langs: readonly string[]): Promise<Worker> {
  const { createWorker, OEM } = await import('tesseract.js')
  const cachePath = path.join(application.getPath('feature.file_processing.temp'), 'languages')
  await fs.mkdir(cachePath, { recursive: true })
  const isBundled = (lang: string) => BUNDLED_LANGS.includes(lang)
  // With a language that can't be fetched, the engine would neither start nor ever say so.
  const first = langs.every(isBundled) ? langs : ['eng']
  await Promise.all(
    [...new Set([...first, ...langs.filter(isBundled)])].map((lang) => provideLanguage(lang, cachePath)),
  )
  const options = {
    cachePath,
    // Without one it throws where nobody can catch it.
    errorHandler: (error: unknown) => logger.warn('The engine reports an error', error),
  }
  const worker = await createWorker([...first], OEM.LSTM_ONLY, options, SETTINGS)
  if (first === langs) return worker
  try {
    await worker.reinitialize(langs.join('+'), OEM.LSTM_ONLY, SETTINGS)
    return worker
  } catch (cause) {
    await worker.terminate()
    throw new Error(`Tesseract could not get its languages (${langs.join(', ')})`, { cause })
  }
}

/** Some languages name others that aren't here, and the engine complains about each. */
const SETTINGS = 'tessedit_load_sublangs \n'

/** Where the engine looks first; only what isn't there comes from the web. */
async function provideLanguage(lang: string, cachePath: string): Promise<void> {
  const folder = path.dirname(
    createRequire(import.meta.url).resolve(`@tesseract.js-data/${lang}/package.json`),
  )
  const source = path.join(folder, '4.0.0_best_int', `${lang}.traineddata.gz`)
  await fs.copyFile(source, path.join(cachePath, `${lang}.traineddata`))
}

async function stopEngine(): Promise<void> {
  clearTimeout(idle)
  const stopped = engine
  engine = undefined
  await stopped?.worker.then((worker) => worker.terminate()).catch(() => {}) // It never started.
}
