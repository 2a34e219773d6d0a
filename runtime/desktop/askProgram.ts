import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)
let patienceMs = 10_000

/** For tests: a busy machine may need longer to start a program than a person would wait. */
export function setProgramPatience(milliseconds: number): void {
  patienceMs = milliseconds
}

/** What a program of the system prints. Fails when it is missing, ends with an error or doesn't come to an end. */
export async function askProgram(
  program: string,
  args: readonly string[] = [],
  options: { env?: NodeJS.ProcessEnv; windowsVerbatimArguments?: boolean; maxBuffer?: number } = {},
): Promise<string> {
  const { stdout } = await run(program, args, { ...options, windowsHide: true, timeout: patienceMs })
  return stdout
}
