import { existsSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import { z } from 'zod'

import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('OvmsManager')

/** "models/config.json" of the server, which also holds what others have written there. */
const entrySchema = z.looseObject({ name: z.string(), base_path: z.string() })
const configSchema = z.looseObject({ mediapipe_config_list: z.array(entrySchema).optional() })

type ServedModel = z.infer<typeof entrySchema>

const IMAGE_MODEL = /^(sd|stable-diffusion|stable diffusion|flux)/i

const read = async (file: string) => configSchema.parse(JSON.parse(await fs.readFile(file, 'utf8')))
const write = (file: string, config: object) => atomicWriteFile(file, JSON.stringify(config, null, 2))

export async function createModelConfig(file: string): Promise<void> {
  if (existsSync(file)) return
  logger.info(`Config file does not exist, creating: ${file}`)
  await fs.mkdir(path.dirname(file), { recursive: true })
  await write(file, { mediapipe_config_list: [], model_config_list: [] })
}

/** Serves the model under that name from the server's next start on. */
export async function updateModelConfig(file: string, name: string, modelId: string): Promise<void> {
  await fs.mkdir(path.dirname(file), { recursive: true })
  const config = existsSync(file) ? await read(file) : {}
  const list = config.mediapipe_config_list ?? []
  const known = list.findIndex((entry) => entry.base_path === modelId)
  const entry = { name, base_path: modelId }
  const changed = known < 0 ? [...list, entry] : list.with(known, entry)
  await write(file, { ...config, mediapipe_config_list: changed })
  logger.info(known < 0 ? `Added new model config: ${name}` : `Updated existing model config: ${name}`)
}

/** Those that make pictures. */
export async function getImageModels(file: string): Promise<ServedModel[]> {
  if (!existsSync(file)) return []
  const { mediapipe_config_list: list = [] } = await read(file)
  return list.filter(({ name }) => IMAGE_MODEL.test(name))
}

export async function findModelConflict(
  file: string,
  name: string,
  modelId: string,
): Promise<ServedModel | undefined> {
  if (!existsSync(file)) return undefined
  const { mediapipe_config_list: list = [] } = await read(file)
  return list.find((entry) => entry.name === name && entry.base_path !== modelId)
}

/** Some models lack files that the server wants. They lie in folders, each named after a part of the ids that need it. */
export async function applyModelPatch(patchDir: string, modelDir: string): Promise<void> {
  if (!existsSync(patchDir)) return
  const key = path.basename(modelDir).toLowerCase()
  const patches = await fs.readdir(patchDir, { withFileTypes: true })
  const patch = patches.find((entry) => entry.isDirectory() && key.includes(entry.name.toLowerCase()))
  if (!patch) return
  const folder = path.join(patchDir, patch.name)
  for (const entry of await fs.readdir(folder, { withFileTypes: true })) {
    if (entry.isFile()) await fs.copyFile(path.join(folder, entry.name), path.join(modelDir, entry.name))
  }
  logger.info(`Applied the patch ${patch.name} to the model ${key}`)
}
