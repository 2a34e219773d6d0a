import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { readFileSync } from 'node:fs'
import type { Locator } from 'playwright-core'

import { askDataApi } from '../support/askDataApi'
import { openRoute } from '../support/longChats'
import { measureWork } from '../support/measureWork'
import { median } from '../support/median'
import { startApp } from '../support/startApp'
import { getLateShare, typeLetters } from '../support/typeLetters'
import type { Benchmark } from './types'

const PROVIDERS = 78
const MODELS = 2000
/** One service offers many more than the others. */
const MOST_MODELS = 800
const OPENINGS = 7
const TYPINGS = 5
const WORDS = ['gpt mini', 'claude', 'qwen', 'embed', 'service']

const app = await startApp()
process.once('exit', () => process.kill(app.pid))
const { page } = app
const workOf = await measureWork(page)
const ask = <Answer>(method: string, path: string, body?: unknown): Promise<Answer> =>
  askDataApi(page, method, path, body)

/** All services that the program knows, and more of one's own; their models are called as real ones. */
async function connectServices(): Promise<void> {
  const known = await ask<Provider[]>('GET', '/providers')
  const own = Array.from({ length: PROVIDERS - known.length }, (_, index) => ({
    providerId: `own-${index}`,
    name: `Service ${index}`,
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: 'http://127.0.0.1:1' } },
  }))
  for (const service of own) await ask('POST', '/providers', service)
  const ids = [...own.map(({ providerId }) => providerId), ...known.map(({ id }) => id)]
  const { models: names } = JSON.parse(readFileSync('resources/provider-registry/models.json', 'utf8')) as {
    models: { id: string }[]
  }
  const shipped = new Set((await ask<Model[]>('GET', '/models')).map(({ id }) => id as string))
  const models = Array.from({ length: MODELS }, (_, index) => ({
    providerId: index < MOST_MODELS ? ids[0]! : ids[1 + (index % (PROVIDERS - 1))]!,
    modelId: names[index % names.length]!.id,
  })).filter(({ providerId, modelId }) => !shipped.has(`${providerId}::${modelId}`))
  for (let first = 0; first < models.length; first += 500)
    await ask('POST', '/models', models.slice(first, first + 500))
  for (const id of ids) await ask('PATCH', `/providers/${id}`, { isEnabled: true })
}

/** From the click until the models stand there. */
async function measureOpening(): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    // Listens before the click; the handle keeps the promise from being waited for.
    const opening = await page.evaluateHandle(() => {
      const measure = async () => {
        const click = await new Promise<Event>((resolve) =>
          addEventListener('click', resolve, { once: true, capture: true }),
        )
        while (!document.querySelector('[data-testid^="model-selector-item"]'))
          await new Promise(requestAnimationFrame)
        // The frame is drawn when the next one begins.
        return (await new Promise(requestAnimationFrame)) - click.timeStamp
      }
      return { time: measure() }
    })
    await page.getByRole('button', { name: /^Model\b/ }).click()
    times.push(await opening.evaluate(({ time }) => time))
    await page.keyboard.press('Escape')
    await page.getByPlaceholder('Search models').waitFor({ state: 'detached' })
    await page.mouse.move(0, 0)
    await page.waitForTimeout(300)
  }
  return median(times)
}

/**
 * What a letter costs, with all that the list draws after it, and how many come later than with the next frame. Every word is
 * typed several times, and each letter counts as it came soonest: on a busy machine even an empty page misses frames.
 */
async function measureSearch(field: Locator): Promise<{ work: number; lateShare: number }> {
  const soonest: number[] = []
  let work = 0
  for (const word of WORDS) {
    const rounds: number[][] = []
    for (let round = 0; round < TYPINGS; round++) {
      await field.fill('')
      await page.waitForTimeout(300)
      work += await workOf(async () => rounds.push(await typeLetters(page, word)))
    }
    soonest.push(...rounds[0]!.map((_, letter) => Math.min(...rounds.map((times) => times[letter]!))))
  }
  await field.fill('')
  return { work: work / TYPINGS / soonest.length, lateShare: getLateShare(soonest) }
}

await connectServices()
await page.evaluate(() => window.api.preference.set('app.onboarding.provider_setup.status', 'completed'))
await page.reload()
await page.getByRole('button', { name: /^Model\b/ }).waitFor()
await page.waitForTimeout(1000)

function lettersIn(list: string, find: () => Promise<Locator>): Benchmark[] {
  let lateShare = Number.NaN
  return [
    {
      name: `work for a letter that narrows ${list}`,
      unit: 'ms',
      target: 16,
      async run() {
        const measured = await measureSearch(await find())
        lateShare = measured.lateShare
        return measured.work
      },
    },
    {
      name: 'letters there after which the next frame does not show yet what is left',
      unit: '%',
      target: 5,
      run: async () => lateShare,
    },
  ]
}

export const benchmarks: Benchmark[] = [
  {
    name: `opening the list of ${MODELS} models from ${PROVIDERS} services (median)`,
    unit: 'ms',
    target: 100,
    run: measureOpening,
  },
  ...lettersIn(`a list of ${MODELS} models`, async () => {
    await page.getByRole('button', { name: /^Model\b/ }).click()
    return page.getByPlaceholder('Search models')
  }),
  ...lettersIn(`${MOST_MODELS} models of a service`, async () => {
    await page.keyboard.press('Escape')
    await page.getByPlaceholder('Search models').waitFor({ state: 'detached' })
    await openRoute(page, '/settings/provider?id=own-0')
    return page.getByPlaceholder('Search models')
  }),
  ...lettersIn(`${PROVIDERS} services`, async () => page.getByPlaceholder('Search services')),
]
