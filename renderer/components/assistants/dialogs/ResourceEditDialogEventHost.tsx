import { lazy, Suspense, useCallback, useEffect, useState } from 'react'

import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import type { ResourceEditTarget } from './editTarget'

const Host = lazy(async () => ({
  default: (await import('./ResourceEditDialogHost')).ResourceEditDialogHost,
}))

/** Stands in every tab, and in the one that is shown it shows the dialogs that `openResourceEditDialog` asks for. */
export function ResourceEditDialogEventHost() {
  const [target, setTarget] = useState<ResourceEditTarget>()
  useEffect(() => EventEmitter.on<ResourceEditTarget>(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG, setTarget), [])
  const clear = useCallback((closed: ResourceEditTarget) => {
    // The next one may have been asked for meanwhile.
    setTarget((current) => (current === closed ? undefined : current))
  }, [])
  if (!target) return null
  return (
    <Suspense>
      <Host target={target} onClosed={clear} />
    </Suspense>
  )
}
