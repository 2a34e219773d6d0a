import { use } from 'react'

const MAX_RECENT = 24

type CacheHooks = typeof import('@renderer/hooks/useCache')
let loading: Promise<CacheHooks> | undefined

/** Imported on first use, because the kit must not bring the cache into windows that have none. */
const loadCacheHooks = () => (loading ??= import('@renderer/hooks/useCache'))

/** The emojis used last, newest first, kept across restarts. Suspends on first use. */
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
