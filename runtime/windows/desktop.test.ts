import { execFile, execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest'

import { findBrowser } from '../browser/findBrowser'
import { findOnScreen, startDisplay, user, whyNoDisplay } from '../fixtures/display'
import { failures, fixture, next, openWindow, PAGE, profile, soon, startRuntime } from '../fixtures/runtime'
import { app, type AppWindow, createWindow, dialogs } from '../index'

describe.skipIf(whyNoDisplay)(`on a real desktop${whyNoDisplay && ` (skipped: ${whyNoDisplay})`}`, () => {
  let window: AppWindow

  beforeAll(async () => {
    const endDisplay = await startDisplay()
    leaveProfileOfNewerBrowser()
    // For whoever has a debug port, windows of the browser's own stay; else a test could miss them.
    const endRuntime = await startRuntime({ headless: false, debugPort: 0 })
    const webPreferences = { bridge: fixture('bridge.js') }
    window = createWindow({ x: 100, y: 120, width: 700, height: 500, show: false, webPreferences })
    const ready = next(window, 'ready-to-show')
    await window.page.loadFile(PAGE)
    await ready
    return async () => {
      await endRuntime()
      endDisplay()
    }
  }, 30_000)

  afterAll(() => expect(failures).toEqual([]))

  const byUser = (...args: string[]) => user('search', '--name', 'Page', ...args)

  it('appears when it is shown, as it was ordered to be', async () => {
    expect(findOnScreen('Page')).toBeUndefined()
    window.maximize()
    window.show()
    await soon(() => expect(findOnScreen('Page')).toBeDefined())
    await soon(() => expect(window.isFocused()).toBe(true))
    await soon(() => expect(window.getBounds().width).toBe(1200))
    expect(window.getNormalBounds()).toEqual({ x: 100, y: 120, width: 700, height: 500 })
    window.unmaximize()
    await soon(() => expect(window.getBounds()).toEqual({ x: 100, y: 120, width: 700, height: 500 }))
  })

  it('knows what the user does by its frame', async () => {
    const told: string[] = []
    for (const event of ['move', 'resize', 'minimize', 'restore'] as const) {
      window.on(event, () => told.push(event))
    }
    byUser('windowmove', '50', '60')
    await soon(() => expect(window.getBounds()).toMatchObject({ x: 50, y: 60 }))
    byUser('windowsize', '640', '480')
    await soon(() => expect(window.getNormalBounds()).toMatchObject({ width: 640, height: 480 }))
    byUser('windowminimize')
    await soon(() => expect([window.isMinimized(), window.isFocused()]).toEqual([true, false]))
    byUser('windowactivate')
    await soon(() => expect([window.isMinimized(), window.isFocused()]).toEqual([false, true]))
    expect([...new Set(told)]).toEqual(['move', 'resize', 'minimize', 'restore'])
  })

  it('hides and comes back without a loss', async () => {
    await window.page.executeScript('window.kept = true')
    window.hide()
    await soon(() => expect(findOnScreen('Page')).toBeUndefined())
    window.showInactive()
    await soon(() => expect(findOnScreen('Page')).toBeDefined())
    expect(await window.page.executeScript('kept')).toBe(true)
    expect(window.setAlwaysOnTop(true)).toBe(true)
  })

  it('asks the application before the user closes it', async () => {
    const asked = vi.fn((request: { prevent(): void }) => request.prevent())
    const stop = window.on('close', asked)
    byUser('windowactivate', '--sync', 'key', 'alt+F4')
    await soon(() => expect(asked).toHaveBeenCalledOnce())
    expect(await window.page.executeScript('kept')).toBe(true)
    stop()
    const closed = next(window, 'closed')
    byUser('windowactivate', '--sync', 'key', 'alt+F4')
    await closed
  })

  // The browser leaves 70 ms and more to hide a window; who is busy for that long misses them.
  const patiently = { retry: 5 }
  it('leaves screen and keyboard to the others while a hidden window opens', patiently, async () => {
    const front = await openWindow({ width: 400, height: 300 })
    await soon(() => expect(front.isFocused()).toBe(true))
    const lostFocus = vi.fn()
    const stop = front.on('blur', lostFocus)

    const hidden = createWindow({ show: false, x: 300, y: 200, width: 500, height: 400 })
    onTestFinished(() => hidden.destroy())
    const painted = next(hidden, 'ready-to-show').then(() => true)
    const loaded = hidden.page.loadFile(fixture('pages/frames.html'))
    const seen = new Set<string>()
    do seen.add(await lookFor('Frames|frames.html'))
    while (!(await Promise.race([painted, delay(5, false)])))
    await loaded
    expect([...seen]).toEqual([''])
    expect(lostFocus).not.toHaveBeenCalled()
    stop()

    hidden.show()
    await soon(() => expect(findOnScreen('Frames')).toBeDefined())
    await soon(() => expect(hidden.getBounds()).toEqual({ x: 300, y: 200, width: 500, height: 400 }))
    await soon(() => expect(front.isFocused()).toBe(false))
    hidden.destroy()
    await soon(() => expect(findOnScreen('Frames')).toBeUndefined())
  })

  it('tells its own windows from those that pages open', async () => {
    const opener = await openWindow()
    opener.page.setWindowOpenHandler(() => 'allow')
    await opener.page.executeScript('Boolean(open("frames.html"))')
    await soon(() => expect(findOnScreen('Frames')).toBeDefined())
    const own = createWindow({ width: 400, height: 300 })
    await own.page.loadFile(PAGE)
    own.setTitle('Own')
    await soon(() => expect(findOnScreen('Own')).toBeDefined())
    own.hide()
    await soon(() => expect(findOnScreen('Own')).toBeUndefined())
    expect(findOnScreen('Frames')).toBeDefined()
  })

  it('opens nothing of the browser by its keys, and leaves them to the page', async () => {
    const { page, isFocused } = await openWindow()
    await soon(() => expect(isFocused()).toBe(true))
    await page.executeScript(`
      window.pressed = []
      addEventListener('keydown', (event) => pressed.push([event.key, event.defaultPrevented]))`)
    user('key', 'ctrl+h', 'ctrl+shift+n', 'ctrl+shift+Delete', 'F1')
    const pressed = () => page.executeScript('pressed.filter(([key]) => !/Control|Shift/.test(key))')
    const keys = ['h', 'N', 'Delete', 'F1']
    await vi.waitFor(async () => expect(await pressed()).toEqual(keys.map((key) => [key, false])))
    await openWindow() // One of the browser would have come before it.
    expect(findOnScreen('Incognito|History|Untitled')).toBeUndefined()
  })

  it('takes no click while its dialog is open', async () => {
    const parent = await openWindow({ x: 50, y: 50, width: 900, height: 600 })
    await soon(() => expect(parent.isFocused()).toBe(true))
    await parent.page.executeScript("window.clicks = 0, addEventListener('click', () => clicks++)")
    const clickParent = () => user('mousemove', '100', '600', 'click', '1')
    const answer = dialogs.showMessageBox({ title: 'Question', message: 'Go on?' }, parent)
    await soon(() => expect(parent.isFocused()).toBe(false))
    const comesToFront = next(parent, 'focus')
    clickParent()
    await comesToFront
    // It leads to the dialog instead, which takes the key.
    await soon(() => expect(user('getactivewindow', 'getwindowname')).toBe('Question'))
    user('key', 'Return')
    await answer
    await soon(() => expect(parent.isFocused()).toBe(true))
    clickParent()
    await vi.waitFor(async () => expect(await parent.page.executeScript('clicks')).toBe(1))
  })

  it('has its own dialog for the fields of pages that want a file', async () => {
    const webPreferences = { bridge: fixture('bridge.js') }
    const { page, isFocused } = await openWindow({ x: 50, y: 50, width: 900, height: 600, webPreferences })
    await soon(() => expect(isFocused()).toBe(true))
    await page.executeScript(`
      document.body.innerHTML = '<input type="file" accept="image/*" style="position: fixed; inset: 0; width: 100%">'`)
    const photo = path.join(profile, 'photo.png')
    writeFileSync(photo, '')
    dialogs.answerNext([photo])
    user('mousemove', '100', '100', 'click', '1')
    const chosen = () => page.executeScript("document.querySelector('input').files[0]?.name")
    await vi.waitFor(async () => expect(await chosen()).toBe('photo.png'))
  })

  it('has the keyboard again once its dialog is closed by the frame', async () => {
    const parent = await openWindow({ x: 50, y: 50, width: 900, height: 600 })
    await soon(() => expect(parent.isFocused()).toBe(true))
    const answer = dialogs.showMessageBox({ title: 'Question', message: 'Go on?' }, parent)
    await soon(() => expect(user('getactivewindow', 'getwindowname')).toBe('Question'))
    await soon(() => expect(parent.isFocused()).toBe(false))
    user('key', 'alt+F4')
    await answer
    await soon(() => expect(parent.isFocused()).toBe(true))
  })

  it('keeps the links that a Mac brings from other programs away from agents', async () => {
    const [browser, opened] = [path.join(profile, 'browser'), path.join(profile, 'opened')]
    const script = `case $1 in -*) exec "${findBrowser()}" "$@";; *) echo "$1" > "${opened}";; esac`
    writeFileSync(browser, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    vi.stubEnv('VORELITH_BROWSER', browser)
    const platform = Object.getOwnPropertyDescriptor(process, 'platform')!
    onTestFinished(() => {
      Object.defineProperty(process, 'platform', platform)
      vi.unstubAllEnvs()
    })
    const agents = await app.openTabBrowser({ partition: 'agent' })
    const tab = await agents.openTab()
    await tab.load(pathToFileURL(PAGE).href)

    Object.defineProperty(process, 'platform', { ...platform, value: 'darwin' })
    const link = 'http://localhost:9/?token=secret'
    const words = [`--user-data-dir=${profile}/Partitions/agent`, '--no-sandbox', link]
    execFileSync(browser, words, { stdio: 'ignore' })
    await soon(() => expect(readFileSync(opened, 'utf8')).toBe(`${link}\n`))
    await tab.evaluate("void open('frames.html', '_blank', 'noopener')") // It names no opener, either.
    await soon(() =>
      expect(agents.tabs.map(({ url }) => path.basename(url))).toEqual(['index.html', 'frames.html']),
    )
    await agents.close()
  })

  it('gives each window its own page, however slow the browser is to open them', async () => {
    const browser = Number(execFileSync('pgrep', ['-of', `user-data-dir=${profile}`]))
    process.kill(browser, 'SIGSTOP')
    const files = [PAGE, fixture('pages/listener.html')]
    const windows = files.map(() => createWindow())
    const loaded = Promise.all(windows.map(({ page }, index) => page.loadFile(files[index]!)))
    await delay(3_000)
    process.kill(browser, 'SIGCONT')
    await loaded
    expect(windows.map(({ page }) => page.getURL())).toEqual(files.map((file) => pathToFileURL(file).href))
  })
})

/** Unlike `findOnScreen` it doesn't hold up this process, which has little time to hide a window. */
function lookFor(title: string): Promise<string> {
  const search = ['search', '--onlyvisible', '--name', title]
  return new Promise((resolve) => execFile('xdotool', search, (_notFound, output) => resolve(output.trim())))
}

/** The browser likes to open a dialog about it, which is easily taken for the window that was just ordered. */
function leaveProfileOfNewerBrowser(): void {
  mkdirSync(path.join(profile, 'Default'))
  const database = new DatabaseSync(path.join(profile, 'Default/History'))
  database.exec(`
    CREATE TABLE meta (key LONGVARCHAR NOT NULL UNIQUE PRIMARY KEY, value LONGVARCHAR);
    INSERT INTO meta VALUES ('version', 99999), ('last_compatible_version', 99999)`)
  database.close()
}
