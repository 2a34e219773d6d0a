import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'

import {
  type BootConfigKey,
  type BootConfigSchema,
  bootConfigSchema,
  DefaultBootConfig,
} from '@shared/data/bootConfig'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { atomicWriteFileSync } from './atomicFiles/atomicWrite'
import { isNodeError } from './fs'
import { loggerService } from './logger'
import { BOOT_CONFIG_PATH } from './paths'

const logger = loggerService.withContext('BootConfig')

/** Below the 500 ms after which the settings page relaunches the program. */
const SAVE_DEBOUNCE_MS = 200

export interface BootConfigLoadError {
  type: 'read_error' | 'parse_error' | 'validation_error'
  message: string
  filePath: string
}

interface Loaded {
  values: BootConfigSchema
  /** Entries of the file that this version doesn't know; they are kept for the version that wrote them. */
  others: Record<string, unknown>
  error?: BootConfigLoadError
}

/** The few settings that are needed before the user data and its database are available. */
class BootConfigService {
  private file = BOOT_CONFIG_PATH
  private loaded: Loaded | undefined
  private saveTimer: NodeJS.Timeout | undefined

  get<Key extends BootConfigKey>(key: Key): BootConfigSchema[Key] {
    return this.current.values[key]
  }

  getAll(): BootConfigSchema {
    return { ...this.current.values }
  }

  /** Sets a value, and writes the file a moment later. Throws for an invalid value. */
  set<Key extends BootConfigKey>(key: Key, value: BootConfigSchema[Key]): void {
    const checked = bootConfigSchema.shape[key].parse(value)
    this.current.values = { ...this.current.values, [key]: checked }
    this.saveTimer ??= setTimeout(() => {
      try {
        this.flush()
      } catch (error) {
        logger.error("The boot configuration can't be written", error)
      }
    }, SAVE_DEBOUNCE_MS)
  }

  /** Writes the file now, and throws if that fails. */
  persist(): void {
    this.forgetScheduledWrite()
    const { values, others } = this.current
    mkdirSync(path.dirname(this.file), { recursive: true, mode: 0o700 })
    const text = JSON.stringify({ ...others, ...values }, null, 2)
    atomicWriteFileSync(this.file, `${text}\n`, { mode: 0o600 })
  }

  /** Performs a scheduled write now. */
  flush(): void {
    if (this.saveTimer) this.persist()
  }

  hasLoadError(): boolean {
    return this.current.error !== undefined
  }

  getLoadError(): BootConfigLoadError | undefined {
    return this.current.error
  }

  /** Continues with the defaults; the file stays as it is until something is set. */
  clearLoadError(): void {
    delete this.current.error
  }

  /** Keeps the valid entries and writes defaults for the others. */
  repair(): void {
    this.persist()
    this.clearLoadError()
  }

  /** Deletes the file, so that the next start finds none. */
  reset(): void {
    this.forgetScheduledWrite()
    rmSync(this.file, { force: true })
    this.loaded = { values: DefaultBootConfig, others: {} }
  }

  /** Reads the file of another home folder from now on; for tests. */
  useFile(file: string): void {
    this.forgetScheduledWrite()
    this.file = file
    this.loaded = undefined
  }

  private get current(): Loaded {
    return (this.loaded ??= load(this.file))
  }

  private forgetScheduledWrite(): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
  }
}

export const bootConfigService = new BootConfigService()

function load(filePath: string): Loaded {
  const failed = (type: BootConfigLoadError['type'], error: unknown): Loaded => ({
    values: DefaultBootConfig,
    others: {},
    error: { type, message: getErrorMessage(error), filePath },
  })
  let text: string
  try {
    text = readFileSync(filePath, 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return { values: DefaultBootConfig, others: {} }
    return failed('read_error', error)
  }
  try {
    const content: unknown = JSON.parse(text)
    if (typeof content !== 'object' || content === null || Array.isArray(content)) {
      throw new TypeError('The file holds no JSON object')
    }
    return sortMembers(content, filePath)
  } catch (error) {
    return failed('parse_error', error)
  }
}

/** Separates the entries of the file. The valid ones are used, even if others are invalid. */
function sortMembers(content: object, filePath: string): Loaded {
  const values: Record<string, unknown> = { ...DefaultBootConfig }
  const others: Record<string, unknown> = {}
  const faults: string[] = []
  for (const [key, value] of Object.entries(content)) {
    if (!Object.hasOwn(bootConfigSchema.shape, key)) {
      others[key] = value
      continue
    }
    const result = bootConfigSchema.shape[key as BootConfigKey].safeParse(value)
    if (result.success) values[key] = result.data
    else faults.push(`${key}: ${result.error.issues.map((issue) => issue.message).join(', ')}`)
  }
  const loaded: Loaded = { values: values as BootConfigSchema, others }
  if (faults.length === 0) return loaded
  return { ...loaded, error: { type: 'validation_error', message: faults.join('; '), filePath } }
}
