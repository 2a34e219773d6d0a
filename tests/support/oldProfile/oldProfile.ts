import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { chromium } from 'playwright-core'

import { findBrowser } from '../../../runtime/browser/findBrowser.ts'
import { writeFiles } from './files.ts'
import { makeTables, type OldProfileSize } from './tables.ts'
import { makeWindowState } from './windowState.ts'

export { OLD, SECRET } from './ids.ts'

/**
 * Fills a folder as the previous generation has left its user data, as far as anybody knows how that looked: "small" has
 * one ordinary record of everything and every odd one, a number adds so many messages.
 */
export async function makeOldProfile(folder: string, size: OldProfileSize = 'small'): Promise<void> {
  mkdirSync(folder, { recursive: true })
  writeFiles(folder, size === 'empty')
  const work = mkdtempSync(path.join(os.tmpdir(), 'old-profile-'))
  try {
    await writeStores(work, size)
    for (const store of ['IndexedDB', 'Local Storage']) {
      cpSync(path.join(work, 'Default', store), path.join(folder, store), { recursive: true })
    }
  } finally {
    rmSync(work, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** Only a browser writes what a browser can read. */
async function writeStores(profile: string, size: OldProfileSize): Promise<void> {
  const file = path.join(profile, 'page.html')
  writeFileSync(file, '<!doctype html>')
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser() ?? undefined,
  })
  try {
    const page = await browser.newPage()
    await page.goto(pathToFileURL(file).href)
    const slices = Object.entries(makeWindowState(size)).map(([name, slice]) => [name, JSON.stringify(slice)])
    const root = JSON.stringify({
      ...Object.fromEntries(slices),
      _persist: '{"version":1,"rehydrated":true}',
    })
    await page.evaluate((state) => {
      localStorage.setItem('state of the window', state)
      localStorage.setItem('something', 'else')
    }, root)
    for (const [table, records] of makeTables(size)) await page.evaluate(addRecords, { table, records })
  } finally {
    await browser.close()
  }
}

/** Runs in the page. The first call for a table makes it. */
async function addRecords({ table, records }: { table: string; records: unknown[] }): Promise<void> {
  const open = (version?: number) =>
    new Promise<IDBDatabase>((resolve, reject) => {
      const request = indexedDB.open('old', version)
      request.onupgradeneeded = () => request.result.createObjectStore(table, { keyPath: 'id' })
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  let database = (await indexedDB.databases()).length > 0 ? await open() : await open(1)
  if (!database.objectStoreNames.contains(table)) {
    const next = database.version + 1
    database.close()
    database = await open(next)
  }
  const transaction = database.transaction(table, 'readwrite')
  for (const record of records) transaction.objectStore(table).put(record)
  await new Promise((resolve, reject) => {
    transaction.oncomplete = resolve
    transaction.onerror = () => reject(transaction.error)
  })
  database.close()
}
