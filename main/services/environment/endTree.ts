import { askProgram } from '@runtime/desktop/askProgram'
import { windowsProgram } from '@runtime/desktop/windowsProgram'

/** For Windows, which ends a program without a word and leaves everything that it has started. */
export async function endTree(pid: number): Promise<void> {
  await askProgram(windowsProgram('taskkill.exe'), ['/pid', String(pid), '/t', '/f'])
}
