import {
  archiveExts,
  audioExts,
  imageExts,
  readableDocumentExts,
  textExts,
  videoExts,
} from '@shared/data/file'
import type { Model } from '@shared/data/model'
import { useMemo } from 'react'

/** Several models may answer in a chat; without any the fallback does. */
interface ChatModels {
  models: readonly Model[]
  fallbackModel?: Model | null
}

interface ComposerFileCapabilities {
  canAddImageFile: boolean
  canAddTextFile: boolean
  /** With their dots. */
  supportedExts: readonly string[]
}

const ALL_EXTS = [
  ...new Set([imageExts, audioExts, videoExts, readableDocumentExts, textExts, archiveExts].flat()),
]
const NOTHING: ComposerFileCapabilities = { canAddImageFile: false, canAddTextFile: false, supportedExts: [] }

const readsFiles = ({ capabilities, inputModalities }: Model, kind: 'audio' | 'video'): boolean =>
  capabilities.includes(`${kind}-recognition`) || (inputModalities?.includes(kind) ?? false)

/** Which files a composer takes, by who will read them: the models of a chat, or the one model of an agent. */
export function useComposerFileCapabilities(
  input: ChatModels | Model | null | undefined,
): ComposerFileCapabilities {
  const chat = input && 'models' in input ? input : undefined
  const models = chat?.models
  const fallbackModel = chat?.fallbackModel
  const hasModel = Boolean(input)
  return useMemo(() => {
    if (!models)
      return hasModel ? { canAddImageFile: true, canAddTextFile: true, supportedExts: ALL_EXTS } : NOTHING
    const readers = models.length > 0 ? models : fallbackModel ? [fallbackModel] : []
    const canRead = (kind: 'audio' | 'video') =>
      readers.length > 0 && readers.every((model) => readsFiles(model, kind))
    return {
      canAddImageFile: true,
      canAddTextFile: true,
      supportedExts: [
        ...imageExts,
        ...(canRead('audio') ? audioExts : []),
        ...(canRead('video') ? videoExts : []),
        ...readableDocumentExts,
        ...textExts,
      ],
    }
  }, [models, fallbackModel, hasModel])
}
