import type { CodeCli, CodeToolState, Preferences } from '@shared/data/preference'
import { useCallback, useMemo } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { preferenceService } from '@renderer/services/PreferenceService'

const KEY = 'feature.code_cli.tools'

export type ToolProviderConfig = CodeToolState['providers'][string]

export const EMPTY_TOOL_STATE: CodeToolState = { providers: {}, currentProviderId: null }
export const EMPTY_PROVIDER_CONFIG: ToolProviderConfig = { modelId: null, config: {} }

/** Earlier versions kept an empty text where no model was chosen. */
export function getToolState(cliTool: CodeCli, tools: Preferences[typeof KEY]): CodeToolState {
  const state = tools[cliTool] ?? EMPTY_TOOL_STATE
  const entries = Object.entries(state.providers)
  if (entries.every(([, { modelId }]) => (modelId as string) !== '')) return state
  const providers = entries.map(([id, entry]) => [id, { ...entry, modelId: entry.modelId || null }])
  return { ...state, providers: Object.fromEntries(providers) }
}

/** What the person has chosen for each tool, and the ways to change it. */
export function useToolStates() {
  const [tools] = usePreference(KEY)
  const update = useCallback(async (cliTool: CodeCli, change: (state: CodeToolState) => CodeToolState) => {
    // As it is now: a choice may have been stored since the page was drawn.
    const now = preferenceService.peek(KEY)
    await preferenceService.set(KEY, { ...now, [cliTool]: change(getToolState(cliTool, now)) })
  }, [])
  return useMemo(
    () => ({
      getState: (cliTool: CodeCli) => getToolState(cliTool, tools),
      update,
      upsertProviderConfig: (cliTool: CodeCli, providerId: string, change: Partial<ToolProviderConfig>) =>
        update(cliTool, (state) => {
          const entry = { ...(state.providers[providerId] ?? EMPTY_PROVIDER_CONFIG), ...change }
          return { ...state, providers: { ...state.providers, [providerId]: entry } }
        }),
      setCurrentProvider: (cliTool: CodeCli, currentProviderId: string | null) =>
        update(cliTool, (state) => ({ ...state, currentProviderId })),
      reorderProviders: (cliTool: CodeCli, ids: readonly string[]) =>
        update(cliTool, (state) => {
          const ordered = ids.map((id, sortIndex) => [
            id,
            { ...(state.providers[id] ?? EMPTY_PROVIDER_CONFIG), sortIndex },
          ])
          return { ...state, providers: { ...state.providers, ...Object.fromEntries(ordered) } }
        }),
    }),
    [tools, update],
  )
}
