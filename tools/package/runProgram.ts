import { spawnSync } from 'node:child_process'

/** By which packages of Debian the programs come that packing needs. */
const DEBIAN_PACKAGES: Record<string, string> = {
  zstd: 'zstd',
  makensis: 'nsis',
  osslsigncode: 'osslsigncode',
  xorriso: 'xorriso',
}

/** Says what to install when one is missing, before an hour of work ends with it. */
export function requirePrograms(programs: readonly string[]): void {
  const missing = programs.filter((program) => spawnSync(program, ['--version']).error)
  if (missing.length === 0) return
  const packages = missing.map((program) => DEBIAN_PACKAGES[program] ?? program)
  console.error(
    `Packing needs ${missing.join(', ')}. On Debian and Ubuntu: sudo apt-get install ${packages.join(' ')}`,
  )
  process.exit(1)
}

export function runProgram(program: string, args: readonly string[], cwd?: string): void {
  const { error, status } = spawnSync(program, args, { cwd, stdio: ['ignore', 'ignore', 'inherit'] })
  if (error || status !== 0) throw error ?? new Error(`${program} ended with code ${status}`)
}
