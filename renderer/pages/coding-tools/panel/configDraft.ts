import type { UniqueModelId } from '@shared/data/model'
import type { CodeCli } from '@shared/data/preference'
import type { CliConfigFile } from '@shared/ipc/codingTools'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { changeOptions, checkFiles, readConnection, readOptions } from '../config/changeFiles'
import { type ConfigBlob, hasClaudeDetailedModels, sanitizeConfigBlob } from '../config/options'
import type { CliConnection } from '../config/tools'

/** What the panel of a provider shows until it is saved. */
export interface ConfigDraft {
  modelId: UniqueModelId | null
  config: ConfigBlob
  /** As they would be written. */
  files: readonly CliConfigFile[]
  /** Set while the files lead somewhere else than to this provider and model. They are shown as they are then. */
  foreign: CliConnection | null
  /** The person has written into the files. */
  isEdited: boolean
  error: string
}

export type ClaudeModelMode = 'common' | 'detailed'

export const createInitialDraft = (
  cliTool: CodeCli,
  { modelId, config }: Pick<ConfigDraft, 'modelId' | 'config'>,
): ConfigDraft => ({
  modelId,
  config: sanitizeConfigBlob(cliTool, config),
  files: [],
  foreign: null,
  isEdited: false,
  error: '',
})

export const getClaudeModelMode = (cliTool: CodeCli, config: ConfigBlob): ClaudeModelMode =>
  cliTool === 'claude-code' && hasClaudeDetailedModels(config) ? 'detailed' : 'common'

/** With a model for each kind of work the files name no other. */
const pinnedModelOf = (cliTool: CodeCli, { modelId, config }: Pick<ConfigDraft, 'modelId' | 'config'>) =>
  getClaudeModelMode(cliTool, config) === 'detailed' ? null : modelId

/** Two drafts that mean the same have the same. Where the files are and what went wrong is no part of it. */
export const createDraftSnapshot = ({ modelId, config, files, foreign }: ConfigDraft): string =>
  JSON.stringify([modelId ?? '', config, files.map(({ target, content }) => [target, content]), foreign])

export interface DraftTools {
  cliTool: CodeCli
  /** The files for this choice, made from those given. */
  build: (
    choice: Pick<ConfigDraft, 'modelId' | 'config'>,
    files: readonly CliConfigFile[],
  ) => Promise<readonly CliConfigFile[]>
  matches: (connection: CliConnection, modelId: UniqueModelId | null) => Promise<boolean>
}

/** The draft with the files that belong to its choice. A failure stands in it. */
export async function buildDraft(
  draft: ConfigDraft,
  files: readonly CliConfigFile[],
  { build }: DraftTools,
): Promise<ConfigDraft> {
  const managed = { ...draft, foreign: null, error: '' }
  try {
    return { ...managed, files: await build(draft, files) }
  } catch (error) {
    return { ...managed, files, error: getErrorMessage(error) }
  }
}

/** The first draft of a panel. Only the provider that is switched on can find its files changed by others. */
export async function loadInitialConfigDraft(
  seed: ConfigDraft,
  files: readonly CliConfigFile[],
  isCurrent: boolean,
  tools: DraftTools,
): Promise<ConfigDraft> {
  try {
    const connection = isCurrent ? readConnection(tools.cliTool, files) : null
    if (connection && !(await tools.matches(connection, pinnedModelOf(tools.cliTool, seed))))
      return { ...seed, config: readOptions(tools.cliTool, files), files, foreign: connection }
  } catch (error) {
    return { ...seed, files, error: getErrorMessage(error) }
  }
  const isFirst = !seed.modelId && Object.keys(seed.config).length === 0
  return buildDraft(isFirst ? { ...seed, config: ownOptions(tools.cliTool, files) } : seed, files, tools)
}

/** What the person had chosen in the tool itself, such as to send no statistics. The models were those of another service. */
function ownOptions(cliTool: CodeCli, files: readonly CliConfigFile[]): ConfigBlob {
  const theirs = files.map((file) =>
    file.original === undefined ? file : { ...file, content: file.original },
  )
  const { env: _models, ...options } = readOptions(cliTool, theirs)
  return options
}

/** The person has written into the files: what is chosen follows them, as far as it can be read. */
export async function followEditedFiles(
  draft: ConfigDraft,
  files: readonly CliConfigFile[],
  { cliTool, matches }: DraftTools,
): Promise<ConfigDraft> {
  const edited = { ...draft, files, isEdited: true }
  try {
    checkFiles(files)
    const connection = readConnection(cliTool, files)
    const config = readOptions(cliTool, files)
    const modelId = pinnedModelOf(cliTool, { ...draft, config })
    const isForeign = connection !== null && !(await matches(connection, modelId))
    return {
      ...edited,
      config,
      foreign: isForeign ? connection : null,
      error: '',
    }
  } catch (error) {
    return { ...edited, error: getErrorMessage(error) }
  }
}

/** Where the files lead is the person's affair; the options are still ours to write. */
export const changeForeignOptions = (
  cliTool: CodeCli,
  draft: ConfigDraft,
  config: ConfigBlob,
): ConfigDraft => ({
  ...draft,
  config,
  files: changeOptions(cliTool, draft.files, config),
  isEdited: true,
})
