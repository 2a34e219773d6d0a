import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { testApp } from '@tests/support/testApp'

import { deletesFiles, onlyMovesFiles } from './fileCommands'

it('knows what deletes files', () => {
  const deleting = [
    'rm a',
    'ls && \\rm -r b',
    'timeout 5 rm a',
    'timeout -s KILL 5 rm a',
    'noglob rm a',
    'ls \nrm a',
    'ls | xargs rm',
    'ls | xargs -I {} rm {}',
    'LANG=C rm a',
    "r''m a",
    'unlink a',
  ]
  const harmless = ['grep rm a', 'echo rm', 'rmdir a', 'cat a | head', 'git log']
  const found = [...deleting, ...harmless].filter((command) => deletesFiles('Bash', command))
  expect(found).toEqual(deleting)
  expect(deletesFiles('PowerShell', 'Remove-Item a')).toBe(true)
})

it('knows what only moves files, and replaces none', async () => {
  await using app = await testApp({ services: {} })
  const folder = path.join(app.folder, 'workspace')
  for (const name of ['old', 'new']) mkdirSync(path.join(folder, name), { recursive: true })
  for (const name of ['a.txt', 'b.txt', 'Scan (1).pdf', '.hidden', 'old/a.txt', 'new/c.txt'])
    writeFileSync(path.join(folder, name), name)
  const moving = [
    'mv a.txt new/',
    'mv a.txt d.txt',
    'mv a.txt b.txt new',
    `mv "${folder}/Scan (1).pdf" ${folder}/new/1.pdf`,
    'mv Scan\\ \\(1\\).pdf new/',
    'mv *.txt new/',
    'mkdir -p x/y && mv *.txt x/y/\nmv new x/',
  ]
  const others = [
    'mv a.txt b.txt',
    'mv a.txt old/',
    'mv a.txt old/a.txt new/',
    'mv -t new a.txt',
    'mv a.txt ../a.txt',
    'mv .hidden new/',
    'mv a.txt $HOME',
    'mv a.txt "$(pwd)"',
    'mv a.txt new/ | sh',
    'mv a.txt new/ & sh',
    'mv a.txt new/; sh',
    'mkdir z',
    'mv =ls new/',
    'mv link new/',
    'mv linked x',
    'mv project x',
  ]
  symlinkSync('a.txt', path.join(folder, 'link'))
  for (const name of ['linked', 'project/.git']) mkdirSync(path.join(folder, name), { recursive: true })
  symlinkSync('../a.txt', path.join(folder, 'linked/a'))
  const mayEdit = async (place: string) => place.startsWith(`${folder}/`) && !place.includes('/.')
  const found: string[] = []
  for (const command of [...moving, ...others])
    if (await onlyMovesFiles(command, folder, mayEdit)) found.push(command)
  expect(found).toEqual(moving)
})
