import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import JSZip from 'jszip'
import { expect, it } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { startApp } from '@tests/support/startApp'

import { answers, connectService, say, takeModels } from '../conversation/page'

it('has assistants that answer at once, and takes up skills that are dropped on it', async () => {
  await using server = await startModelServer()
  await using app = await startApp()
  const { page, folder } = app
  await connectService(page, server)
  await takeModels(page)

  await page.getByRole('button', { name: /^Assistant: / }).click()
  await page.getByText('Assistant library').click()
  await page.getByRole('button', { name: 'Summarizer', exact: true }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Add' }).first().click()
  await page.getByRole('button', { name: 'Assistant: Summarizer' }).waitFor()
  await say(page, 'hi')
  await answers(page).getByText('You said: hi').waitFor()
  // That chat stays with whom it was begun; the next assistant begins another.
  await page.getByRole('button', { name: /^Assistant: / }).click()
  await page.getByText('Assistant library').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Add' }).first().click()
  await page.getByRole('heading', { name: 'What would you like to know?' }).waitFor()

  const skill = (name: string) => `---\nname: ${name}\ndescription: Any\n---\n`
  const files = ['charts.zip', 'notes.txt', 'tides'].map((name) => path.join(folder, name))
  writeFileSync(
    files[0]!,
    await new JSZip().file('SKILL.md', skill('Charts')).generateAsync({ type: 'nodebuffer' }),
  )
  writeFileSync(files[1]!, 'Not a skill')
  mkdirSync(files[2]!)
  writeFileSync(path.join(files[2]!, 'SKILL.md'), skill('Tides'))
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByText('Skills', { exact: true }).click()
  const place = (await page.getByText('No skills in the library yet').boundingBox())!
  const devTools = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    const data = { items: [], files, dragOperationsMask: 1 }
    await devTools.send('Input.dispatchDragEvent', { type, x: place.x, y: place.y, data })
  }
  await page.getByText('Skills installed: 2 of 3. Failed: 1.').waitFor()
  const rows = page.getByRole('dialog').getByRole('listitem')
  expect(await rows.allInnerTexts()).toEqual([
    'Charts',
    expect.stringContaining('Only folders and ZIP files can be installed'),
    'Tides',
  ])
})
