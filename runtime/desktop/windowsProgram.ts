import path from 'node:path'

/**
 * A program of Windows itself by its full path: by its name alone, one in the current folder would run instead.
 */
export function windowsProgram(name: string): string {
  return path.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name)
}

export const powerShellProgram = (): string => windowsProgram('WindowsPowerShell\\v1.0\\powershell.exe')
