import '@renderer/services/testing'

import axe from 'axe-core'
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'

import { Gallery } from './Gallery'

async function seriousFindings(): Promise<string[]> {
  // Colours fade when the theme changes, and would be read half-way.
  for (const change of document.getAnimations()) if (change instanceof CSSTransition) change.finish()
  const { violations } = await axe.run(document, { resultTypes: ['violations'], elementRef: true })
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, help, nodes }) =>
      nodes
        // Where one writes, the cursor scrolls.
        .filter(({ element }) => id !== 'scrollable-region-focusable' || !element?.isContentEditable)
        .map((node) => `${help}: ${node.html}`),
    )
}

it('shows every component without a serious accessibility fault, in both themes', async () => {
  await renderUi(<Gallery />)
  await expect.element(page.getByRole('heading', { name: 'Buttons' })).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  await page.getByRole('button', { name: 'Dark theme' }).click()
  expect(document.documentElement.className).toBe('dark')
  expect(await seriousFindings()).toEqual([])
})
