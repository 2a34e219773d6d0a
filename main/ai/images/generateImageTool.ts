import type { Tool } from 'ai'

import { serializeError } from '@shared/ai/serializedError'
import {
  buildParamsSchema,
  type ImageGenerationSupport,
  isUniqueModelId,
  parseUniqueModelId,
} from '@shared/data/model'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { getToolCallContext } from '../tools/requestContext'
import type { ToolEntry } from '../tools/ToolRegistry'
import {
  buildGenerateImageToolSchema,
  getToolModes,
  MAX_INPUT_IMAGES,
  type ToolMode,
} from './imageToolSchema'
import { isAbsent, type ParamValues } from './paramValues'

const logger = loggerService.withContext('Painting')

interface ConfiguredPaintingModel {
  uniqueModelId: string
  support?: ImageGenerationSupport
}

/** The error speaks to the model; the reason is what the service has said, for the reader as well. */
type GenerateImageOutput = { id: string; name: string }[] | { error: string; reason?: string }

const PAINTING_MODEL_NOT_CONFIGURED_NOTE =
  'No painting model is configured. Tell the user to pick one in Settings > Chats, under "Model for pictures"; do not retry — it cannot succeed until then.'
export const PAINTING_EDIT_NOT_SUPPORTED_NOTE =
  "The configured painting model can't edit images. Tell the user to choose an edit-capable painting model; do not retry with this model."
export const PAINTING_GENERATE_NOT_SUPPORTED_NOTE =
  "The configured painting model can't generate a new image without input images. Ask for image references or tell the user to choose a generation-capable painting model."
export const PAINTING_INPUT_IMAGE_ERROR_NOTE =
  'One or more image references could not be read as images. Ask the user for valid generated-image FileEntry ids.'
const describeRefusal = (reason: string) =>
  `Image generation failed: ${reason}\nTell the user why. Do not retry unless another prompt would help.`

export const GENERATE_IMAGE_DESCRIPTION = `Generate or edit an image using the user's configured painting model.

Use this when:
- The user asks you to draw, paint, illustrate, or generate an image, picture, logo, or icon.
- The user asks you to modify an image that is attached or was generated before, and its FileEntry id is known.

Notes:
- Describe the desired image or edit vividly in the prompt.
- Pass image_ids only when editing or using existing images as references.
- Generation can take 10-60 seconds.
- Requires a painting model, chosen in Settings > Chats. If none is set this returns a configuration
  note — tell the user instead of retrying.`

/** The model that the user has chosen for pictures. */
export function resolveConfiguredPaintingModel(): ConfiguredPaintingModel | undefined {
  const uniqueModelId = application.get('PreferenceService').get('feature.paintings.default_model_id')
  if (!uniqueModelId || !isUniqueModelId(uniqueModelId)) return undefined
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  const support = providerRegistryService.getImageGenerationSupport(providerId, modelId)
  return { uniqueModelId, ...(support && { support }) }
}

/** Pictures that are there already, such as those that the person has attached. */
export const canEditPictures = (): boolean =>
  getToolModes(resolveConfiguredPaintingModel()?.support).includes('edit')

/** Agents have a tool of the same name, which is made of the same pieces. */
export async function generateImageFromPrompt(
  input: ParamValues,
  signal?: AbortSignal,
  model: ConfiguredPaintingModel | undefined = resolveConfiguredPaintingModel(),
): Promise<GenerateImageOutput> {
  if (!model) return { error: PAINTING_MODEL_NOT_CONFIGURED_NOTE }
  const { uniqueModelId, support } = model
  const ids = input['image_ids'] as string[] | undefined
  const mode: ToolMode = ids?.length ? 'edit' : 'generate'
  if (!getToolModes(support).includes(mode)) {
    return {
      error: mode === 'edit' ? PAINTING_EDIT_NOT_SUPPORTED_NOTE : PAINTING_GENERATE_NOT_SUPPORTED_NOTE,
    }
  }
  let inputImages: string[] | undefined
  if (mode === 'edit') {
    try {
      inputImages = await resolveInputImages(ids ?? [])
    } catch (error) {
      if (isCancellation(error, signal)) throw error
      logger.warn('Failed to resolve generate_image input images', error as Error)
      return { error: PAINTING_INPUT_IMAGE_ERROR_NOTE }
    }
  }
  try {
    const { files } = await application.get('AiService').generateImage({
      uniqueModelId,
      prompt: String(input['prompt']),
      mode,
      ...(inputImages && { inputImages }),
      paramValues: extractParamValues(input, support, mode),
      cleanupPolicy: 'manual',
      ...(signal && { requestOptions: { signal } }),
    })
    return files.map(({ id, name }) => ({ id, name }))
  } catch (error) {
    if (isCancellation(error, signal)) throw error
    logger.error('AiService.generateImage failed', { uniqueModelId }, error as Error)
    const reason = serializeError(error).message || 'The service gave no reason.'
    return { error: describeRefusal(reason), reason }
  }
}

const isCancellation = (error: unknown, signal?: AbortSignal) =>
  signal?.aborted === true || (error instanceof Error && error.name === 'AbortError')

function extractParamValues(
  input: ParamValues,
  support: ImageGenerationSupport | undefined,
  mode: ToolMode,
): ParamValues {
  const supports = Object.entries(support?.modes[mode]?.supports ?? {})
  const candidates = supports.filter(([key]) => !isAbsent(input[key])).map(([key]) => [key, input[key]])
  const values: ParamValues = buildParamsSchema(support, mode).parse(Object.fromEntries(candidates))
  const given = supports.filter(([key]) => values[key] !== undefined)
  const pairedKeyOf = (spec: (typeof supports)[number][1]) =>
    spec.type === 'size' ? spec.pairedEnumKey : undefined
  return Object.fromEntries([
    ...given.filter(([, spec]) => !pairedKeyOf(spec)).map(([key]) => [key, values[key]]),
    // A size of one's own takes the place of the one chosen from the list.
    ...given.filter(([, spec]) => pairedKeyOf(spec)).map(([key, spec]) => [pairedKeyOf(spec), values[key]]),
  ]) as ParamValues
}

const resolveInputImages = (ids: readonly string[]): Promise<string[]> =>
  Promise.all(
    ids.slice(0, MAX_INPUT_IMAGES).map(async (id) => {
      const { content, mime } = await application.get('FileManager').read(id, { encoding: 'base64' })
      if (!mime.startsWith('image/')) throw new Error(`FileEntry ${id} is not an image`)
      return `data:${mime};base64,${content}`
    }),
  )

export function paintingModelOutput(output: GenerateImageOutput): { type: 'text'; value: string } {
  if ('error' in output) return { type: 'text', value: output.error }
  const list = output.map(({ id, name }) => `${name} (${id})`).join(', ')
  const value = list ? `Generated ${output.length} image(s): ${list}` : 'Image generation returned no images.'
  return { type: 'text', value }
}

function buildGenerateImageTool(model?: ConfiguredPaintingModel): Tool<ParamValues, GenerateImageOutput> {
  const inputSchema = buildGenerateImageToolSchema(model?.support)
  return {
    description: GENERATE_IMAGE_DESCRIPTION,
    inputSchema,
    execute: (input, options) =>
      generateImageFromPrompt(
        inputSchema.parse(input),
        getToolCallContext(options).request.abortSignal,
        model,
      ),
    toModelOutput: ({ output }) => paintingModelOutput(output),
  }
}

export const createGenerateImageToolEntry = (): ToolEntry => ({
  name: 'generate_image',
  namespace: 'media',
  description: 'Generate an image from a text prompt',
  defer: 'auto',
  tool: buildGenerateImageTool() as Tool,
  buildTool: ({ paintingModel }) => buildGenerateImageTool(paintingModel) as Tool,
  applies: ({ paintingModel, assistant }) =>
    paintingModel !== undefined && assistant?.settings.enableGenerateImage === true,
})
