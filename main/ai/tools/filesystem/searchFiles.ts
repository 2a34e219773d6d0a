import { createInterface } from 'node:readline'

import { getRipgrepBinaryPath } from '../../../files/listing/ripgrep'
import { getBinaryExecutionEnv } from '../../../services/environment/binaries'
import { crossPlatformSpawn } from '../../../services/environment/spawn'

const SEARCH_LIMIT_MS = 30_000
const MAX_ERROR_CHARS = 2000

/** Runs ripgrep and hands over each line, until enough is found, nobody waits any more or it takes too long. */
export async function searchFiles(
  directory: string,
  args: readonly string[],
  take: (line: string) => Promise<'enough' | 'more'>,
  signal?: AbortSignal,
): Promise<{ isCut: boolean; errors: string }> {
  const program = await getRipgrepBinaryPath()
  signal?.throwIfAborted()
  const child = crossPlatformSpawn(program, ['--no-config', ...args, '--', directory], {
    // Patterns with a slash count from here.
    cwd: directory,
    env: { ...process.env, ...getBinaryExecutionEnv() },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const end = () => void child.kill('SIGKILL')
  const timer = setTimeout(end, SEARCH_LIMIT_MS)
  signal?.addEventListener('abort', end, { once: true })
  const closed = new Promise<void>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', () => resolve())
  })
  let errors = ''
  child.stderr!.on('data', (bytes: Buffer) => {
    if (errors.length < MAX_ERROR_CHARS) errors += bytes.toString()
  })
  try {
    for await (const line of createInterface({ input: child.stdout! })) {
      if ((await take(line)) === 'more') continue
      end()
      break
    }
    await closed
    signal?.throwIfAborted()
    return { isCut: child.signalCode !== null, errors: errors.trim() }
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', end)
    end()
  }
}
