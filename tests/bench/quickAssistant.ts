import { setTimeout as delay } from 'node:timers/promises'

import { findOnScreen, startDisplay, user, whyNoDisplay } from '@runtime/fixtures/display'

import { askPage } from '../support/askPage'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const ROUNDS = 7
const COPIED = 'The tide is the rise and fall of the sea.'

export const benchmarks: Benchmark[] = whyNoDisplay
  ? []
  : [
      {
        name: 'From the key to the quick assistant with what was copied',
        unit: 'ms',
        target: 150,
        run: measureKey,
      },
    ]

const UNTIL_OFFERED = `new Promise((resolve) => {
  const tell = () => requestAnimationFrame(() => resolve(performance.timeOrigin + performance.now()))
  const look = () => (document.body.innerText.includes('${COPIED}') ? tell() : setTimeout(look, 1))
  look()
})`

/** On a display of its own. The page may read what was copied only with the focus: then the window is to be seen. */
async function measureKey(): Promise<number> {
  const endDisplay = await startDisplay()
  const first = await startApp()
  await first.page.evaluate(() => window.api.preference.set('feature.quick_assistant.enabled', true))
  await first.quit()
  const app = await startApp({ folder: first.folder, headless: false, waitForWindow: false })
  try {
    await askPage(app.debugPort, '/quickAssistant/', 'document.title')
    await delay(3_000)
    await askPage(app.debugPort, '/main/', `navigator.clipboard.writeText('${COPIED}')`)
    const times: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      const offered = askPage<number>(app.debugPort, '/quickAssistant/', UNTIL_OFFERED)
      user('keydown', 'ctrl', 'keydown', 'shift')
      await delay(500)
      const at = Date.now()
      user('key', 'space')
      times.push((await offered) - at)
      if (!findOnScreen('Quick assistant')) throw new Error('The window is not to be seen')
      await delay(500)
      user('key', 'space', 'keyup', 'shift', 'keyup', 'ctrl')
      await delay(500)
    }
    console.log(`  each time: ${times.map((time) => time.toFixed(0)).join(', ')} ms`)
    return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)]!
  } finally {
    await app.stop()
    endDisplay()
  }
}
