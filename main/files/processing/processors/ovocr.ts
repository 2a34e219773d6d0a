import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'

import { FILE_TYPE } from '@shared/data/file'

import { application } from '../../../core/application'
import { isNodeError } from '../../../core/fs'
import { isWin } from '../../../core/platform'
import type { CapabilityHandler } from '../types'

const run = promisify(execFile)

const TIMEOUT_MS = 60_000

/** The person installs it beside their other programs for Intel hardware. */
const getProgram = () =>
  path.join(path.dirname(application.getPath('feature.ovms.ovms')), 'ovocr', isWin ? 'run.bat' : 'run.sh')

export const isOvocrAvailable = (): boolean => existsSync(getProgram())

/** A program that reads the pictures of one folder and writes texts into another. */
export const ovocrImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, _config, signal) {
    signal?.throwIfAborted()
    if (file.type !== FILE_TYPE.IMAGE) throw new Error('OV OCR only supports image files')
    if (!isOvocrAvailable()) throw new Error('OV OCR is not available on this device')
    return {
      mode: 'background',
      async execute({ signal: runSignal }) {
        const folder = await fs.mkdtemp(path.join(application.getPath('app.temp'), 'zentri-ovocr-'))
        try {
          const [images, output] = ['img', 'output'].map((name) => path.join(folder, name)) as [
            string,
            string,
          ]
          await Promise.all([fs.mkdir(images), fs.mkdir(output)])
          await fs.copyFile(file.path, path.join(images, path.basename(file.path)))
          // Through the shell, which Windows needs for such files; nothing but our own path stands in the line.
          const options = {
            cwd: folder,
            timeout: TIMEOUT_MS,
            signal: runSignal,
            shell: true,
            windowsHide: true,
          }
          await run(`"${getProgram()}"`, options)
          const text = await readOutput(path.join(output, `${path.parse(file.path).name}.txt`))
          runSignal.throwIfAborted()
          return { kind: 'text', text }
        } finally {
          await fs.rm(folder, { recursive: true, force: true, maxRetries: 3 })
        }
      },
    }
  },
}

async function readOutput(file: string): Promise<string> {
  try {
    return await fs.readFile(file, 'utf8')
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) throw new Error(`OV OCR output file not found at: ${file}`)
    throw error
  }
}
