import { globSync } from 'node:fs'

import { runnerImport } from 'vite'

import type { Benchmark } from '../tests/bench/types.ts'
import { buildAll } from './build.ts'
import { requireBrowser } from './requireBrowser.ts'

/** Prints the figures that we promise. `npm run bench -- data` measures only the files whose name holds "data". */
const wanted = process.argv[2] ?? ''
const files = globSync('tests/bench/*.ts').filter(
  (file) => !file.endsWith('types.ts') && file.includes(wanted),
)

requireBrowser()
await buildAll()

let misses = 0
for (const file of files.toSorted()) {
  const { module } = await runnerImport<{ benchmarks: Benchmark[] }>(`./${file}`, {
    resolve: { tsconfigPaths: true },
    logLevel: 'warn',
  })
  for (const { name, unit, target, run } of module.benchmarks) {
    const measured = await run()
    const kept = measured <= target
    if (!kept) misses += 1
    const figures = `${measured.toFixed(measured < 10 ? 2 : 0)} ${unit}`.padStart(12)
    console.log(`${kept ? '✓' : '✗'} ${figures}  (at most ${target} ${unit})  ${name}`)
  }
}
process.exit(misses > 0 ? 1 : 0)
