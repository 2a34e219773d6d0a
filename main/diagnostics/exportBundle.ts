import { randomUUID } from 'node:crypto'
import { mkdtemp, realpath, rename, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

import { app, type AppWindow, dialogs } from '@runtime'

import type { HandlersOf } from '@shared/ipc/define'
import { diagnosticsErrorCodes, type DiagnosticsRange, type diagnosticsRoutes } from '@shared/ipc/diagnostics'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { untilFree } from '../core/atomicFiles/heldFiles'
import { isNodeError, isPathInside } from '../core/fs'
import { loggerService } from '../core/logger'
import { runInThread } from '../files/archive/archiveThread'
import { openReadableFileSnapshot } from '../files/fileSnapshot'
import { callingWindow } from '../services/windows/callingWindow'
import type { TimeRange } from './lines'
import {
  type Candidate,
  collectCrashDumpInventory,
  discoverLogs,
  discoverTraces,
  selectSourceCandidates,
  stageSourceCandidate,
  type Warning,
} from './sources'

const logger = loggerService.withContext('Diagnostics')

const HOUR_MS = 60 * 60_000
const SPANS: Record<DiagnosticsRange, number> = {
  hour: HOUR_MS,
  day: 24 * HOUR_MS,
  week: 7 * 24 * HOUR_MS,
  month: 30 * 24 * HOUR_MS,
}
/** Before it is packed: small enough for a mail afterwards. */
const LIMIT_BYTES = 100 * 1024 * 1024

export const diagnosticsHandlers: HandlersOf<typeof diagnosticsRoutes> = {
  async 'diagnostics.bundle.inspect'({ range }) {
    const span = toTimeRange(range)
    const sum = (candidates: Candidate[]) => ({
      files: candidates.length,
      bytes: candidates.reduce((bytes, { eligibleBytes }) => bytes + eligibleBytes, 0),
    })
    const warnings = new Set<Warning>()
    return {
      logs: sum(await discoverLogs(span, warnings)),
      traces: sum(await discoverTraces(span, warnings)),
    }
  },
  async 'diagnostics.bundle.export'(choice, context) {
    const result = await exportBundle(choice, callingWindow(context).window)
    if (result.status !== 'saved') return result
    const { bundleId, filePath } = result
    return { status: 'saved', bundleId, fileName: path.basename(filePath) }
  },
}

interface BundleChoice {
  includeLogs: boolean
  includeTraces: boolean
  range: DiagnosticsRange
}

let isBusy = false

/** One archive with what helps to find a fault. Secrets are taken out where logs and traces are written. */
export async function exportBundle(choice: BundleChoice, parent?: AppWindow) {
  if (isBusy) return { status: 'busy' as const }
  isBusy = true
  try {
    const bundleId = randomUUID()
    const { filePath } = await dialogs.showSaveDialog(
      {
        defaultPath: path.join(
          application.getPath('sys.downloads'),
          `zentri-studio-diagnostics-${bundleId.slice(0, 8)}.zip`,
        ),
        filters: [{ name: 'ZIP', extensions: ['zip'] }],
      },
      parent,
    )
    if (!filePath) return { status: 'canceled' as const }
    await assertDestinationOutsideSources(filePath)
    await writeBundle(filePath, bundleId, choice)
    return { status: 'saved' as const, bundleId, filePath }
  } finally {
    isBusy = false
  }
}

async function writeBundle(destination: string, bundleId: string, choice: BundleChoice): Promise<void> {
  const before = await probeDestination(destination)
  const range = toTimeRange(choice.range)
  const warnings = new Set<Warning>()
  const candidates = [
    ...(choice.includeLogs ? await discoverLogs(range, warnings) : []),
    ...(choice.includeTraces ? await discoverTraces(range, warnings) : []),
  ]
  const folder = await mkdtemp(path.join(os.tmpdir(), 'zentri-studio-diagnostics-'))
  try {
    const sources: { name: string; place: string }[] = []
    for (const candidate of selectSourceCandidates(candidates, LIMIT_BYTES)) {
      const place = path.join(folder, String(sources.length))
      try {
        await stageSourceCandidate(candidate, range, place)
        sources.push({ name: candidate.archiveName, place })
      } catch (error) {
        warnings.add('source_changed')
        logger.warn('A diagnostic source is left out', { sourcePath: candidate.sourcePath }, error)
      }
    }
    const included = sources.map(({ name }) => name)
    const manifest = {
      bundleId,
      createdAt: new Date().toISOString(),
      range,
      system: collectDiagnosticSystemInfo(warnings),
      crashDumps: await collectCrashDumpInventory(range, warnings),
      included,
      omitted: candidates.map(({ archiveName }) => archiveName).filter((name) => !included.includes(name)),
      warnings: [...warnings],
    }
    const place = path.join(folder, 'diagnostics.json')
    await writeFile(place, JSON.stringify(manifest, null, 2))
    await writeBundleZip(destination, before, place, sources)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const toTimeRange = (range: DiagnosticsRange, now = Date.now()): TimeRange => ({
  fromMs: now - SPANS[range],
  toMs: now,
})

function collectDiagnosticSystemInfo(warnings: Set<Warning>) {
  const read = <Value>(value: () => Value): Value | undefined => {
    try {
      return value()
    } catch (error) {
      warnings.add('system_info_incomplete')
      logger.warn('A fact about the system can not be read', error)
      return undefined
    }
  }
  return {
    application: read(() => ({ isPackaged: app.isPackaged, name: app.name, version: app.version })),
    operatingSystem: {
      arch: process.arch,
      locale: read(() => app.getLocale()) ?? 'unknown',
      platform: process.platform,
      release: read(() => os.release()) ?? 'unknown',
      timezone: read(() => Intl.DateTimeFormat().resolvedOptions().timeZone),
    },
    runtime: { node: process.versions.node, v8: process.versions.v8 },
  }
}

// ---- the archive ------------------------------------------------------------------------------------------------

/** Nothing is at the destination before all of it can be. */
export async function writeBundleZip(
  destination: string,
  expected: string,
  /** Where it is now. */
  manifest: string,
  sources: readonly { name: string; place: string }[],
): Promise<void> {
  const staged = path.join(path.dirname(destination), `.zentri-studio-diagnostics-${randomUUID()}.tmp`)
  try {
    const input = { output: staged, entries: [{ name: 'diagnostics.json', place: manifest }, ...sources] }
    await runInThread({ task: 'pack', input })
    if ((await probeDestination(destination)) !== expected) {
      throw new Error('Diagnostic bundle destination changed before it could be written')
    }
    await untilFree(() => rename(staged, destination))
  } finally {
    await rm(staged, { force: true }).catch((error: NodeJS.ErrnoException) =>
      logger.warn('Failed to clean diagnostic bundle staging archive', error.code ?? 'UNKNOWN'),
    )
  }
}

/** Tells whether somebody has changed it meanwhile. */
export async function probeDestination(destination: string): Promise<string> {
  try {
    const snapshot = await openReadableFileSnapshot(destination)
    await snapshot.close()
    const { dev, ino, modifiedAt, size } = snapshot
    return [dev, ino, modifiedAt, size].join(' ')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return 'missing'
    throw error
  }
}

/** The next report would hold this one. */
async function assertDestinationOutsideSources(destination: string): Promise<void> {
  const target = path.join(
    await resolveThroughExistingAncestor(path.dirname(destination)),
    path.basename(destination),
  )
  for (const key of ['app.logs', 'app.crash_dumps', 'feature.trace'] as const) {
    if (!isPathInside(target, await resolveThroughExistingAncestor(application.getPath(key)))) continue
    throw new IpcError(
      diagnosticsErrorCodes.DESTINATION_INSIDE_SOURCE,
      'Diagnostic bundle destination cannot be inside a diagnostic source directory',
    )
  }
}

async function resolveThroughExistingAncestor(target: string): Promise<string> {
  try {
    return await realpath(target)
  } catch (error) {
    const parent = path.dirname(target)
    if (!isNodeError(error, 'ENOENT') || parent === target) throw error
    return path.join(await resolveThroughExistingAncestor(parent), path.basename(target))
  }
}
