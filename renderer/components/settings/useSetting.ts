import type { PreferenceKey, Preferences } from '@shared/data/preference'
import { useCallback } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import { tellFailure } from '@renderer/services/tellFailure'

/**
 * A setting for a control, which stores each change at once. When it can't be stored, the person is told and the
 * control shows the stored value again; the setter answers whether it was.
 */
export function useSetting<Key extends PreferenceKey>(
  key: Key,
): [value: Preferences[Key], store: (value: Preferences[Key]) => Promise<boolean>] {
  const [value, setValue] = usePreference(key)
  const store = useCallback(
    async (next: Preferences[Key]) => {
      try {
        await setValue(next) // It logs a failure under the setting's name.
        return true
      } catch (error) {
        tellFailure(error, 'settings.save_failed')
        return false
      }
    },
    [setValue],
  )
  return [value, store]
}
