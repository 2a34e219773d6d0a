import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'

import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import { z } from 'zod'

import { KeyedMutex } from '@shared/utils/keyedMutex'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { openSecret, sealSecret } from '../../data/db/secrets'

const logger = loggerService.withContext('Mcp:OAuthStorage')

const PLACE = 'mcp_oauth.sign_in'

const object = z.record(z.string(), z.unknown())
const OAuthStorageSchema = z.looseObject({
  lastUpdated: z.number(),
  tokens: object.optional(),
  clientInfo: object.optional(),
})

interface Fields {
  tokens?: OAuthTokens
  /** How the sign-in service knows this program. */
  clientInfo?: OAuthClientInformationMixed
}

/** What a sign-in to a remote server has brought, sealed in a file that its owner alone can read. */
export class JsonFileStorage {
  private data: Fields | undefined
  private readonly writes = new KeyedMutex()

  constructor(private readonly file: string) {}

  async read(): Promise<Fields> {
    return (this.data ??= await readFields(this.file))
  }

  async write(changes: Fields): Promise<void> {
    this.data = { ...(await this.read()), ...changes }
    await this.writes.runExclusive(this.file, () => this.save())
  }

  /** Nobody is signed in any more. */
  async clear(): Promise<void> {
    this.data = {}
    await this.writes.runExclusive(this.file, () => fs.rm(this.file, { force: true }))
  }

  private async save(): Promise<void> {
    const content = { lastUpdated: Date.now(), ...this.data }
    await atomicWriteFile(this.file, sealSecret(JSON.stringify(content), PLACE), { mode: 0o600 })
  }
}

async function readFields(file: string): Promise<Fields> {
  try {
    // Earlier versions wrote it in the clear, and that is read as it stands.
    const text = openSecret(await fs.readFile(file, 'utf8'), PLACE) ?? '{}'
    return OAuthStorageSchema.parse(JSON.parse(text)) as Fields
  } catch (error) {
    // A damaged file must not keep the person from signing in again.
    if (!isNodeError(error, 'ENOENT')) logger.warn('A sign-in can not be read and is forgotten', { file })
    return {}
  }
}

const storages = new Map<string, JsonFileStorage>()

/** Servers of the same address have their sign-in in common. */
export function findStorage(baseUrl: string): JsonFileStorage {
  const hash = createHash('md5').update(baseUrl).digest('hex')
  const file = application.getPath('feature.mcp.oauth', `${hash}_oauth.json`)
  const known = storages.get(file) ?? new JsonFileStorage(file)
  storages.set(file, known)
  return known
}
