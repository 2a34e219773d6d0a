import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { damageTable } from '@tests/support/damageTable'
import { isAlive, lastProcess, removeProfile, type StartedApp, startApp } from '@tests/support/startApp'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-start-'))
})
afterEach(() => removeProfile(folder))

const answer = (...answers: (number | null)[]) => ({ DIALOG_ANSWERS: JSON.stringify(answers) })

describe('a damaged boot configuration', () => {
  let file: string
  beforeEach(() => {
    file = path.join(folder, '.zentristudio/boot-config.json')
    mkdirSync(path.dirname(file))
    writeFileSync(file, '{"app.user_data_path":')
  })

  it('is deleted by "Reset and Restart", and the program starts anew', async () => {
    const app = await startApp({ folder, env: answer(1), waitForWindow: false })
    expect(await app.ended).toBe(0)
    expect(existsSync(file)).toBe(false)
    await vi.waitFor(() => expect(app.log()).toContain('Bootstrap complete'))
    const next = lastProcess(app)
    expect(next).not.toBe(app.pid)
    process.kill(next, 'SIGTERM')
    while (isAlive(next)) await delay(50)
    expect(app.log()).toContain('Shutdown complete')
  })

  it('ends the program with code 1 when the box is closed', async () => {
    const app = await startApp({ folder, env: answer(null), waitForWindow: false })
    expect(await app.ended).toBe(1)
    expect(existsSync(file)).toBe(true)
  })

  it('stays as it is while the program goes on with the defaults', async () => {
    await using app = await startApp({ folder, env: answer(0) })
    expect(app.page.url()).toContain('/windows/main/')
    expect(readFileSync(file, 'utf8')).toBe('{"app.user_data_path":')
  })
})

it('says which service keeps it from starting', async () => {
  mkdirSync(path.join(folder, 'userData/Data/zentri-studio.sqlite'), { recursive: true })
  const app = await startApp({ folder, env: answer(null), waitForWindow: false })
  expect(await app.ended).toBe(1)
  expect(app.log()).toContain('User chose to exit due to DbService initialization failure')
})

it('goes on where the models can not be read, so that the person can restore a backup', async () => {
  const first = await startApp({ folder })
  await first.quit()
  damageTable(path.join(first.userData, 'Data/zentri-studio.sqlite'), 'user_model')
  await using app = await startApp({ folder })
  await vi.waitFor(() => expect(app.log()).toContain('The models can not be read'))
  expect(await app.quit()).toBe(0)
})

it('says by its code that its browser does not start', async () => {
  const browser = path.join(folder, 'browser')
  const script = '#!/bin/sh\nexec 3<&- 4>&-\nsleep 0.5\necho "no display" >&2\nexit 3\n'
  writeFileSync(browser, script, { mode: 0o755 })
  const app = await startApp({ folder, env: { VORELITH_BROWSER: browser }, waitForWindow: false })
  expect(await app.ended).toBe(1)
  expect(app.log()).toContain('The browser ended at once with code 3. no display')
})

describe.runIf(process.platform === 'linux')('an installed program', () => {
  /** With a browser that does this, on a system that notes what it is to tell. */
  const startWith = (browser: string) => {
    const put = (name: string, lines: string) => {
      const file = path.join(folder, name)
      mkdirSync(path.dirname(file), { recursive: true })
      writeFileSync(file, `#!/bin/sh\n${lines}\n`, { mode: 0o755 })
      return file
    }
    put('bin/zenity', `echo "$@" > '${folder}/told.new'; mv '${folder}/told.new' '${folder}/told'`)
    const program = `'${process.execPath}' '${path.resolve('dist/main/index.js')}'`
    const starter = put('vorelith', `VORELITH_STARTER="$0" exec ${program} "$@"`)
    const env = { VORELITH_BROWSER: put('browser', browser), PATH: `${folder}/bin:${process.env.PATH}` }
    return startApp({ folder, starter, env, waitForWindow: false })
  }
  const untilTold = () => vi.waitFor(() => readFileSync(path.join(folder, 'told'), 'utf8'))

  it('tells why it does not start when its browser does not', async () => {
    const app = await startWith('exit 3')
    expect(await app.ended).toBe(1)
    expect(await untilTold()).toContain('The browser ended at once with code 3')
  })

  it('starts once more when its browser was only updating itself', async () => {
    const app = await startWith(`exec 3<&- 4>&-; echo >> '${folder}/starts'`)
    expect(await app.ended).toBe(0)
    expect(await untilTold()).toContain('The browser ended at once with code 0')
    expect(readFileSync(path.join(folder, 'starts'), 'utf8')).toBe('\n\n')
  })
})

it.runIf(process.platform === 'linux')(
  "speaks the system's language, whatever its browser speaks, also where that isn't installed",
  async () => {
    await using app = await startApp({ folder: path.join(folder, 'jörg'), env: { LC_ALL: 'de_AT.UTF-8' } })
    await app.page.getByRole('heading', { name: 'Verbinde dich mit einem Dienst' }).waitFor()
  },
)

it('lets its browser write down nothing of what people type', async () => {
  const app = await startApp({ folder })
  const places = path.join(app.userData, 'Browser/Default')
  expect(await app.quit()).toBe(0)
  expect(globSync('Sessions*', { cwd: places })).not.toEqual([])
  expect(globSync('Sessions*/*', { cwd: places })).toEqual([])
})

it('stops its services in the reverse order when the system ends it, however often that is asked', async () => {
  const app = await startApp({ folder, env: { ZS_DIAGNOSTICS: '1' } })
  process.kill(app.pid, 'SIGTERM')
  process.kill(app.pid, 'SIGINT')
  expect(await app.quit()).toBe(0)

  const log = app.log()
  const names = (pattern: RegExp) => [...log.matchAll(pattern)].map(([, name]) => String(name))
  const stopped = names(/Service '(\w+)' stopped/g)
  expect(stopped.at(-1)).toBe('DbService')
  expect(stopped.indexOf('MainWindowService')).toBeLessThan(stopped.indexOf('WindowManager'))
  expect(stopped.toSorted()).toEqual(names(/Service '(\w+)' initialized/g).toSorted())
  expect(log).toContain('Shutdown complete')

  expect(log).toContain('Bootstrap Summary')
  expect(log).toContain('[Diagnostics] whenReady — event-loop lag')
  expect(existsSync(path.join(folder, '.local/state/zentri-studio/logs/boot-whenReady.cpuprofile'))).toBe(
    process.platform === 'linux',
  )
  expect(readFileSync(path.join(app.userData, 'version.log'), 'utf8')).toMatch(/^\d+\.\d+\.\d+\n$/)
})

it.each(['starts (process', 'beforeReady start', 'whenReady start', 'Bootstrap complete'])(
  'leaves nothing behind when it ends after the words "%s"',
  async (words) => {
    const app = await startApp({ folder, waitForWindow: false })
    while (!app.log().includes(words)) await delay(10)
    expect(await app.quit()).toBe(0)
    expect(globSync('Singleton*', { cwd: app.userData })).toEqual([])
    await vi.waitFor(() => expect(browserOf(app)).toBeUndefined(), 15_000)
  },
)

it('ends in good order when its browser dies, and says by its code that something went wrong', async () => {
  const app = await startApp({ folder })
  process.kill(browserOf(app)!, 'SIGKILL')
  expect(await app.ended).toBe(1)
  expect(app.log()).toContain('Shutdown complete')
})

it('outlives the terminal from which it was started', async () => {
  await using app = await startApp({ folder })
  app.closeConsole()
  const refused = app.page.evaluate(() =>
    window.api.dataApi.request({ id: 'console', method: 'GET', path: '/nowhere' }),
  )
  expect(await refused).toMatchObject({ status: 404 })
  expect(await app.quit()).toBe(0)
})

it('is what "npm start" becomes: arguments, signals and exit code are its own', async () => {
  const started = spawn(
    process.execPath,
    ['tools/start.js', '--headless', `--user-data-dir=${path.join(folder, 'elsewhere')}`],
    { env: { ...process.env, HOME: folder, ...answer(null) }, stdio: 'inherit' },
  )
  const versionLog = path.join(folder, 'elsewhere/version.log')
  while (started.exitCode === null && !existsSync(versionLog)) await delay(50)
  started.kill('SIGTERM')
  expect(await once(started, 'exit')).toEqual([0, null])
})

it('ends with the npm that started it', async () => {
  const userData = path.join(folder, 'elsewhere')
  const npm = spawn('npm', ['start', '--', '--headless', `--user-data-dir=${userData}`], {
    env: { ...process.env, HOME: folder, npm_config_update_notifier: 'false' },
    stdio: 'inherit',
  })
  const locks = () => globSync('Singleton*', { cwd: userData })
  while (npm.exitCode === null && !existsSync(path.join(userData, 'version.log'))) await delay(50)
  expect(locks()).not.toEqual([])
  npm.kill('SIGTERM')
  await vi.waitFor(() => expect(locks()).toEqual([]))
})

/** The process of the browser that shows the program's windows, while there is one. */
function browserOf(app: StartedApp): number | undefined {
  const browsers = execFileSync('ps', ['-eo', 'pid,ppid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter(
      (line) =>
        line.includes(`--user-data-dir=${app.userData}`) &&
        line.includes('--remote-debugging-pipe') &&
        !line.includes('--type='),
    )
    .map((line) => line.trim().split(/\s+/, 2).map(Number))
  // A process that it has just started still looks like the browser itself.
  return browsers.find(([, parent]) => browsers.every(([pid]) => pid !== parent))?.[0]
}
