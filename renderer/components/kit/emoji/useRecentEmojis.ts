import { use } from 'react'

const MAX_RECENT = 24

type CacheHooks = typeof import('@renderer/hooks/useCache')
let loading: Promise<CacheHooks> | undefined

/** Fetched on first use: the library must not bring the cache into windows that have none. */
const loadCacheHooks = () => (loading ??= import('@renderer/hooks/useCache'))

/** The emojis that were chosen last, newest first; they outlast a restart. Suspends at its first use. */
export function useRecentEmojis() {
  const { usePersistCache } = use(loadCacheHooks())
  const [recent, setRecent] = usePersistCache('ui.emoji.recently_used')
  return {
    recent,
    pushRecent: (emoji: string) =>
      setRecent((before) => [emoji, ...before.filter((other) => other !== emoji)].slice(0, MAX_RECENT)),
    clearRecent: () => setRecent([]),
  }
}
