import { spawn } from 'node:child_process'
import fs from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'

import { application } from '../core/application'
import { untilFree } from '../core/atomicFiles/heldFiles'
import { loggerService } from '../core/logger'
import { isMac, isWin } from '../core/platform'
import { exists } from '../files/fileOperations'
import { getBinaryName } from '../services/environment/binaries'
import { endTree } from '../services/environment/endTree'
import { findCommandInShellEnv } from '../services/environment/executables'
import { getRawShellEnv } from '../services/environment/shellEnvironment'
import { signalGroup } from '../services/environment/signalGroup'
import { getProxyEnvironment } from '../services/network/proxy/environment'
import { getIsolatedEnv } from './isolatedEnvironment'

const logger = loggerService.withContext('BinaryManager')

const MISE_COMMAND_TIMEOUT_MS = 30_000

/** The program that installs the others. It is looked for, and unpacked, when it is first needed. */
export class Mise {
  private program: Promise<string | undefined> | undefined

  constructor(private readonly signal: AbortSignal) {}

  find(): Promise<string | undefined> {
    this.program ??= findMise()
    return this.program
  }

  async run(args: readonly string[], timeoutMs = MISE_COMMAND_TIMEOUT_MS): Promise<string> {
    const program = await this.find()
    if (!program) throw new Error('mise binary not available')
    const env = { ...(await getIsolatedEnv(program)), ...getProxyEnvironment() }
    // The folder for temporary files belongs to everybody, and mise reads settings where it runs.
    const cwd = application.getPath('feature.binary.data')
    const child = spawn(program, args, {
      cwd,
      env,
      // With all that it has started, such as npm, it forms a group that can be ended as one.
      detached: !isWin,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const end = () => {
      if (!child.pid) return
      if (isWin) endTree(child.pid).catch(() => child.kill())
      else signalGroup(child.pid, 'SIGKILL')
    }
    let isLate = false
    const timer = setTimeout(() => {
      isLate = true
      end()
    }, timeoutMs)
    this.signal.addEventListener('abort', end)
    try {
      const ended = new Promise<number | null>((resolve, reject) => {
        child.once('error', reject)
        child.once('close', resolve)
      })
      const [stdout, stderr, code] = await Promise.all([buffer(child.stdout), buffer(child.stderr), ended])
      if (code === 0) return stdout.toString()
      throw new Error(describeFailure(args[0]!, timeoutMs, isLate, stderr.toString().trim()))
    } finally {
      clearTimeout(timer)
      this.signal.removeEventListener('abort', end)
    }
  }

  async readJson(args: readonly string[]): Promise<unknown> {
    return JSON.parse(await this.run(args))
  }
}

/** Pages show the first line, and all of it when asked. */
function describeFailure(command: string, timeoutMs: number, isLate: boolean, said: string): string {
  const [, reason = `mise ${command} failed`] = /^mise ERROR (.+)$/m.exec(said) ?? []
  const what = isLate
    ? `mise ${command} timed out after ${Math.round(timeoutMs / 1000)}s — a slow network or a runtime download can exceed the budget; retry or configure a mirror in install settings`
    : reason
  return said ? `${what}\n${said}` : what
}

// ---- where it is ----------------------------------------------------------------------------------------------

async function findMise(): Promise<string | undefined> {
  const program =
    (await unpackShipped()) ?? (await findCommandInShellEnv(getBinaryName('mise'), await getRawShellEnv()))
  if (program) logger.info('mise binary found', { path: program })
  else logger.warn('mise binary not found, binary management disabled')
  return program
}

/**
 * A copy that stays where it is when the application is updated or moved: all installed tools are links to it. Not
 * every system has one that ships with the application.
 */
async function unpackShipped(): Promise<string | undefined> {
  const folder = application.getPath('zentri.bin')
  const target = path.join(folder, getBinaryName('mise'))
  const marker = path.join(folder, '.mise-version')
  const existing = async () => ((await exists(target)) ? target : undefined)
  const system = isWin ? 'windows' : isMac ? 'macos' : 'linux'
  try {
    const { resolve } = createRequire(import.meta.url)
    const manifest = resolve(`@jdxcode/mise-${system}-${process.arch}/package.json`)
    const { version } = JSON.parse(await fs.readFile(manifest, 'utf8')) as { version: string }
    if ((await existing()) && (await fs.readFile(marker, 'utf8').catch(() => '')) === version) return target
    await fs.mkdir(folder, { recursive: true })
    const temporary = `${target}.tmp-${process.pid}`
    const shipped = path.join(path.dirname(manifest), 'bin', getBinaryName('mise'))
    // It is large. A second name for the same file costs nothing, where the disk and the system allow it.
    await fs.link(shipped, temporary).catch(() => fs.copyFile(shipped, temporary))
    await untilFree(() => fs.rename(temporary, target))
    await fs.writeFile(marker, version)
    logger.info('Extracted bundled mise', { folder, version })
    return target
  } catch (error) {
    logger.warn('Failed to extract bundled mise', error)
    return existing()
  }
}
