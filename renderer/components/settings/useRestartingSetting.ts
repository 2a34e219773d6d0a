import type { PreferenceKey, Preferences } from '@shared/data/preference'

import { popup, useTimer } from '@renderer/components/kit'

import { useSetting } from './useSetting'

/** Long enough to see the control change. */
const RESTART_DELAY_MS = 500

/** A setting that only a new start takes up: the person is asked first, and then the application restarts. */
export function useRestartingSetting<Key extends PreferenceKey>(
  key: Key,
  question: (next: Preferences[Key]) => { title: string; content: string },
): [value: Preferences[Key], change: (value: Preferences[Key]) => Promise<void>] {
  const [value, store] = useSetting(key)
  const { setTimeoutTimer } = useTimer()
  const change = async (next: Preferences[Key]) => {
    if (next === value) return
    const isWanted = await popup.confirm({ ...question(next), centered: true })
    if (!isWanted || !(await store(next))) return
    setTimeoutTimer(key, () => void window.api.application.relaunch(), RESTART_DELAY_MS)
  }
  return [value, change]
}
