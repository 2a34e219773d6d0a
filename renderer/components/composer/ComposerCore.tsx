import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'

import { cn } from '@renderer/components/kit'

import { useActiveComposerOverride } from './overrides'

interface ComposerCoreProps {
  /** The page's own composer. It stays as it is while something else has its place. */
  fallback: ReactNode
  /** For what takes its place. */
  className?: string
}

/** The place of the composer. */
export function ComposerCore({ fallback, className }: ComposerCoreProps) {
  const override = useActiveComposerOverride()
  const primary = useRef<HTMLDivElement>(null)
  useFocusHandOver(primary, override !== undefined)
  return (
    <div
      data-ui="chat.composer-core"
      data-composer-core
      data-composer-active-override={override?.id}
      className="relative shrink-0"
    >
      <div
        ref={primary}
        data-composer-primary-layer
        data-composer-active-layer={override ? undefined : true}
        className={cn(override && 'pointer-events-none invisible absolute inset-x-0 bottom-0')}
      >
        {fallback}
      </div>
      {override && (
        <div key={override.id} data-composer-override-layer data-composer-active-layer>
          {override.render({ className })}
        </div>
      )}
    </div>
  )
}

/** Who was writing when a question came goes on writing after it. */
function useFocusHandOver(primary: RefObject<HTMLElement | null>, isCovered: boolean): void {
  const writer = useRef<HTMLElement>(undefined)
  useLayoutEffect(() => {
    const layer = primary.current!
    const { activeElement } = document
    if (isCovered && layer.contains(activeElement)) writer.current = activeElement as HTMLElement
    // Only now, for it takes the focus away.
    layer.toggleAttribute('inert', isCovered)
    if (isCovered) return
    const isElsewhere = activeElement && activeElement !== document.body
    if (!isElsewhere) writer.current?.focus({ preventScroll: true })
    writer.current = undefined
  }, [primary, isCovered])
}
