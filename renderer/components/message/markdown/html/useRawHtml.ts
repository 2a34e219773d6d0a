import { useCallback, useState } from 'react'
import type { Pluggable } from 'unified'

import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Markdown')

let loaded: Pluggable | undefined

/** The reader of HTML in Markdown. Few texts hold any, and it is as large as everything else; so it comes on demand. */
export function useRawHtml(): { rehypeRaw: Pluggable | undefined; loadRehypeRaw: () => void } {
  const [plugin, setPlugin] = useState(() => ({ rehypeRaw: loaded }))
  const loadRehypeRaw = useCallback(() => {
    import('rehype-raw').then(
      ({ default: rehypeRaw }) => setPlugin({ rehypeRaw: (loaded = rehypeRaw) }),
      (error: unknown) => logger.error('HTML in messages can not be shown', error),
    )
  }, [])
  return { ...plugin, loadRehypeRaw }
}
