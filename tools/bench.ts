import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import path from 'node:path'

import { build } from 'vite'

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
      // All at one depth: some find the program from where they lie.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
})

// Each file in a process of its own: what one has started would be in the way of the next.
const measure = path.join(import.meta.dirname, 'measure.ts')
const missed = names.filter((name) => {
  const program = path.join(outDir, `${name}.js`)
  return (
    spawnSync(process.execPath, [...process.execArgv, measure, program], { stdio: 'inherit' }).status !== 0
  )
})
process.exit(missed.length > 0 ? 1 : 0)
