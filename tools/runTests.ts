import { createVitest, type TestRunResult } from 'vitest/node'

/**
 * Runs the tests of these configurations, one after the other: `node tools/runTests.ts CONFIG…`. In CI the files in
 * which something failed run up to twice more, in new processes. Only what never passed fails the run; the end
 * names the others.
 */
const TRIES = process.env.CI ? 3 : 1
// As Vitest's own command does; Vite would take them for development.
process.env.NODE_ENV = 'test'

let failed: Failed[] = []
const steadied: Failed[] = []
for (const config of process.argv.slice(2)) {
  console.log(`\n── ${config}`)
  let tried = await runFiles(config, [])
  const atFirst = tried.failed
  failed = atFirst
  for (let tries = 1; failed.length > 0 && tries < TRIES; tries++) {
    const files = [...new Set(failed.map(({ file }) => file))]
    console.log(`\n── once more: ${files.join(', ')}`)
    // An error that belongs to no file makes all of them run again.
    tried = await runFiles(config, files.includes('') ? [] : files)
    failed = failed.filter((test) => !tried.passed.has(nameOf(test)))
  }
  steadied.push(...atFirst.filter((test) => !failed.includes(test)))
  if (failed.length > 0) break
}
tell('Failed', failed)
tell('Passed only when tried again', steadied)
process.exit(failed.length > 0 ? 1 : 0)

interface Failed {
  /** Nothing for an error that belongs to no file. */
  file: string
  /** Nothing for what failed outside of the tests of the file. */
  test?: string
}

interface Results {
  failed: Failed[]
  passed: Set<string>
}

async function runFiles(config: string, files: string[]): Promise<Results> {
  const vitest = await createVitest({ watch: false, config })
  try {
    return resultsOf(await vitest.start(files))
  } catch (error) {
    console.error(error) // No test ran: the browser didn't start, for example.
    return { failed: [{ file: '' }], passed: new Set() }
  } finally {
    await vitest.close()
  }
}

function resultsOf({ testModules, unhandledErrors }: TestRunResult): Results {
  const failed: Failed[] = unhandledErrors.map((error) => {
    const path = (error as { VITEST_TEST_PATH?: string }).VITEST_TEST_PATH
    return { file: testModules.find(({ moduleId }) => moduleId === path)?.relativeModuleId ?? '' }
  })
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
      if (state === 'passed') passed.add(nameOf({ file, test }))
    }
  }
  return { failed, passed }
}

function nameOf({ file, test }: Failed): string {
  return [file || 'an error outside of all tests', test].filter(Boolean).join(' > ')
}

function tell(title: string, tests: Failed[]): void {
  if (tests.length > 0) console.log([`\n${title}:`, ...new Set(tests.map(nameOf))].join('\n  '))
}
