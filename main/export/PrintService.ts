import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { app, type AppWindow, dialogs } from '@runtime'

import { sanitizeFilename, toFileTitle } from '@shared/data/file'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { t } from '../core/i18n'
import { loggerService } from '../core/logger'
import { WindowType } from '../services/windows/windowTypes'
import { makePrintableHtml } from './makeDocument'
import type { PrintablePayload } from './printableHtml'
import { buildRendererReadyScript, PRINT_RENDER_READY_TIMEOUT_MS } from './rendererReady'

const logger = loggerService.withContext('PrintService')

/** All texts are printed in one browser's profile. */
const PROFILE = 'print'
const profiles = new KeyedMutex()

/** Asks where to put the PDF, and writes it there; false when the user wants none after all. */
export async function exportToPdf(payload: PrintablePayload, window?: AppWindow): Promise<boolean> {
  const { filePath } = await dialogs.showSaveDialog(
    {
      title: t('dialog.save_as_pdf'),
      defaultPath: sanitizeFilename(toFileTitle(payload.title.trim())) || 'Untitled',
      filters: [{ name: t('dialog.pdf_files'), extensions: ['pdf'] }],
    },
    window,
  )
  if (!filePath) return false
  try {
    const pdf = await profiles.runExclusive(PROFILE, () => renderPdf(payload))
    await atomicWriteFile(filePath, pdf)
    return true
  } catch (error) {
    logger.error('Failed to export printable document to PDF', error)
    throw error
  }
}

/** In a browser without a window: nothing shows, and a long text holds up no window of ours. */
async function renderPdf(payload: PrintablePayload): Promise<Buffer> {
  return withPage(payload, async (address) => {
    const browser = await app.openTabBrowser({
      partition: PROFILE,
      isPrivate: true,
      isHeadless: true,
      isPublicOnly: true,
      trustsNames: true,
    })
    try {
      const tab = await browser.openTab()
      await tab.load(address, PRINT_RENDER_READY_TIMEOUT_MS)
      await tab.evaluate(buildRendererReadyScript(), 2 * PRINT_RENDER_READY_TIMEOUT_MS)
      return await tab.printToPdf()
    } finally {
      await browser.close()
    }
  })
}

/** Shows the page with the browser's own dialog for printing, and resolves when that is closed. */
export async function print(payload: PrintablePayload): Promise<void> {
  try {
    await withPage(payload, async (address) => {
      const { windowId, window } = await openPrintWindow(address)
      try {
        window.show()
        await window.page.executeScript('print()')
      } finally {
        application.get('WindowManager').close(windowId)
      }
    })
  } catch (error) {
    logger.error('Failed to print printable document', error)
    throw error
  }
}

async function openPrintWindow(address: string): Promise<{ windowId: string; window: AppWindow }> {
  const windows = application.get('WindowManager')
  const windowId = windows.open(WindowType.Print)
  try {
    const window = windows.getWindow(windowId)
    if (!window) throw new Error('Print window not found')
    await window.page.loadURL(address)
    await window.page.executeScript(buildRendererReadyScript())
    return { windowId, window }
  } catch (error) {
    windows.close(windowId)
    throw error
  }
}

/** Only a page that is a file itself may show pictures of this computer. */
async function withPage<T>(payload: PrintablePayload, act: (address: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(path.join(application.getPath('app.temp'), 'print-'))
  try {
    const file = path.join(folder, 'page.html')
    await writeFile(file, await makePrintableHtml(payload), { mode: 0o600 })
    return await act(pathToFileURL(file).href)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
