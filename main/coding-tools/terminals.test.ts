import { expect, it } from 'vitest'

import { inNewConsole, WINDOWS_TERMINALS } from './terminals'

it.each([
  ['Command Prompt', String.raw`start "" C:\t.exe /d /c C:\ps.exe -File "C:\Jo Doe\a.ps1"`],
  ['PowerShell', String.raw`start "" C:\ps.exe -File "C:\Jo Doe\a.ps1"`],
  ['WSL', String.raw`start "" C:\t.exe --exec /mnt/c/ps.exe -File "C:\Jo Doe\a.ps1"`],
])('opens a console of its own for %s', (name, line) => {
  const terminal = WINDOWS_TERMINALS.find((one) => one.name === name)!
  const command = terminal.open(['C:\\ps.exe', '-File', 'C:\\Jo Doe\\a.ps1'], 'C:\\t.exe')
  expect(terminal.needsConsole).toBe(true)
  expect(inNewConsole(command).at(-1)).toBe(`"${line}"`)
})
