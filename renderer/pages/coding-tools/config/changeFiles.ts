import type { CodeCli } from '@shared/data/preference'
import type { CliConfigFile } from '@shared/ipc/codingTools'

import { changeConfigFile, parseConfigFile } from './formats'
import type { ConfigBlob } from './options'
import { isSameValue, takePaths } from './settings'
import {
  type Aim,
  CLI_CONFIG_ADAPTERS,
  type CliConfigAdapter,
  type CliConnection,
  type ToolFiles,
  withoutListedModels,
} from './tools'

/** The tool's files as they would be with this model. */
export const connectFiles = (
  cliTool: CodeCli,
  files: readonly CliConfigFile[],
  aim: Aim,
  blob: ConfigBlob,
): CliConfigFile[] =>
  changeFiles(cliTool, files, (before, adapter) => {
    const clean = takeBack(withoutListedModels(before), {}, adapter)
    return adapter.connect(adapter.applyOptions(clean, blob), aim, blob)
  })

/** Options alone; where the tool's model is stays as it was. */
export const changeOptions = (cliTool: CodeCli, files: readonly CliConfigFile[], blob: ConfigBlob) =>
  changeFiles(cliTool, files, (before, adapter) => adapter.applyOptions(before, blob))

/**
 * Without us: what stood in our places before our first change is there again, and with it the tool's own way to its
 * models. The person's options for that way are added.
 */
export function clearFiles(
  cliTool: CodeCli,
  files: readonly CliConfigFile[],
  ownLoginBlob?: ConfigBlob,
): CliConfigFile[] {
  const originals = parseFiles(files, ({ original }) => original)
  const cleared = changeFiles(cliTool, files, (before, adapter) => {
    const own = takeBack(withoutListedModels(before), originals, adapter)
    return ownLoginBlob && Object.keys(ownLoginBlob).length > 0
      ? adapter.applyOptions(own, ownLoginBlob)
      : own
  })
  return cleared.map((file) => {
    const { target, content, original } = file
    if (content === null || original === undefined) return file
    const settings = parseConfigFile(target, content)
    if (original === null) return Object.keys(settings).length > 0 ? file : { ...file, content: null }
    // Word for word, with the comments that our changes may have cost.
    return isSameValue(settings, originals[target]) ? { ...file, content: original } : file
  })
}

export const readConnection = (cliTool: CodeCli, files: readonly CliConfigFile[]): CliConnection | null => {
  const connection = CLI_CONFIG_ADAPTERS[cliTool]?.readConnection(parseFiles(files))
  return connection && Object.values(connection).some(Boolean) ? connection : null
}

export const readOptions = (cliTool: CodeCli, files: readonly CliConfigFile[]): ConfigBlob =>
  CLI_CONFIG_ADAPTERS[cliTool]?.readOptions(parseFiles(files)) ?? {}

/** Throws what is wrong with them, before a tool has to find out. */
export const checkFiles = (files: readonly CliConfigFile[]): void => void parseFiles(files)

// ---- the way there and back ---------------------------------------------------------------------------------------

function changeFiles(
  cliTool: CodeCli,
  files: readonly CliConfigFile[],
  change: (files: ToolFiles, adapter: CliConfigAdapter) => ToolFiles,
): CliConfigFile[] {
  const adapter = CLI_CONFIG_ADAPTERS[cliTool]
  if (!adapter) return [...files]
  const before = parseFiles(files)
  const after = change(before, adapter)
  return files.map((file) => {
    const { target, content } = file
    const settings = after[target] ?? {}
    if (content === null && Object.keys(settings).length === 0) return file
    return { ...file, content: changeConfigFile(target, content ?? '', settings) }
  })
}

const parseFiles = (
  files: readonly CliConfigFile[],
  textOf: (file: CliConfigFile) => string | null | undefined = ({ content }) => content,
): ToolFiles =>
  Object.fromEntries(
    files.map((file) => [file.target, parseConfigFile(file.target, textOf(file) ?? '', file.path)]),
  )

/** Our places get what stands there in the other files: mostly nothing. */
function takeBack(files: ToolFiles, source: ToolFiles, adapter: CliConfigAdapter): ToolFiles {
  const places = Object.entries(adapter.managed(files)) as [keyof ToolFiles, string[][]][]
  return places.reduce(
    (result, [target, paths]) => ({
      ...result,
      [target]: takePaths(result[target] ?? {}, source[target] ?? {}, paths),
    }),
    files,
  )
}
