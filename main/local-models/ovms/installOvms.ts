import { untilFree } from '../../core/atomicFiles/heldFiles.ts'
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'

import { openPromise } from 'yauzl'
import { z } from 'zod'

import { DamagedDownload, download } from '../../services/network/download.ts'

/** Installs the newest OpenVINO Model Server into the folder given. The exit code says what went wrong. */
const CODES = {
  download: 101,
  damaged: 102,
  unpack: 103,
  folder: 104,
  incomplete: 105,
  start: 106,
  running: 110,
} as const

const RELEASE =
  process.env.OVMS_RELEASE_URL ?? 'https://api.github.com/repos/openvinotoolkit/model_server/releases/latest'

/** The server's own settings of the environment, then the server with the models that the application knows. */
const RUN = `@echo off\r
cd /d "%~dp0"\r
call "%~dp0setupvars.bat"\r
"%~dp0ovms.exe" --rest_port 8000 --config_path "%~dp0models\\config.json"\r
`

const releaseSchema = z.object({
  assets: z.array(
    z.object({ name: z.string(), browser_download_url: z.string(), digest: z.string().nullish() }),
  ),
})

const folder = process.argv[2]!
const staging = `${folder}.installing`

const rename = (from: string, to: string): Promise<void> => untilFree(() => fs.rename(from, to))

/** Ends the script with the code of the step that fails. */
async function step<Result>(failure: keyof typeof CODES, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    await new Promise((written) => process.stderr.write((error as Error).stack!, written))
    await fs.rm(staging, { recursive: true, force: true, maxRetries: 5 })
    process.exit(CODES[error instanceof DamagedDownload ? 'damaged' : failure])
  }
}

await step('folder', async () => {
  await fs.rm(staging, { recursive: true, force: true, maxRetries: 5 })
  await fs.mkdir(staging, { recursive: true })
})
const asset = await step('download', async () => {
  const response = await fetch(RELEASE, { signal: AbortSignal.timeout(60_000) })
  if (!response.ok) throw new Error(`HTTP ${response.status} for ${RELEASE}`)
  const { assets } = releaseSchema.parse(await response.json())
  const found = assets.find(({ name }) => /^ovms_windows.*python_on\.zip$/.test(name))
  if (!found) throw new Error('The release has no build for Windows')
  return found
})
const sum = await step('damaged', async () => {
  const found = /^sha256:([\da-f]{64})$/.exec(asset.digest ?? '')?.[1]
  if (!found) throw new Error('The release publishes no sum')
  return found
})
const archive = path.join(staging, 'ovms.zip')
await step('download', () =>
  download(asset.browser_download_url, archive, { sum, createHash: () => createHash('sha256') }, () => {}),
)
await step('unpack', async () => {
  const zip = await openPromise(archive, { autoClose: false })
  try {
    // The library refuses names that lead out of the folder.
    for await (const entry of zip.eachEntry()) {
      const target = path.join(staging, entry.fileName)
      await fs.mkdir(entry.fileName.endsWith('/') ? target : path.dirname(target), { recursive: true })
      if (entry.fileName.endsWith('/')) continue
      await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(target, { mode: 0o755 }))
    }
  } finally {
    zip.close()
  }
})
const unpacked = path.join(staging, 'ovms')
const server = path.join(unpacked, 'ovms.exe')
await step('incomplete', async () => {
  for (const name of ['ovms.exe', 'setupvars.bat', 'python']) await fs.access(path.join(unpacked, name))
  // Under a name of its own, a download can be told from the server.
  await fs.copyFile(server, path.join(unpacked, 'ovdnd.exe'))
  await fs.writeFile(path.join(unpacked, 'run.bat'), RUN)
})
await step('start', () => promisify(execFile)(server, ['--version'], { cwd: unpacked, windowsHide: true }))
await step('running', async () => {
  const models = path.join(folder, 'models')
  // Windows moves no folder whose program runs.
  if (existsSync(folder)) await rename(folder, `${staging}.old`)
  if (existsSync(path.join(`${staging}.old`, 'models')))
    await rename(path.join(`${staging}.old`, 'models'), path.join(unpacked, 'models'))
  await rename(unpacked, folder)
  await fs.mkdir(models, { recursive: true })
})
await fs.rm(`${staging}.old`, { recursive: true, force: true, maxRetries: 5 })
await fs.rm(staging, { recursive: true, force: true, maxRetries: 5 })
