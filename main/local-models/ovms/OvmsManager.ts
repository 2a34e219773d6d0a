import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import type { HandlersOf } from '@shared/ipc/define'
import type { ovmsRoutes } from '@shared/ipc/ovms'

import { application } from '../../core/application'
import { BaseService, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { isWin } from '../../core/platform'
import { scriptFile } from '../../core/scripts'
import { crossPlatformSpawn, spawnScript } from '../../services/environment/spawn'
import { applyModelPatch, createModelConfig, findModelConflict, updateModelConfig } from './modelConfig'
import { endProcesses, findProcessesOf, listProcesses } from './windowsProcesses'

const logger = loggerService.withContext('OvmsManager')

const INSTALLER = scriptFile('local-models/ovms/installOvms')
const UNSUPPORTED = { success: false, message: 'OpenVINO Model Server is not supported on this system' }

type OperationResult = { success: boolean; message?: string }
type ModelRequest = { modelName: string; modelId: string; modelSource: string; task: string }

/** The OpenVINO Model Server of this computer. There is one for Windows alone. */
@Injectable('OvmsManager')
export class OvmsManager extends BaseService {
  private downloadPid: number | undefined

  private get folder(): string {
    return application.getPath('feature.ovms.ovms')
  }
  private get configFile(): string {
    return path.join(this.folder, 'models/config.json')
  }
  private get server(): string {
    return path.join(this.folder, 'ovms.exe')
  }

  async getOvmsStatus(): Promise<'not-installed' | 'not-running' | 'running'> {
    if (!isWin || !existsSync(this.server)) return 'not-installed'
    try {
      return findProcessesOf(this.server, await listProcesses()).length > 0 ? 'running' : 'not-running'
    } catch (error) {
      logger.info('Failed to check OVMS status:', error)
      return 'not-running'
    }
  }

  /** Answers when the server has been told to start; the status says when it is there. */
  async runOvms(): Promise<OperationResult> {
    if (!isWin) return UNSUPPORTED
    const script = path.join(this.folder, 'run.bat')
    try {
      await createModelConfig(this.configFile)
      if (!existsSync(script)) {
        logger.error(`run.bat not found at: ${script}`)
        return { success: false, message: 'run.bat not found' }
      }
      const child = crossPlatformSpawn(script, [], { cwd: this.folder, stdio: 'ignore' })
      child.on('error', (error) => logger.error('Error running run.bat:', error))
      return { success: true }
    } catch (error) {
      logger.error('Failed to run OVMS:', error)
      return { success: false, message: 'Failed to run OVMS' }
    }
  }

  async stopOvms(): Promise<OperationResult> {
    if (!isWin) return UNSUPPORTED
    try {
      const ids = findProcessesOf(this.server, await listProcesses())
      if (ids.length === 0 || (await endProcesses(ids)))
        return { success: true, message: 'OVMS process stopped successfully' }
    } catch (error) {
      logger.error('Failed to stop OVMS process:', error)
    }
    return { success: false, message: 'Failed to stop OVMS process' }
  }

  /** Downloads a model into the server's own folder and has it served. */
  async addModel({ modelName, modelId, modelSource, task }: ModelRequest): Promise<OperationResult> {
    if (!isWin) return UNSUPPORTED
    logger.info(`Adding model: ${modelName} With ID: ${modelId}, Source: ${modelSource}, Task: ${task}`)
    const refuse = (message: string) => ({ success: false, message })
    const modelDir = findModelDir(this.folder, modelId)
    if (!modelDir) return refuse('Invalid model ID')
    if (existsSync(modelDir)) return refuse('Model ID already exists!')
    if (this.downloadPid !== undefined) return refuse('Another model is being downloaded')
    const conflict = await findModelConflict(this.configFile, modelName, modelId)
    if (conflict) return refuse(`The name "${modelName}" belongs to ${conflict.base_path}`)
    try {
      await this.pull(buildPull(this.folder, { modelName, modelId, modelSource, task }))
    } catch (error) {
      logger.error('Failed to add model:', error)
      await fs.rm(modelDir, { recursive: true, force: true, maxRetries: 5 })
      return refuse(
        `Download model ${modelId} failed, please check following items and try it again:` +
          '<p>- the model id</p><p>- network connection and proxy</p>',
      )
    }
    try {
      await updateModelConfig(this.configFile, modelName, modelId)
    } catch (error) {
      logger.error('Failed to update model config:', error)
      return refuse('Failed to update model config')
    }
    try {
      await applyModelPatch(application.getPath('feature.ovms.patch'), modelDir)
    } catch (error) {
      logger.error('Failed to apply model patches:', error)
      return refuse('Failed to apply model patches')
    }
    return { success: true }
  }

  async stopAddModel(): Promise<OperationResult> {
    if (!isWin) return UNSUPPORTED
    const id = this.downloadPid
    if (id === undefined) return { success: true, message: 'Model download process is not running' }
    try {
      if (await endProcesses([id]))
        return { success: true, message: 'Model download process stopped successfully' }
    } catch (error) {
      logger.error('Failed to stop model download process:', error)
    }
    return { success: false, message: 'Failed to stop model download process' }
  }

  async install(): Promise<void> {
    let code: number | null = 100
    if (isWin) {
      const installer = spawnScript(INSTALLER, [this.folder], { stdio: ['ignore', 'ignore', 'pipe'] })
      installer.stderr!.setEncoding('utf8').on('data', (text: string) => logger.error(text))
      code = await exitCodeOf(installer)
    }
    if (code !== 0) throw new Error(`The installer of OVMS ended with code ${code}`)
  }

  protected override async onStop(): Promise<void> {
    if (isWin && existsSync(this.server)) await this.stopOvms()
  }

  private async pull({ program, args, cwd, env }: ReturnType<typeof buildPull>): Promise<void> {
    const child = crossPlatformSpawn(program, args, { cwd, env, stdio: 'ignore' })
    this.downloadPid = child.pid
    try {
      const code = await exitCodeOf(child)
      if (code !== 0) throw new Error(`The download tool ended with code ${code}`)
    } finally {
      this.downloadPid = undefined
    }
  }
}

const exitCodeOf = (child: ReturnType<typeof crossPlatformSpawn>): Promise<number | null> =>
  new Promise((resolve, reject) => child.on('error', reject).on('exit', resolve))

/** Nothing when the id would lead out of the folder of models. */
export function findModelDir(folder: string, modelId: string): string | undefined {
  const models = path.resolve(folder, 'models')
  const modelDir = path.resolve(models, modelId)
  if (modelDir.startsWith(models + path.sep)) return modelDir
  logger.warn(`Rejected model id outside models directory: ${modelId}`)
  return undefined
}

/** How the tool of the installation is called. */
export function buildPull(
  folder: string,
  { modelName, modelId, modelSource, task }: ModelRequest,
  environment: NodeJS.ProcessEnv = process.env,
) {
  const python = path.join(folder, 'python')
  const { PATH, Path = PATH, ...others } = environment
  return {
    program: path.join(folder, 'ovdnd.exe'),
    args: [
      '--pull',
      '--model_repository_path',
      path.join(folder, 'models'),
      '--source_model',
      modelId,
      '--model_name',
      modelName,
      '--target_device',
      'GPU',
      '--task',
      task || 'text_generation',
      '--overwrite_models',
    ],
    cwd: folder,
    env: {
      ...others,
      OVMS_DIR: folder,
      PYTHONHOME: python,
      PATH: [Path, folder, python].filter(Boolean).join(';'),
      ...(modelSource && { HF_ENDPOINT: modelSource }),
    },
  }
}

const ovms = () => application.get('OvmsManager')

export const ovmsHandlers: HandlersOf<typeof ovmsRoutes> = {
  'ovms.is_supported': () => isWin,
  'ovms.get_status': () => ovms().getOvmsStatus(),
  'ovms.install_binary': () => ovms().install(),
  'ovms.start': () => ovms().runOvms(),
  'ovms.stop': () => ovms().stopOvms(),
  'ovms.add_model': (request) => ovms().addModel(request),
  'ovms.cancel_add_model': () => ovms().stopAddModel(),
}
