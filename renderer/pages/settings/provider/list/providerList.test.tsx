import '@renderer/services/testing'

import type { Provider } from '@shared/data/provider'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { ProviderList } from './ProviderList'

const providers = Array.from(
  { length: 80 },
  (_, index) =>
    ({ id: `own-${index}`, name: `Service ${index}`, isEnabled: true, apiKeys: [] }) as unknown as Provider,
)

it('draws the services in sight, has all of them at hand, and opens the menu of the one that is clicked', async () => {
  const actions = { select: vi.fn(), edit: vi.fn(), duplicate: vi.fn(), remove: vi.fn() }
  await renderPage(() => (
    <ProviderList providers={providers} selectedId="own-79" actions={actions} onAdd={vi.fn()} />
  ))
  await expect.element(page.getByText('Service 79')).toBeInViewport()
  const middle = page.getByRole('button', { name: 'Service 40', exact: true })
  await expect.element(middle).toHaveTextContent('')
  ;(middle.element() as HTMLElement).focus()
  await expect.element(page.getByText('Service 40', { exact: true })).toBeInViewport()

  for (const name of ['Service 3', 'Service 5']) {
    await page.getByText(name, { exact: true }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Edit' }).click()
    expect(actions.edit).toHaveBeenLastCalledWith(expect.objectContaining({ name }))
  }
})
