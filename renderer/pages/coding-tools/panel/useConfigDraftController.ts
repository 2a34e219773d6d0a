import type { UniqueModelId } from '@shared/data/model'
import type { CliConfigFile } from '@shared/ipc/codingTools'
import { useEffect, useEffectEvent, useRef, useState } from 'react'

import { formatErrorMessage } from '@renderer/services/errors'
import { tellFailure } from '@renderer/services/tellFailure'

import { type ConfigBlob, stripClaudeDetailedModels } from '../config/options'
import { readCliConfigFiles } from '../config/writing'
import type { ToolProviderConfig } from '../tools/toolState'
import {
  buildDraft,
  changeForeignOptions,
  type ClaudeModelMode,
  type ConfigDraft,
  createDraftSnapshot,
  createInitialDraft,
  type DraftTools,
  followEditedFiles,
  getClaudeModelMode,
  loadInitialConfigDraft,
} from './configDraft'

export interface ConfigSubmission {
  modelId: UniqueModelId | null
  config: ConfigBlob
  /** Only what the person has written into them; else they are made anew from what is on the disk by then. */
  edited?: { files: readonly CliConfigFile[]; basedOn: readonly CliConfigFile[] }
  /** The files lead somewhere else, and are to be written just so. */
  cliConfigOnly?: boolean
}

interface ControllerOptions {
  tools: DraftTools
  settings: ToolProviderConfig
  isCurrent: boolean
  /** Providers and models are known. */
  isReady: boolean
  onSubmit: (submission: ConfigSubmission) => Promise<void>
  onClose: () => void
}

/** What is chosen in an open panel, with the files as they would be. */
export function useConfigDraftController({
  tools,
  settings,
  isCurrent,
  isReady,
  onSubmit,
  onClose,
}: ControllerOptions) {
  const { cliTool } = tools
  const [draft, setDraft] = useState(() => createInitialDraft(cliTool, settings))
  const [initialMode] = useState(() => getClaudeModelMode(cliTool, draft.config))
  const [claudeModelMode, setClaudeModelMode] = useState(initialMode)
  const [initialSnapshot, setInitialSnapshot] = useState<string>()
  const [isSubmitting, setIsSubmitting] = useState(false)
  const onDisk = useRef<readonly CliConfigFile[]>([])
  const latestLoad = useRef(0)

  /** The choice shows at once, its files when they are made; an older answer never replaces a newer one. */
  const follow = async (next: Promise<ConfigDraft>): Promise<ConfigDraft | undefined> => {
    const load = ++latestLoad.current
    const loaded = await next
    if (latestLoad.current !== load) return undefined
    setDraft(loaded)
    return loaded
  }

  const load = useEffectEvent(async () => {
    const read = async () => {
      try {
        onDisk.current = await readCliConfigFiles(cliTool)
      } catch (error) {
        return { ...draft, error: formatErrorMessage(error) }
      }
      return loadInitialConfigDraft(draft, onDisk.current, isCurrent, tools)
    }
    const loaded = await follow(read())
    if (loaded) setInitialSnapshot(createDraftSnapshot(loaded))
  })
  useEffect(() => {
    if (isReady) void load()
  }, [isReady])

  const change = (next: Partial<Pick<ConfigDraft, 'modelId' | 'config'>>) => {
    const changed = { ...draft, ...next }
    if (draft.foreign && next.config && next.modelId === undefined) {
      setDraft(changeForeignOptions(cliTool, draft, next.config))
      return
    }
    setDraft(changed)
    void follow(buildDraft(changed, draft.isEdited ? draft.files : onDisk.current, tools))
  }

  const submission = (): ConfigSubmission => {
    const { modelId, files, isEdited } = draft
    const config =
      cliTool === 'claude-code' && claudeModelMode === 'common'
        ? stripClaudeDetailedModels(draft.config)
        : draft.config
    return {
      modelId,
      config,
      ...(isEdited && { edited: { files, basedOn: onDisk.current } }),
      ...(draft.foreign && { cliConfigOnly: true }),
    }
  }

  const save = async () => {
    setIsSubmitting(true)
    try {
      await onSubmit(submission())
      onClose()
    } catch (error) {
      tellFailure(error, 'code.apply_failed', 'Failed to save CLI provider config')
    } finally {
      setIsSubmitting(false)
    }
  }

  const isDirty =
    initialSnapshot !== undefined &&
    (createDraftSnapshot(draft) !== initialSnapshot ||
      (initialMode === 'detailed' && claudeModelMode === 'common'))
  return {
    draft,
    isDirty,
    isSubmitting,
    claudeModelMode,
    change,
    changeClaudeModelMode(mode: ClaudeModelMode) {
      setClaudeModelMode(mode)
      if (mode === 'common') change({ config: stripClaudeDetailedModels(draft.config) })
    },
    changeFiles: (files: readonly CliConfigFile[]) => {
      setDraft({ ...draft, files, isEdited: true })
      void follow(followEditedFiles(draft, files, tools))
    },
    /** Away from where others have led the tool. */
    takeOver: () => void follow(buildDraft({ ...draft, isEdited: false }, onDisk.current, tools)),
    save,
  }
}
