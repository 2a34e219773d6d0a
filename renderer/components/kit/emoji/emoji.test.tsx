import { useState } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { EmojiPicker, useRecentEmojis } from '..'
import { renderUi } from '../testing'
import { loadEmojis, parseEmojis } from './emojiData'

beforeEach(() => vi.restoreAllMocks())

const search = page.getByRole('combobox', { name: 'Search emoji' })

// The first test of the file, because what is loaded once stays.
it('tries the data again after a failure', async () => {
  const busy = new Response('', { status: 503, statusText: 'Busy' })
  vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(busy)
  await expect(loadEmojis('en-US')).rejects.toThrow(/^Failed to load emoji data from .*: 503 Busy$/)
  await expect(loadEmojis('en-US')).resolves.not.toHaveLength(0)
})

it('picks an emoji by keyboard, and puts it first the next time', async () => {
  const picked: string[] = []
  function Twice() {
    const [round, setRound] = useState(1)
    return (
      <EmojiPicker
        key={round}
        onEmojiClick={(emoji) => {
          picked.push(emoji)
          setRound(round + 1)
        }}
      />
    )
  }
  await renderUi(<Twice />)
  await expect.element(search).toHaveFocus()
  await expect.element(page.getByRole('option', { name: 'grinning face', exact: true })).toBeVisible()
  await userEvent.keyboard('red heart{Enter}')
  expect(picked).toEqual(['❤️'])

  await expect.element(page.getByText('Recently used')).toBeVisible()
  await expect.element(page.getByRole('option').first()).toHaveAccessibleName('red heart')
  await userEvent.keyboard('{ArrowRight}{Enter}')
  expect(picked).toEqual(['❤️', '😀'])
})

it('remembers each emoji once, newest first, and not too many', async () => {
  let recents!: ReturnType<typeof useRecentEmojis>
  function Recents() {
    recents = useRecentEmojis()
    return <output>{recents.recent.join('')}</output>
  }
  await renderUi(<Recents />)
  const output = page.getByRole('status')
  await expect.element(output).toBeInTheDocument()
  recents.clearRecent()
  for (const emoji of ['🦊', '🐻', '🦊']) recents.pushRecent(emoji)
  await expect.element(output).toHaveTextContent('🦊🐻')
  for (let code = 0x1f400; code < 0x1f430; code += 1) recents.pushRecent(String.fromCodePoint(code))
  await vi.waitFor(() => expect(recents.recent).toHaveLength(24))
})

it.each([
  ['de-DE', 'Geldsack'],
  ['zh-CN', '钱袋'],
  ['zh-TW', '錢'],
  ['xx-XX', 'money bag'],
])('names emojis in the language %s', async (language, name) => {
  expect((await loadEmojis(language)).find(({ text }) => text === '💰')?.name).toContain(name)
})

it('reads names, search words and categories', () => {
  const [fox, flag] = parseEmojis(
    '# a remark\n= animals_nature\n🦊|3.0|fox|face\n= flags\n🇨🇭|2.0|flag: Switzerland\n',
  )
  expect(fox).toEqual({ text: '🦊', name: 'fox', words: 'fox face', version: 3, category: 'animals_nature' })
  expect(flag).toMatchObject({ name: 'flag: Switzerland', category: 'flags' })
})
