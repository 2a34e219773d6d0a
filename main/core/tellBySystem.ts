import { spawn } from 'node:child_process'

import { powerShellProgram } from '@runtime/desktop/windowsProgram'

import { isMac, isWin } from './platform'

/**
 * Shows a message in a dialog of the system. For errors that keep the browser from starting, without which the program
 * has no window.
 */
export async function tellBySystem(title: string, text: string): Promise<void> {
  if (isWin) return tellByWindows(title, text)
  const alert = ['on run argv', 'display alert (item 1 of argv) message (item 2 of argv)', 'end run']
  const ways: [program: string, args: string[]][] = isMac
    ? [['osascript', [...alert.flatMap((line) => ['-e', line]), title, text]]]
    : [
        ['zenity', ['--error', '--no-markup', `--title=${title}`, `--text=${text}`]],
        ['kdialog', ['--title', title, '--error', text]],
        ['notify-send', ['--urgency=critical', title, text]],
        ['xmessage', ['-center', `${title}\n\n${text}`]],
      ]
  for (const [program, args] of ways) {
    const notice = spawn(program, args, { detached: true, stdio: 'ignore' })
    notice.unref() // The dialog stays open after this process has ended.
    const isShown = await new Promise((resolve) =>
      notice.on('spawn', () => resolve(true)).on('error', () => resolve(false)),
    )
    if (isShown) return
  }
}

const MESSAGE_BOX =
  'Add-Type -AssemblyName System.Windows.Forms; [void][Windows.Forms.MessageBox]::Show($env:TEXT, $env:TITLE)'

/**
 * Shows a message box on Windows and waits until it is closed. `windowsHide` might hide the box as well, and detached
 * PowerShell would lack a console.
 */
function tellByWindows(title: string, text: string): Promise<void> {
  const env = { ...process.env, TITLE: title, TEXT: text }
  const box = spawn(powerShellProgram(), ['-NoProfile', '-Command', MESSAGE_BOX], { env, stdio: 'ignore' })
  return new Promise((resolve) => box.on('exit', () => resolve()).on('error', () => resolve()))
}
