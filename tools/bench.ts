import { globSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { build } from 'vite'

import type { Benchmark } from '../tests/bench/types.ts'
import { buildAll } from './build.ts'
import { requireBrowser } from './requireBrowser.ts'

/** Prints the figures that we promise. `npm run bench -- data` measures only the files whose name holds "data". */
const wanted = process.argv[2] ?? ''
const outDir = path.resolve('dist/bench')
const names = globSync('tests/bench/*.ts')
  .map((file) => path.basename(file, '.ts'))
  .filter((name) => name !== 'types' && name.includes(wanted))
  .toSorted()

requireBrowser()
await buildAll()
await build({
  configFile: 'vite.main.config.ts',
  logLevel: 'warn',
  // It finds its own files beside it.
  ssr: { external: ['playwright-core'] },
  build: {
    outDir,
    rolldownOptions: {
      input: Object.fromEntries(names.map((name) => [name, path.resolve(`tests/bench/${name}.ts`)])),
    },
  },
})

let misses = 0
for (const name of names) {
  const module = (await import(pathToFileURL(path.join(outDir, `${name}.js`)).href)) as {
    benchmarks: Benchmark[]
  }
  for (const { name: title, unit, target, run } of module.benchmarks) {
    const measured = await run()
    const kept = measured <= target
    if (!kept) misses += 1
    const figure = `${measured.toFixed(measured < 10 ? 2 : 0)} ${unit}`.padStart(12)
    console.log(`${kept ? '✓' : '✗'} ${figure}  (at most ${target} ${unit})  ${title}`)
  }
}
process.exit(misses > 0 ? 1 : 0)
