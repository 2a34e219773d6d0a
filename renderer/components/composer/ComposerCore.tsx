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
  const substitute = useRef<HTMLDivElement>(null)
  useFocusHandOver(primary, substitute, override?.id)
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
        <div
          key={override.id}
          ref={substitute}
          tabIndex={-1}
          data-composer-override-layer
          data-composer-active-layer
          className="outline-none"
        >
          {override.render({ className })}
        </div>
      )}
    </div>
  )
}

/**
 * Who was writing when a question came goes on writing after it. Meanwhile the next Tab leads to the answers, but no key that
 * was meant for the text gives one.
 */
function useFocusHandOver(
  primary: RefObject<HTMLElement | null>,
  substitute: RefObject<HTMLElement | null>,
  substituteId: string | undefined,
): void {
  const writer = useRef<HTMLElement>(undefined)
  useLayoutEffect(() => {
    const layer = primary.current!
    const isCovered = substituteId !== undefined
    const { activeElement } = document
    const isWriting = layer.contains(activeElement)
    if (isCovered && isWriting) writer.current = activeElement as HTMLElement
    // Only now, for it takes the focus away.
    layer.toggleAttribute('inert', isCovered)
    const isElsewhere = activeElement && activeElement !== document.body && !isWriting
    if (writer.current && !isElsewhere) {
      const next = isCovered ? substitute.current : writer.current
      next?.focus({ preventScroll: true })
    }
    if (!isCovered) writer.current = undefined
  }, [primary, substitute, substituteId])
}
