import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { fileURLToPath } from 'node:url'

import type { AgentSessionMessage } from '@shared/data/agent'
import type { FilePart, MessagePart } from '@shared/data/message'
import { isVisionModel, parseUniqueModelId } from '@shared/data/model'

import { canEditPictures } from '../../ai/images/generateImageTool'
import { prepareChatMessages } from '../../ai/requests/messages/attachments'
import { parseDataUrl } from '../../ai/requests/messages/dataUrl'
import { wrapSteerReminder } from '../../ai/stream/turns/steerReminder'
import { modelService } from '../../data/model/ModelService'
import { collectAssistantFileAttachments } from '../../files/assistantAttachments'

type Content = SDKUserMessage['message']['content']
type Block = Exclude<Content, string>[number]

interface ContentOptions {
  modelId: string
  /** The person said it while the agent was still at work. */
  isSteer?: boolean
  /** The agent has a tool that reads attached files by their handles. */
  canReadAttachments?: boolean
}

/** What the person said, in the program's form: documents as text, pictures for models that see. */
export async function toSdkContent(
  { id, data }: Pick<AgentSessionMessage, 'id' | 'data'>,
  { modelId, isSteer = false, canReadAttachments = false }: ContentOptions,
): Promise<Content> {
  const files = data.parts.filter((part) => part.type === 'file')
  const image = seesPictures(modelId)
  const [prepared] = await prepareChatMessages([{ id, role: 'user', parts: data.parts }], {
    nativeSupport: { image, pdf: false, audio: false, video: false },
    mayReadLocalFiles: true,
    canEditPictures: canEditPictures(),
  })
  const blocks = prepared!.parts.flatMap((part) => toBlock(part, image))
  const manifest = canReadAttachments ? listHandles(data.parts) : listPaths(files)
  if (manifest) blocks.push({ type: 'text', text: manifest })
  const texts = blocks.flatMap((block) => (block.type === 'text' ? block.text : []))
  // Commands such as "/compact" are known by their text alone.
  if (texts.length === blocks.length) {
    const text = texts.join('\n\n')
    if (/^\s*\/fast\b/.test(text)) {
      throw new Error('The /fast command is unavailable; use the host Fast control instead')
    }
    return isSteer && text.trim() ? wrapSteerReminder(text) : text
  }
  return isSteer ? [{ type: 'text', text: wrapSteerReminder('') }, ...blocks] : blocks
}

export const textOf = ({ data }: Pick<AgentSessionMessage, 'data'>): string =>
  data.parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')

function seesPictures(uniqueModelId: string): boolean {
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  return isVisionModel(modelService.getByKey(providerId, modelId))
}

function toBlock(part: MessagePart, image: boolean): Block[] {
  if (part.type === 'text') return part.text.trim() ? [{ type: 'text', text: part.text }] : []
  if (part.type !== 'file') return []
  const name = part.filename ?? 'picture'
  if (!image) return [{ type: 'text', text: `[The attached picture "${name}" can't be seen by this model.]` }]
  const picture = parseDataUrl(part.url)
  if (!picture?.isBase64) return [{ type: 'image', source: { type: 'url', url: part.url } }]
  const source = { type: 'base64', media_type: part.mediaType as 'image/png', data: picture.data } as const
  return [{ type: 'image', source }]
}

// ---- the files themselves, with which an agent may want to work -----------------------------------------------

const listHandles = (parts: MessagePart[]): string | undefined =>
  list(
    collectAssistantFileAttachments([{ parts }]).map(({ displayName, handle }) => [
      displayName,
      `handle: ${handle}`,
    ]),
  )

const listPaths = (files: FilePart[]): string | undefined =>
  list(
    files.flatMap(({ url, filename = 'file' }) =>
      url.startsWith('file:') ? [[filename, `path: ${fileURLToPath(url)}`]] : [],
    ),
  )

function list(entries: string[][]): string | undefined {
  if (entries.length === 0) return undefined
  return [
    'Attachment manifest:',
    ...entries.map(([name, where]) => `- ${JSON.stringify(name)} (${where})`),
  ].join('\n')
}
