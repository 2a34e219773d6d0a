import { useMemo } from 'react'

import { useMultiplePreferences } from '@renderer/hooks/usePreference'

const defaultKeys = {
  chat: 'chat.default_model_id',
  quick: 'feature.quick_assistant.model_id',
  translate: 'feature.translate.model_id',
} as const

/** Models that the application falls back on: they can't be removed. */
export function useDefaultModelIds(): ReadonlySet<string> {
  const [{ chat, quick, translate }] = useMultiplePreferences(defaultKeys)
  return useMemo(
    () => new Set([chat, quick, translate].filter((id) => id !== null)),
    [chat, quick, translate],
  )
}
