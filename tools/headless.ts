import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { chromium, type Page } from 'playwright-core'

const root = path.resolve(import.meta.dirname, '..')

interface HeadlessProgram {
  /** That of the main window. */
  page: Page
  stop(): Promise<void>
}

/** Runs the built program without a display, for tools that look at it or write with it. */
export async function startHeadless(options: {
  userData: string
  /** The home folder that the program sees. */
  home: string
  port: string
}): Promise<HeadlessProgram> {
  // Else the examples would go into the profile of whoever has a program there.
  const isTaken = await fetch(`http://127.0.0.1:${options.port}`).then(
    () => true,
    () => false,
  )
  if (isTaken) throw new Error(`Port ${options.port} is taken`)
  const program = spawn(
    process.execPath,
    [
      'dist/main/index.js',
      '--headless',
      `--user-data-dir=${options.userData}`,
      `--debug-port=${options.port}`,
    ],
    { cwd: root, stdio: 'ignore', env: { ...process.env, HOME: options.home, NODE_ENV: 'production' } },
  )
  const stop = async () => {
    program.kill('SIGTERM')
    if (program.exitCode === null) await once(program, 'exit')
  }
  try {
    return { page: await findMainPage(options.port), stop }
  } catch (error) {
    await stop()
    throw error
  }
}

async function findMainPage(port: string): Promise<Page> {
  for (let tries = 0; ; tries += 1) {
    try {
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
      const found = browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((page) => page.url().includes('/windows/main/'))
      if (found) {
        await found.waitForFunction(() => document.querySelector('#root button') !== null)
        return found
      }
      await browser.close()
    } catch (error) {
      if (tries > 120) throw error
    }
    await delay(500)
  }
}
