import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { connectService, readStored, takeModels } from '../conversation/page'

it('shows the translation of the text that was sent last, and keeps whole ones alone', async () => {
  await using server = await startModelServer({
    reply({ call }) {
      if (call?.prompt === 'follow system prompt') return 'fr-fr'
      return call?.prompt.includes('Garden') ? { text: 'Jardin '.repeat(1000), pace: 20 } : 'Une maison'
    },
  })
  await using app = await startApp()
  const { page } = app
  await connectService(page, server)
  await takeModels(page)
  await page.getByRole('button', { name: 'Translate', exact: true }).click()

  const text = page.getByRole('textbox', { name: 'Enter text or drop a file' })
  const translation = page.getByRole('region', { name: 'Translation', exact: true })
  const translate = page.getByRole('button', { name: 'Translate', exact: true }).last()
  await text.fill('Garden')
  await translate.click()
  await translation.getByText('Jardin').first().waitFor()
  await page.getByRole('button', { name: 'Stop' }).click()
  await text.fill('A house')
  await translate.click()
  await translation.filter({ hasText: 'Une maison' }).waitFor()
  // What screen readers were told last stays for a moment.
  await expect.poll(() => translation.innerText()).not.toContain('Jardin')

  const readTexts = async () =>
    (await readStored<{ items: { sourceText: string }[] }>(page, '/translate/histories')).items.map(
      ({ sourceText }) => sourceText,
    )
  await expect.poll(readTexts).toEqual(['A house'])
})
