import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import type { Locator } from 'playwright-core'
import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { answers, connectService, takeModels, questions, readStored, say, untilAnswered } from './page'

const wordsOf = (text: string) => text.split(/\s+/).filter(Boolean).join(' ')

it('shows all of a long answer, however often the reader looks elsewhere', async () => {
  const pieces = Array.from({ length: 2000 }, (_, index) => `w${index}${index % 50 ? ' ' : '.\n\n'}`)
  await using server = await startModelServer({
    reply: ({ call }) => (call?.prompt === 'Count!' ? { text: pieces, pace: 3 } : 'A title'),
  })
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  await say(page, 'Hello')
  await untilAnswered(page)
  await page.keyboard.press('Control+n')
  await page.getByRole('heading', { name: 'What would you like to know?' }).waitFor()
  await say(page, 'Count!')
  await answers(page).getByText('w1 w2 w3').waitFor()

  for (let round = 0; round < 10; round++) {
    await page.keyboard.press('Control+PageDown')
    await questions(page).getByText('Hello').waitFor()
    await page.keyboard.press('Control+PageUp')
    await questions(page).getByText('Count!').waitFor()
  }
  await untilAnswered(page)

  const [topic] = (await readStored<{ items: Topic[] }>(page, '/topics')).items
  const { data } = await readStored<Message>(page, `/messages/${topic!.activeNodeId}`)
  const stored = data.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('')
  expect(stored).toBe(pieces.join(''))
  await vi.waitFor(async () => expect(wordsOf(await answers(page).innerText())).toContain(wordsOf(stored)))
})

const DANGEROUS = `# The heading

| City | People |
| --- | ---: |
| Lyon | 522,250 |

$$E = mc^2$$

<script>document.title = 'taken'</script>
<img src="nowhere" onerror="document.title = 'taken'">
<p onclick="document.title = 'taken'">Click me</p>

[a bad link](javascript:document.title='taken')

[a good link](https://example.com/), [a second](https://example.com/2), [a third](https://example.com/3)

\`\`\`ts
${Array.from({ length: 500 }, (_, line) => `const line${line + 1} = ${line}`).join('\n')}
\`\`\``

it('draws whatever a model writes and runs none of it, today and tomorrow', async () => {
  await using server = await startModelServer({
    reply: ({ call }) => (call?.prompt === 'Show!' ? { text: DANGEROUS, pace: 0.5 } : 'A title'),
  })
  const today = await startApp()
  await connectService(today.page, server)
  await takeModels(today.page)
  await say(today.page, 'Show!')
  await untilAnswered(today.page)
  const answer = answers(today.page)
  await answer.getByRole('heading', { name: 'The heading' }).waitFor()
  await answer.getByRole('cell', { name: '522,250' }).waitFor()
  await answer.locator('math, .katex').first().waitFor()
  await answer.getByText('Click me').click()
  await answer.getByText('a bad link').click()
  const link = (name: string) => answer.getByRole('link', { name })
  await link('a good link').click()
  // Each its own, since a double click opens a link once.
  await link('a second').click({ modifiers: ['Shift'] })
  await link('a third').click({ modifiers: ['ControlOrMeta'] })
  if (process.platform === 'linux')
    await vi.waitFor(() =>
      expect(today.openedOutside().toSorted()).toEqual([
        'https://example.com/',
        'https://example.com/2',
        'https://example.com/3',
      ]),
    )
  expect(today.pages()).toHaveLength(1)
  expect(await answer.locator('script, [onclick], [onerror], [href^="javascript:" i]').count()).toBe(0)
  expect(await today.page.title()).toBe('Vorelith')
  // Of long code only the lines near sight are laid out, and read.
  await today.page.getByRole('button', { name: 'Go to the latest message' }).click()
  await answer.getByText('line500').waitFor()
  await today.page.evaluate(() => document.fonts.ready.then(() => {})) // Formulas have their own.
  const before = await describeAnswer(answer)
  await today.quit()

  await using tomorrow = await startApp({ folder: today.folder })
  await answers(tomorrow.page).getByRole('heading', { name: 'The heading' }).waitFor()
  await vi.waitFor(async () => expect(await describeAnswer(answers(tomorrow.page))).toEqual(before))
  expect(await tomorrow.page.title()).toBe('Vorelith')
})

/** What it says, and the place of every piece of text. */
const describeAnswer = async (answer: Locator) => ({
  text: await answer.innerText(),
  places: await answer.locator('h1, td, p, pre, .katex').evaluateAll((elements) =>
    elements.map((element) => {
      const { x, width, height } = element.getBoundingClientRect()
      return [element.tagName, x, width, height].map((value) =>
        typeof value === 'number' ? Math.round(value) : value,
      )
    }),
  ),
})
