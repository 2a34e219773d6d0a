import { pathToFileURL } from 'node:url'

import type { Benchmark } from '../tests/bench/types.ts'

/** Runs one built file of benchmarks and prints its figures; ends with 1 when one is missed. */
const { benchmarks } = (await import(pathToFileURL(process.argv[2]!).href)) as { benchmarks: Benchmark[] }

let misses = 0
for (const { name, unit, target, run } of benchmarks) {
  const measured = await run()
  const kept = measured <= target
  if (!kept) misses += 1
  const figure = `${measured.toFixed(measured < 10 ? 2 : 0)} ${unit}`.padStart(12)
  console.log(`${kept ? '✓' : '✗'} ${figure}  (at most ${target} ${unit})  ${name}`)
}
process.exit(misses > 0 ? 1 : 0)
