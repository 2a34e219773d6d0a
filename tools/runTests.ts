import { createVitest, type TestRunResult } from 'vitest/node'

/**
 * Runs the tests of these configurations, one after the other: `node tools/runTests.ts CONFIG…`. The files in which
 * something failed run once more, in new processes. Only what fails again fails the run. The end names all others that
 * did not simply pass: each is a fault to be found, in the program first.
 */
// As Vitest's own command does; Vite would take them for development.
process.env.NODE_ENV = 'test'
process.env['PATIENCE'] ||= '60'

let failed: Test[] = []
const steadied: Test[] = []
const skipped: Test[] = []
for (const config of process.argv.slice(2)) {
  console.log(`\n── ${config}`)
  const first = await runFiles(config, [])
  skipped.push(...first.skipped)
  if (first.failed.length === 0) continue
  const files = [...new Set(first.failed.map(({ file }) => file))]
  console.log(`\n── once more: ${files.join(', ')}`)
  // An error that belongs to no file makes all of them run again.
  const { passed } = await runFiles(config, files.includes('') ? [] : files)
  const isSteady = (test: Test) => passed.has(nameOf(test))
  steadied.push(...first.failed.filter(isSteady))
  failed = first.failed.filter((test) => !isSteady(test))
  if (failed.length > 0) break
}
tell('Skipped', skipped)
tell('Passed only when tried again', steadied)
tell('Failed', failed)
process.exit(failed.length > 0 ? 1 : 0)

interface Test {
  /** Nothing for an error that belongs to no file. */
  file: string
  /** Nothing for what failed outside of the tests of the file. */
  test?: string
}

interface Results {
  failed: Test[]
  skipped: Test[]
  passed: Set<string>
}

async function runFiles(config: string, files: string[]): Promise<Results> {
  const vitest = await createVitest({ watch: false, config })
  try {
    return resultsOf(await vitest.start(files))
  } catch (error) {
    console.error(error) // No test ran: the browser didn't start, for example.
    return { failed: [{ file: '' }], skipped: [], passed: new Set() }
  } finally {
    await vitest.close()
  }
}

function resultsOf({ testModules, unhandledErrors }: TestRunResult): Results {
  const failed: Test[] = unhandledErrors.map((error) => {
    const { VITEST_TEST_PATH, cause } = error as { VITEST_TEST_PATH?: string; cause?: { message?: string } }
    // A process that dies names its file only in its last words.
    const path = VITEST_TEST_PATH ?? / while running test file (.+)$/.exec(cause?.message ?? '')?.[1]
    return { file: testModules.find(({ moduleId }) => moduleId === path)?.relativeModuleId ?? '' }
  })
  const skipped: Test[] = []
  const passed = new Set(failed.length > 0 ? [] : [nameOf({ file: '' })])
  for (const module of testModules) {
    const file = module.relativeModuleId
    const suites = [module, ...module.children.allSuites()]
    if (suites.some((suite) => suite.errors().length > 0)) failed.push({ file })
    else if (!failed.some((one) => one.file === file)) passed.add(nameOf({ file }))
    for (const testCase of module.children.allTests()) {
      const test = testCase.fullName
      const { state } = testCase.result()
      if (state === 'failed') failed.push({ file, test })
      if (state === 'skipped') skipped.push({ file, test })
      if (state === 'passed') passed.add(nameOf({ file, test }))
    }
  }
  return { failed, skipped, passed }
}

function nameOf({ file, test }: Test): string {
  return [file || 'an error outside of all tests', test].filter(Boolean).join(' > ')
}

function tell(title: string, tests: Test[]): void {
  if (tests.length > 0) console.log([`\n${title}:`, ...new Set(tests.map(nameOf))].join('\n  '))
}
