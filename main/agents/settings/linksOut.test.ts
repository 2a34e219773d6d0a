import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { testApp } from '@tests/support/testApp'

import { findLinkOut } from './linksOut'

it('finds the link through which a command of PowerShell reads elsewhere without naming it', async () => {
  await using app = await testApp({ services: {} })
  const root = app.folder
  const folder = path.join(root, 'workspace')
  const outside = path.join(root, 'outside')
  for (const name of ['docs', 'src/deep', 'src/inner'])
    mkdirSync(path.join(folder, name), { recursive: true })
  mkdirSync(outside)
  for (const name of ['docs/plan.txt', 'src/a.ts', 'a*b']) writeFileSync(path.join(folder, name), 'text')
  writeFileSync(path.join(outside, 'key'), 'secret')
  symlinkSync(path.join(outside, 'key'), path.join(folder, 'notes.txt'))
  symlinkSync(outside, path.join(folder, 'src/deep/out'))
  symlinkSync('../docs', path.join(folder, 'src/inner/docs'))

  const cases: [command: string, link: string | undefined][] = [
    ["Get-Content 'n*.txt'", 'notes.txt'],
    ['Get-Content docs\\*.txt', undefined],
    ['Get-Content src\\d*\\out\\key', 'src/deep/out'],
    ['cat src/inner/d*/*', undefined],
    ['cd docs; cat ../n*', 'notes.txt'],
    ['cd docs; cat *', undefined],
    ['grep -R secret .', 'notes.txt'],
    ['grep -inR secret src', 'src/deep/out'],
    ['grep -R secret docs', undefined],
    ['grep -r secret .', undefined],
    ['rg --follow secret src', 'src/deep/out'],
    ['git log -L 1,2:a', undefined],
    ['curl -fsSL https://example.com', undefined],
  ]
  const found = cases.map(async ([command]) => {
    const link = await findLinkOut({ command, folder, roots: [folder] })
    return [command, link && path.relative(folder, link)]
  })
  expect(await Promise.all(found)).toEqual(cases)
})
