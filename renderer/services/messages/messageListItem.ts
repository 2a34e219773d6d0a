import type { MessagePart, StoredUIMessage } from '@shared/data/message'
import { hasClearContextPart } from '@shared/data/message/parts'
import type { UniqueModelId } from '@shared/data/model'
import { createUniqueModelId, isUniqueModelId, parseUniqueModelId } from '@shared/data/model/uniqueModelId'

type Metadata = Partial<StoredUIMessage['metadata']>
type ModelSnapshot = Pick<
  NonNullable<NonNullable<Metadata['messageSnapshot']>['model']>,
  'id' | 'name' | 'provider' | 'group'
>

/** A message of a view, stored or live. */
export interface UiMessage {
  id: string
  role: StoredUIMessage['role']
  parts: MessagePart[]
  metadata?: Metadata
}

/** What a list needs of a message besides its parts. */
export interface MessageListItem {
  id: string
  role: UiMessage['role']
  assistantId: string
  topicId: string
  parentId: string | null
  /** The model no longer sees what stands before this message. */
  isContextBoundary?: true
  createdAt: string
  status: NonNullable<Metadata['status']>
  modelId?: string
  model?: ModelSnapshot
  messageSnapshot?: Metadata['messageSnapshot']
  siblingsGroupId?: number
  isActiveBranch?: boolean
  stats?: Metadata['stats'] & { totalTokens?: number }
}

interface ListModel {
  id: string
  name: string
  provider: string
  group: string
}

export function toMessageListItem(
  { id, role, parts, metadata = {} }: UiMessage,
  { assistantId, topicId }: { assistantId: string; topicId: string },
): MessageListItem {
  const { messageSnapshot, parentId, createdAt, siblingsGroupId, isActiveBranch, totalTokens } = metadata
  const model = messageSnapshot?.model ?? modelOfId(metadata.modelId)
  const ownModelId = role === 'assistant' ? resolveUniqueModelId(undefined, model) : undefined
  const stats = { ...metadata.stats, ...(totalTokens !== undefined && { totalTokens }) }
  return {
    id,
    role,
    assistantId,
    topicId,
    parentId: parentId ?? null,
    isContextBoundary: hasClearContextPart(parts) || undefined,
    createdAt: createdAt ?? '',
    status: role === 'assistant' ? (metadata.status ?? 'pending') : 'success',
    modelId: metadata.modelId ?? ownModelId,
    model,
    messageSnapshot,
    siblingsGroupId,
    isActiveBranch,
    stats: Object.keys(stats).length ? stats : undefined,
  }
}

function modelOfId(modelId: string | undefined): ListModel | undefined {
  if (!isUniqueModelId(modelId)) return undefined
  const { providerId, modelId: id } = parseUniqueModelId(modelId)
  return { id, name: id, provider: providerId, group: '' }
}

export function getMessageListItemModel({ model, modelId }: MessageListItem): ListModel | undefined {
  return model
    ? { id: model.id, name: model.name, provider: model.provider, group: model.group ?? '' }
    : modelOfId(modelId)
}

export function getMessageListItemModelName(item: MessageListItem): string {
  const model = getMessageListItemModel(item)
  return model?.name || model?.id || item.modelId || ''
}

export function resolveUniqueModelId(
  modelId: string | null | undefined,
  snapshot: Pick<ModelSnapshot, 'provider' | 'id'> | null | undefined,
): UniqueModelId | undefined {
  if (isUniqueModelId(modelId)) return modelId
  try {
    return snapshot ? createUniqueModelId(snapshot.provider, snapshot.id) : undefined
  } catch {
    return undefined // An old message may name a model that no provider could have today.
  }
}
