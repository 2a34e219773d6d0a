import { existsSync } from 'node:fs'
import { cp, mkdir, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { app, type Tab, type TabBrowser } from '@runtime'

import { LEGACY_TABLES } from '@shared/data/legacyNames'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSONOrText } from '@shared/utils/parseJson'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { ExportedTables } from '../../../data/migration/sources/ExportedTables'
import { assertEnoughFreeSpace } from '../../userData/freeSpace'
import { measureTree } from '../../userData/relocation/copyTree'
import { removeTree } from '../../userData/stubbornFiles'
import page from './page.js?raw'

const logger = loggerService.withContext('Migration')

/** Copies of the old stores, and what is read out of them, lie below it: one folder to be removed. */
const PARTITION = 'earlier-generation'
/** The copy, its records as files, and the new database; the browser packs what it stores. */
const SPACE_FACTOR = 6
const PAGE_PATIENCE_MS = 120_000

interface ExportedStores {
  reduxState: unknown
  localStorage: Record<string, unknown>
  tables: ExportedTables
  /** Records that the browser itself can't read any more, as "table: key". */
  unreadable: string[]
  /** Tables that it can't read, or not to their end. */
  damaged: string[]
}

const placeOf = (store: string): string => path.join(application.getPath('app.userdata'), store)

/** For copies of old databases, which go with the rest. */
export const copiesFolder = (): string => path.join(workFolder(), 'Copies')

const workFolder = (): string => path.join(application.getPath('app.browser'), 'Partitions', PARTITION)

/**
 * Only a browser reads what a browser has kept. The stores themselves stay as they are: it gets copies, in a profile
 * whose only page has the origin of the previous generation's window.
 */
export async function exportStores(onProgress: (share: number) => void): Promise<ExportedStores> {
  await removeExport()
  const folder = workFolder()
  await mkdir(path.join(folder, 'Default'), { recursive: true, mode: 0o700 })
  const stores = ['IndexedDB', 'Local Storage'].filter((store) => existsSync(placeOf(store)))
  const sizes = await Promise.all(stores.map((store) => measureTree(placeOf(store))))
  await assertEnoughFreeSpace(folder, SPACE_FACTOR * sizes.reduce((sum, size) => sum + size, 0))
  for (const store of stores)
    await cp(placeOf(store), path.join(folder, 'Default', store), { recursive: true })
  await app.whenReady()
  reader = await app.openTabBrowser({ partition: PARTITION, isHeadless: true })
  try {
    const tab = await reader.openTab()
    // Some browsers see nothing but their own profile, and it may lie elsewhere by now.
    const file = path.join(await realpath(folder), 'page.html')
    await writeFile(file, `<!doctype html><meta charset="utf-8"><script>${page}</script>`)
    await tab.load(pathToFileURL(file).href)
    const items = await tab.evaluate<Record<string, string>>('({ ...localStorage })')
    return { ...readItems(items), ...(await exportTables(tab, path.join(folder, 'Export'), onProgress)) }
  } finally {
    await closeReader()
  }
}

/** The browser that reads the copies. */
let reader: TabBrowser | undefined

async function closeReader(): Promise<void> {
  await reader?.close()
  reader = undefined
}

/** What was copied and read holds all that the person has, with keys and passwords. Ends an export that still runs. */
export async function removeExport(): Promise<void> {
  await closeReader()
  const folder = workFolder()
  const place = await realpath(folder).catch(() => folder)
  await removeTree(place)
  await removeTree(folder)
}

/** The state of the window is the item whose members are JSON texts, one of them called "_persist". */
function readItems(items: Record<string, string>): Pick<ExportedStores, 'reduxState' | 'localStorage'> {
  const found: Pick<ExportedStores, 'reduxState' | 'localStorage'> = {
    reduxState: undefined,
    localStorage: {},
  }
  for (const [key, text] of Object.entries(items)) {
    const value = parseJSONOrText(text)
    if (isRecord(value) && '_persist' in value) found.reduxState = mapValues(value, readSlice)
    else found.localStorage[key] = value
  }
  return found
}

const readSlice = (slice: unknown): unknown => (typeof slice === 'string' ? parseJSONOrText(slice) : slice)

const mapValues = (record: Record<string, unknown>, map: (value: unknown) => unknown) =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]))

interface Portion {
  table: string
  records: string[]
  unreadable: string[]
  failure?: string
}

async function exportTables(
  tab: Tab,
  folder: string,
  onProgress: (share: number) => void,
): Promise<Pick<ExportedStores, 'tables' | 'unreadable' | 'damaged'>> {
  await mkdir(folder, { mode: 0o700 })
  const tables = new ExportedTables(folder)
  const unreadable: string[] = []
  const open = `openTables(${JSON.stringify(LEGACY_TABLES)})`
  const { total, failures } = await tab.evaluate<{ total: number; failures: Record<string, string> }>(
    open,
    PAGE_PATIENCE_MS,
  )
  let done = 0
  for (;;) {
    const portion = await tab.evaluate<Portion | null>('nextPortion()', PAGE_PATIENCE_MS)
    if (!portion) break
    await tables.write(portion.table, portion.records)
    unreadable.push(...portion.unreadable.map((key) => `${portion.table}: ${key}`))
    if (portion.failure) failures[portion.table] = portion.failure
    done += portion.records.length + portion.unreadable.length
    onProgress(done / total)
  }
  await tables.finish()
  const damaged = Object.keys(failures)
  if (damaged.length > 0) logger.warn('Tables of the old window can not be read', failures)
  return { tables, unreadable, damaged }
}
