import { spawn } from 'node:child_process'
import path from 'node:path'

import { build } from 'vite'

const CONFIG = path.resolve(import.meta.dirname, '../../vite.main.config.ts')

/** Bundles a source as those of the main process are, for a process of its own that a test may kill; answers the script. */
export async function bundleProgram(source: string, outDir: string): Promise<string> {
  await build({
    configFile: CONFIG,
    logLevel: 'error',
    build: { outDir, sourcemap: false, rolldownOptions: { input: source } },
  })
  return path.join(outDir, `${path.parse(source).name}.js`)
}

/** What it prints is for the test, its errors are for the reader. */
export const startProgram = (script: string, ...args: string[]) =>
  spawn(process.execPath, [script, ...args], { stdio: ['ignore', 'pipe', 'inherit'] })
