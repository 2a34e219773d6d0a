import type {
  KnowledgeAddConflict,
  KnowledgeAddConflictStrategy,
  KnowledgeAddItemInput,
  KnowledgeItemType,
} from '@shared/data/knowledge'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useAddKnowledgeItems } from '@renderer/hooks/knowledge'
import { listNames } from '@renderer/services/files/listNames'
import { formatErrorMessage } from '@renderer/services/errors'
import { telling } from '@renderer/services/tellFailure'

import {
  isSupportedKnowledgeFile,
  knowledgeFilePickerExtensions,
  toDirectoryInput,
  toFileInput,
  toUrlInputs,
} from './sourceInputs'

/** Sources on their way into the base, until they are there or the person gives up. */
export interface Addition {
  type: KnowledgeItemType
  /** What was asked for last; empty while the person still chooses. */
  inputs: KnowledgeAddItemInput[]
  /** What the base holds already, so that nothing was added. */
  conflicts?: KnowledgeAddConflict[]
  error?: string
}

/** Files and folders are chosen in the system's dialogs, notes and web pages in our own. */
export const hasPanel = (type: KnowledgeItemType): boolean => type === 'url' || type === 'note'

export type SourceAdder = ReturnType<typeof useAddSources>

export function useAddSources(baseId: string) {
  const { t } = useTranslation()
  const { submit: request, isSubmitting } = useAddKnowledgeItems(baseId)
  const [addition, setAddition] = useState<Addition>()
  const [resolution, setResolution] = useState<KnowledgeAddConflictStrategy>()

  const submit = async (
    type: KnowledgeItemType,
    inputs: KnowledgeAddItemInput[],
    strategy: KnowledgeAddConflictStrategy = 'detect',
  ) => {
    if (inputs.length === 0) return
    try {
      const result = await request(inputs, strategy)
      setAddition(result.status === 'added' ? undefined : { type, inputs, conflicts: result.conflicts })
    } catch (error) {
      setAddition({ type, inputs, error: formatErrorMessage(error) })
    }
  }
  /** Those that a base can read; the person hears of the others. */
  const keepSupported = <File extends { name: string }>(files: readonly File[]): File[] => {
    const supported = files.filter(({ name }) => isSupportedKnowledgeFile(name))
    const skipped = files.filter((file) => !supported.includes(file)).map(({ name }) => name)
    if (skipped.length > 0) {
      const count = skipped.length
      toast.warning({
        title: t('knowledge.data_source.add_dialog.unsupported_files_skipped', { count }),
        description: listNames(skipped),
      })
    }
    return supported
  }
  /** A file that is gone, or a link that leads nowhere, would keep out all others. */
  const toFileInputs = async (files: readonly { path: string; name: string }[]) => {
    const isThere = await Promise.all(
      files.map(({ path }) => window.api.file.get(path).then(Boolean, () => false)),
    )
    const lost = files.filter((_, at) => !isThere[at])
    if (lost.length > 0) {
      const description = listNames(lost.map(({ name }) => name))
      void toast.error({ title: t('chat.input.file_error'), description })
    }
    return files.filter((_, at) => isThere[at]).map(({ path, name }) => toFileInput(path, name))
  }
  const chooseFiles = async () => {
    const chosen = await window.api.file.select({
      properties: ['openFile', 'multiSelections'],
      filters: [{ name: 'Knowledge', extensions: knowledgeFilePickerExtensions }],
    })
    const files = (chosen ?? []).map(({ path, name, origin_name }) => ({ path, name: origin_name || name }))
    await submit('file', await toFileInputs(keepSupported(files)))
  }
  const chooseFolder = async () => {
    const folder = await window.api.file.selectFolder()
    if (folder) await submit('directory', [toDirectoryInput(folder)])
  }

  return {
    addition,
    isSubmitting,
    /** The answer to the conflicts that is being carried out. */
    resolution,
    submit,
    /** Lets the person choose what to add. */
    start(type: KnowledgeItemType) {
      if (hasPanel(type)) setAddition({ type, inputs: [] })
      else void telling(type === 'file' ? chooseFiles : chooseFolder)()
    },
    /** Files, folders and addresses of web pages alike. */
    drop(data: DataTransfer) {
      // The drop forgets its content once its event is over.
      const dropped = [...data.items].flatMap((item) => {
        const file = item.getAsFile()
        return file ? { file, name: file.name, isFolder: item.webkitGetAsEntry()?.isDirectory === true } : []
      })
      const address = data.getData('text/uri-list').split(/\r?\n/)[0]!
      return telling(async () => {
        const placed = await Promise.all(
          dropped.map(async (one) => ({ ...one, path: await window.api.file.getPathForFile(one.file) })),
        )
        const folders = placed.filter(({ isFolder }) => isFolder)
        const files = await toFileInputs(keepSupported(placed.filter(({ isFolder }) => !isFolder)))
        const inputs = [...folders.map(({ path }) => toDirectoryInput(path)), ...files]
        if (dropped.length > 0) await submit(folders.length > 0 ? 'directory' : 'file', inputs)
        else await submit('url', toUrlInputs(address) ?? [])
      })()
    },
    async resolve(strategy: KnowledgeAddConflictStrategy) {
      if (!addition) return
      setResolution(strategy)
      await submit(addition.type, addition.inputs, strategy)
      setResolution(undefined)
    },
    /** Back to the choice, where there is one. */
    dismissConflicts: () =>
      setAddition((now) => (now && hasPanel(now.type) ? { ...now, conflicts: undefined } : undefined)),
    close: () => setAddition(undefined),
  }
}
