import { spawnSync } from 'node:child_process'

import { requireTestPrograms } from './requireTestPrograms.ts'

/** Proves the whole tree: types, lint, format, texts, unit and page tests, then the built program. */
const steps: [name: string, command: string][] = [
  ['types (main process)', 'tsc -p tsconfig.node.json'],
  ['types (pages)', 'tsc -p tsconfig.web.json'],
  ['lint', 'oxlint --type-aware --deny-warnings'],
  ['format', 'oxfmt --check'],
  ['texts', 'node tools/checkTexts.ts'],
  ['build', 'node tools/build.ts'],
  ['tests', 'node tools/runTests.ts vitest.config.ts vitest.e2e.config.ts'],
]

requireTestPrograms()
const started = performance.now()
for (const [name, command] of steps) {
  console.log(`\n── ${name}`)
  const begun = performance.now()
  // The tools are scripts on Windows, which only a shell runs.
  const { status } = spawnSync(command, { stdio: 'inherit', shell: true })
  if (status !== 0) {
    console.error(`\n${name}: failed`)
    process.exit(1)
  }
  console.log(`   ${((performance.now() - begun) / 1000).toFixed(1)} s`)
}
console.log(`\nAll good after ${((performance.now() - started) / 1000).toFixed(0)} s.`)
