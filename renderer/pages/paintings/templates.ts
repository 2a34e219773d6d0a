import { toFileUrl } from '@shared/data/file'
import { z } from 'zod'

import { ipcApi } from '@renderer/services/ipcApi'
import { toLoadableAddress } from '@renderer/services/fileAddress'

export interface PaintingTemplate {
  id: string
  imageUrl: string
  label: string
  prompt: string
}

const CatalogSchema = z.object({ templates: z.array(z.string()) })
const TranslationSchema = z.object({ label: z.string(), prompt: z.string() })
type Translations = Record<string, z.infer<typeof TranslationSchema>>

const DEFAULT_LOCALE = 'en-us'

/** Prompts to begin with, each time in another order. What a language lacks is shown in English. */
export async function loadPaintingTemplateCatalog(language: string): Promise<PaintingTemplate[]> {
  const folder = `${(await ipcApi.request('app.get_info')).resourcesPath}/painting-templates`
  const read = async (name: string): Promise<unknown> =>
    JSON.parse(await window.api.fs.read(`${folder}/${name}`, 'utf8'))
  const readTexts = async (locale: string) => normalizeTranslations(await read(`locales/${locale}.json`))
  const [catalog, english, own] = await Promise.all([
    read('catalog.json'),
    readTexts(DEFAULT_LOCALE),
    readTexts(language.toLowerCase()).catch((): Translations => ({})),
  ])
  const texts: Translations = { ...english, ...own }
  const templates = CatalogSchema.parse(catalog).templates.flatMap((id) => {
    const text = texts[id]
    const imageUrl = toLoadableAddress(toFileUrl(`${folder}/images/${id}.webp`))
    return text ? [{ id, imageUrl, ...text }] : []
  })
  return shuffleTemplates(templates)
}

function normalizeTranslations(file: unknown): Translations {
  const entries = z.record(z.string(), z.unknown()).safeParse(file).data ?? {}
  return Object.fromEntries(
    Object.entries(entries).flatMap(([id, entry]) => {
      const { data } = TranslationSchema.safeParse(entry)
      return data ? [[id, data]] : []
    }),
  )
}

function shuffleTemplates<Template>(templates: readonly Template[]): Template[] {
  const shuffled = [...templates]
  for (let last = shuffled.length - 1; last > 0; last -= 1) {
    const drawn = Math.floor(Math.random() * (last + 1))
    ;[shuffled[last], shuffled[drawn]] = [shuffled[drawn]!, shuffled[last]!]
  }
  return shuffled
}
