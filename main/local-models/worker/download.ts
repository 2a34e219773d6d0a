import { untilFree } from '../../core/atomicFiles/heldFiles.ts'
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'

import { parse } from 'yaml'
import { z } from 'zod'

import { download, type OnProgress, type Published, STALL_MS } from '../../services/network/download.ts'
import type { ModelFile } from './orders.ts'

// ---- from the hub of models -----------------------------------------------------------------------------------

const hubFiles = z.array(
  z.object({
    path: z.string(),
    oid: z.string(),
    size: z.number(),
    lfs: z.object({ oid: z.string(), size: z.number() }).optional(),
  }),
)

/** Large files are published with their own sum, small ones with that of git. */
const toPublished = ({ oid, size, lfs }: z.infer<typeof hubFiles>[number]): Published =>
  lfs
    ? { size: lfs.size, sum: lfs.oid, createHash: () => createHash('sha256') }
    : { size, sum: oid, createHash: () => createHash('sha1').update(`blob ${size}\0`) }

async function listHubFiles(hub: string, repo: string): Promise<Map<string, Published>> {
  const url = `${hub}/api/models/${repo}/tree/main?recursive=true`
  const response = await fetch(url, { signal: AbortSignal.timeout(STALL_MS) })
  if (!response.ok) throw new Error(`HTTP ${response.status} for ${url}`)
  const files = hubFiles.parse(await response.json())
  return new Map(files.map((file) => [file.path, toPublished(file)]))
}

export async function loadModel(
  { hub, files, ...place }: { hub: string; files: readonly ModelFile[] } & Place,
  onProgress: OnProgress,
): Promise<void> {
  const whole = files.reduce((sum, { weight }) => sum + weight, 0)
  const lists = new Map<string, Map<string, Published>>()
  await replaceFolder(place, async (staging) => {
    let done = 0
    for (const { repo, remoteFile, fileName, weight, isDictionary } of files) {
      const list = lists.get(repo) ?? (await listHubFiles(hub, repo))
      lists.set(repo, list)
      const published = list.get(remoteFile)
      if (!published) throw new Error(`${repo} has no file ${remoteFile}`)
      const file = path.join(staging, fileName)
      await download(`${hub}/${repo}/resolve/main/${remoteFile}`, file, published, (part) =>
        onProgress((done + part * weight) / whole),
      )
      if (isDictionary) await fs.writeFile(file, readDictionary(await fs.readFile(file, 'utf8')))
      done += weight
    }
  })
}

const configuration = z.object({ PostProcess: z.object({ character_dict: z.array(z.string()).min(1) }) })

/** Read as plain words, else the digits would be numbers. */
const readDictionary = (yaml: string): string =>
  configuration.parse(parse(yaml, { schema: 'failsafe' })).PostProcess.character_dict.join('\n')

export interface Place {
  folder: string
  staging: string
}

/** The folder is there when everything in it is whole, and not before. */
export async function replaceFolder(
  { folder, staging }: Place,
  fill: (staging: string) => Promise<void>,
): Promise<void> {
  await fs.rm(staging, { recursive: true, force: true })
  try {
    await fs.mkdir(staging, { recursive: true })
    await fill(staging)
    await fs.rm(folder, { recursive: true, force: true, maxRetries: 3 })
    await untilFree(() => fs.rename(staging, folder))
  } finally {
    await fs.rm(staging, { recursive: true, force: true, maxRetries: 3 })
  }
}
