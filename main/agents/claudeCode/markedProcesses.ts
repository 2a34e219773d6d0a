import { readdir, readFile } from 'node:fs/promises'

import { askProgram } from '@runtime/desktop/askProgram'

import { isLinux, isMac } from '../../core/platform'

/**
 * Everything that an agent's program starts inherits this variable. By it are found those that have left their parents,
 * as servers do that go on in the background. Windows tells nobody the variables of a process.
 */
export const MARK = 'ZENTRI_STUDIO_AGENT'

/** The ids of the processes whose mark begins so. We may have been started by an agent ourselves. */
export const findMarkedProcesses = async (mark: string): Promise<number[]> =>
  (await findProcesses(`${MARK}=${mark}`)).filter((id) => id !== process.pid)

async function findProcesses(wanted: string): Promise<number[]> {
  if (isMac) {
    const processes = await askProgram('ps', ['-axwwE', '-o', 'pid=,command='], {
      maxBuffer: Infinity,
    })
    return processes.split('\n').flatMap((line) => (line.includes(wanted) ? Number.parseInt(line, 10) : []))
  }
  if (!isLinux) return []
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name))
  const marked = await Promise.all(ids.map(async (id) => (await readVariables(id)).includes(`\0${wanted}`)))
  return ids.filter((_, index) => marked[index]).map(Number)
}

async function readVariables(id: string): Promise<string> {
  try {
    return `\0${await readFile(`/proc/${id}/environ`, 'latin1')}`
  } catch {
    return '' // It has ended, or belongs to somebody else.
  }
}
