import type { CliConfigTarget } from '@shared/data/codingTool'
import type { EndpointType, Model } from '@shared/data/model'
import { CodeCli } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'

import { BLOB_SPECS, type ConfigBlob, sanitizeConfigBlob } from '../options'
import { type Settings, type SettingsPath, takePaths, writePath } from '../settings'

/**
 * What each coding tool wants in its files. The files belong to the person: an adapter names every place that we write to,
 * and nothing else of them is touched. `changeFiles.ts` does the work.
 */
export interface CliConfigAdapter {
  /** Every place that we write to, and those that would overrule it. */
  managed: (files: ToolFiles) => Partial<Record<CliConfigTarget, readonly SettingsPath[]>>
  /** Points the tool at a model. */
  connect: (files: ToolFiles, aim: Aim, blob: ConfigBlob) => ToolFiles
  applyOptions: (files: ToolFiles, blob: ConfigBlob) => ToolFiles
  readConnection: (files: ToolFiles) => CliConnection
  readOptions: (files: ToolFiles) => ConfigBlob
}

export type ToolFiles = Partial<Record<CliConfigTarget, Settings>>

/** The model that a tool is to use, and the way to it. */
export interface Aim {
  provider: Provider
  apiKey: string
  model: string
  modelLabel: string
  /** Absent when its record couldn't be read. */
  record?: Model
  /** How many tokens any of the tool's models can read. Left to itself, a tool takes unknown models for larger ones. */
  contextWindow?: number
  endpoint: { type: EndpointType; baseUrl: string }
  /** False: the tool gets a model for each kind of work instead. */
  writePrimaryModel: boolean
}

export interface CliConnection {
  baseUrl?: string
  apiKey?: string
  model?: string
}

/** Begins the name of every entry that we make in a list of the person's own. */
export const ZENTRI_PROVIDER_PREFIX = 'zentri-'
export const OURS = `${ZENTRI_PROVIDER_PREFIX}*`

export const entryName = ({ id }: Provider) => ZENTRI_PROVIDER_PREFIX + id.replace(/[^\w-]+/g, '-')

export const asText = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

type Change = readonly [path: SettingsPath, value: unknown]

export const change = (files: ToolFiles, target: CliConfigTarget, ...changes: Change[]): ToolFiles => ({
  ...files,
  [target]: changes.reduce((result, [path, value]) => writePath(result, path, value), files[target] ?? {}),
})

/** Most tools have their options in the form in which we keep them. */
export function sameForm(cliTool: CodeCli, target: CliConfigTarget) {
  const paths = BLOB_SPECS[cliTool]!.paths
  return {
    paths,
    applyOptions: (files: ToolFiles, blob: ConfigBlob): ToolFiles => ({
      ...files,
      [target]: takePaths(files[target] ?? {}, blob, paths),
    }),
    readOptions: (files: ToolFiles): ConfigBlob => sanitizeConfigBlob(cliTool, files[target]),
  }
}
