import { describe, expect, it } from 'vitest'

import { scanThinkingPreview } from './scanThinkingPreview'

describe('the latest finished sentence', () => {
  it.each([
    ['They ask for a capital. It is', 'They ask for a capital.'],
    ['They ask for a capital.', ''],
    ['First. Second.\n', 'Second.'],
    ['Version 1.5 is out\r\nand', 'Version 1.5 is out'],
    ['**Plan**\n\n1. Read `a.ts`. 2', 'Read a.ts.'],
    ['他们问首都。', '他们问首都。'],
    ['真的？！是', '真的？！'],
    ['', ''],
  ])('%j', (text, preview) => expect(scanThinkingPreview(text).preview).toBe(preview))

  it('comes out the same however the text arrives', () => {
    const text = 'One. Two!\r\nThree: 四。。五；Six? **Seven**\n\n8. Nine… ten.\n'
    let state: Parameters<typeof scanThinkingPreview>[1]
    for (let length = 1; length <= text.length; length += 1) {
      const shown = text.slice(0, length)
      const next = scanThinkingPreview(shown, state)
      expect(next.preview).toBe(scanThinkingPreview(shown).preview)
      state = next.state
    }
  })

  it('begins anew when the text is another one', () => {
    const { state } = scanThinkingPreview('Old thought. More')
    expect(scanThinkingPreview('New and longer thought. More of it', state).preview).toBe(
      'New and longer thought.',
    )
  })
})
