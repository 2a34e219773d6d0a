import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { addProvider } from '@tests/support/addProvider'
import { pressLast, startApp, type StartedApp } from '@tests/support/startApp'
import { expect, it } from 'vitest'

/** The notes folder with these files, shown by the program. */
async function openNotes(app: StartedApp, files: Record<string, string>, mode: 'rich' | 'source' = 'rich') {
  const { page, userData } = app
  const folder = path.join(userData, 'Data/Notes')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
  // Without a model to talk to, the program first asks for one.
  await addProvider(page, 'http://127.0.0.1:1')
  await page.evaluate((wished) => window.api.preference.set('feature.notes.default_edit_mode', wished), mode)
  await page.reload()
  await page
    .getByRole('link', { name: 'Notes' })
    .or(page.getByRole('button', { name: 'Notes' }))
    .first()
    .click()

  const editor = page.locator('#notes-page [contenteditable=true]')
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true })
  return {
    page,
    row,
    read: (name: string) => readFileSync(path.join(folder, name), 'utf8'),
    write: (name: string, text: string) => writeFileSync(path.join(folder, name), text),
    list: () => readdirSync(folder, { recursive: true, encoding: 'utf8' }).toSorted(),
    exists: (name: string) => existsSync(path.join(folder, name)),
    remove: (name: string) => rmSync(path.join(folder, name)),
    editor,
    /** Writes at the beginning of the open note, and waits for nothing. */
    async type(text: string) {
      await editor.focus()
      await page.keyboard.press('Control+Home')
      await page.keyboard.type(text)
    },
  }
}

it('has a click behind the end of a line place the cursor there, whatever the note begins with', async () => {
  await using app = await startApp()
  const { page, row, read, editor } = await openNotes(app, { 'Plan.md': '$$\nx^2\n$$\n\nwalls\n\ndoors\n' })
  await row('Plan').click()
  const clickBehind = async (line: string) => {
    const { width, height } = (await editor.getByText(line).boundingBox())!
    await editor.getByText(line).click({ position: { x: width - 5, y: height / 2 } })
  }
  await clickBehind('walls')
  await page.keyboard.type(' one')
  await page.getByRole('textbox', { name: 'Name of the note' }).click()
  await clickBehind('walls')
  await page.keyboard.type(' two')
  await expect.poll(() => read('Plan.md')).toBe('$$\nx^2\n$$\n\nwalls one two\n\ndoors\n')
})

/** Whoever types on at once after giving a name writes at the caret that was there, or at the beginning. */
const IN_EITHER_PLACE = /^(?:three two|two three) one Plan/

it.each(['rich', 'source'] as const)(
  'has what was typed in the right file, whatever follows: %s',
  async (mode) => {
    await using app = await startApp()
    const files = {
      'House/Plan.md': 'Plan\r\n\r\n*walls*\nand\tdoor\n',
      'House/Costs.md': 'costs\n',
      'Other.md': 'other\n',
    }
    const notes = await openNotes(app, files, mode)
    const { page, row, read, type } = notes

    await row('House').click()
    await row('Plan').click()
    await type('one ')
    await row('Other').click()
    await expect.poll(() => read('House/Plan.md')).toBe('one Plan\r\n\r\n*walls*\nand\tdoor\n')
    expect(read('Other.md')).toBe('other\n')

    // The folder above gets another name while the note is open and typed into.
    await row('Plan').click()
    await type('two ')
    await row('House').press('F2')
    await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Home')
    await page.keyboard.press('Enter')
    await type('three ')
    await expect
      .poll(() => (notes.exists('Home/Plan.md') ? read('Home/Plan.md') : ''))
      .toMatch(IN_EITHER_PLACE)
    expect(notes.exists('House')).toBe(false)

    // Who comes back finds the note that was open.
    await page.reload()
    await expect.poll(() => notes.editor.innerText()).toMatch(IN_EITHER_PLACE)

    // The keyboard goes where the new name has put the note: the next key may be Delete.
    const hasKeyboard = (name: string) => row(name).evaluate((found) => found === document.activeElement)
    await row('Costs').press('F2')
    await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Savings')
    await page.keyboard.press('Enter')
    await expect.poll(() => hasKeyboard('Savings')).toBe(true)

    // What an editor still says of a deleted note lands nowhere.
    await type('four ')
    await row('Plan').press('Delete')
    await expect.poll(() => notes.exists('Home/Plan.md')).toBe(false)
    await expect.poll(() => hasKeyboard('Savings')).toBe(true)
    await row('Savings').click()
    await page.getByRole('textbox', { name: 'Name of the note' }).fill('Budget')
    await page.keyboard.press('Enter')
    await type('last ')
    await page.close({ runBeforeUnload: true })
    await app.quit()
    expect(read('Home/Budget.md')).toBe('last costs\n')
    expect(notes.list()).toEqual(['Home', 'Home/Budget.md', 'Other.md'])
  },
)

it('keeps both texts when another program writes the open note, until the person chooses', async () => {
  await using app = await startApp()
  const notes = await openNotes(app, { 'Plan.md': 'old\n' })
  const { page, row, read, write, type, editor } = notes
  await row('Plan').click()
  await expect.poll(() => editor.textContent()).toContain('old')
  write('Plan.md', 'from a shell\n')
  await expect.poll(() => editor.textContent()).toContain('from a shell')

  await type('mine ')
  write('Plan.md', 'again\n')
  await page.getByRole('button', { name: 'Keep both' }).click()
  await expect.poll(() => notes.exists('Plan1.md') && read('Plan1.md')).toBe('mine from a shell\n')
  expect(notes.list()).toEqual(['Plan.md', 'Plan1.md'])
  expect(read('Plan.md')).toBe('again\n')
  await expect.poll(() => editor.textContent()).toContain('again')

  // A window that closes has no time to ask.
  await type('late ')
  write('Plan.md', 'newest\n')
  await page.close({ runBeforeUnload: true })
  await app.quit()
  expect([read('Plan.md'), read('Plan2.md')]).toEqual(['newest\n', 'late again\n'])
})

it('loses no letter of a new note, and none in a second window while the note is moved', async () => {
  await using app = await startApp()
  const notes = await openNotes(app, { 'House/Costs.md': 'costs\n' })
  const { page, row } = notes
  // Names and texts wait for nothing, however slow the disk is.
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.keyboard.type('List')
  await page.getByRole('button', { name: 'New note' }).first().click()
  await page.keyboard.type('Plan\nwalls')
  await expect.poll(() => notes.exists('Plan.md') && notes.read('Plan.md')).toBe('walls\n')

  await page.getByRole('tab', { name: 'Plan' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  const second = await app.waitForPage('/windows/subWindow/')
  await second.locator('#notes-page [contenteditable=true]').click()
  await second.keyboard.press('End')
  await page.getByRole('button', { name: 'Notes' }).first().click()
  await second.keyboard.type(' and ')
  await row('Plan').dragTo(row('House'))
  await second.keyboard.type('doors')
  await expect
    .poll(() => notes.exists('House/Plan.md') && notes.read('House/Plan.md'))
    .toBe('walls and doors\n')
  expect(notes.list()).toEqual(['House', 'House/Costs.md', 'House/Plan.md', 'List.md'])

  await second.keyboard.type(' at last')
  await pressLast(second.getByRole('button', { name: 'Move back to the main window' }))
  await expect.poll(() => notes.read('House/Plan.md')).toBe('walls and doors at last\n')
  await expect.poll(() => notes.editor.innerText()).toContain('at last')
})
