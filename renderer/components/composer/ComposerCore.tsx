import { HandIcon } from 'lucide-react'
import {
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'

import { isLooseKey } from './looseKeys'
import { type ComposerOverride, useActiveComposerOverride } from './overrides'

interface ComposerCoreProps {
  /** The page's own composer. It stays as it is while something else has its place. */
  fallback: ReactNode
  /** For what takes its place. */
  className?: string
}

/** The place of the composer. */
export function ComposerCore({ fallback, className }: ComposerCoreProps) {
  const primary = useRef<HTMLDivElement>(null)
  const substitute = useRef<HTMLDivElement>(null)
  const { override, waiting, show } = usePatientOverride(primary, substitute)
  useFocusHandOver(primary, substitute, override?.id)
  return (
    <div
      data-ui="chat.composer-core"
      data-composer-core
      data-composer-active-override={override?.id}
      className="relative shrink-0"
    >
      {waiting && <WaitingLine override={waiting} onShow={show} />}
      <div
        ref={primary}
        data-composer-primary-layer
        data-composer-active-layer={override ? undefined : true}
        className={cn(override && 'pointer-events-none invisible absolute inset-x-0 bottom-0')}
      >
        {fallback}
      </div>
      {override && (
        <Substitute key={override.id} ref={substitute} override={override} className={className} />
      )}
    </div>
  )
}

interface SubstituteProps {
  ref: RefObject<HTMLDivElement | null>
  override: ComposerOverride
  className: string | undefined
}

function Substitute({ ref, override: { title, question, render }, className }: SubstituteProps) {
  const [isHeard, setIsHeard] = useState(false)
  const name = `${title}: ${question}`
  return (
    <div
      ref={ref}
      tabIndex={-1}
      role="group"
      aria-label={name}
      data-composer-override-layer
      data-composer-active-layer
      className="ignore-early-clicks outline-none"
      onFocus={() => setIsHeard(true)}
    >
      {/* Whoever doesn't see it come hears of it; with the focus comes the name of the group. */}
      {!isHeard && (
        <p role="alert" className="sr-only">
          {name}
        </p>
      )}
      {render({ className })}
    </div>
  )
}

function WaitingLine({ override, onShow }: { override: ComposerOverride; onShow: () => void }) {
  const { t } = useTranslation()
  return (
    <div className="overflow-hidden [scrollbar-gutter:stable_both-edges]">
      <div className="mx-auto w-full max-w-[800px] px-6 pb-2 max-sm:px-3">
        <div
          role="status"
          data-ui="chat.waiting-request"
          className="flex items-center gap-2 rounded-xl border bg-field py-1 pr-1 pl-4 text-sm"
        >
          <HandIcon aria-hidden size={14} className="shrink-0 text-warning" />
          <span className="min-w-0 flex-1 truncate">{override.title}</span>
          <Button size="xs" variant="secondary" onClick={onShow}>
            {t('message.tools.approval.answer')}
          </Button>
        </div>
      </div>
    </div>
  )
}

/**
 * What is to take the composer's place, but not from somebody who is writing: there it waits above the text, and after Escape
 * too, until it is asked for.
 */
function usePatientOverride(
  primary: RefObject<HTMLElement | null>,
  substitute: RefObject<HTMLElement | null>,
) {
  const wanted = useActiveComposerOverride()
  const [wantedId, setWantedId] = useState(wanted?.id)
  const [isWaiting, setIsWaiting] = useState(false)
  if (wanted?.id !== wantedId) {
    setWantedId(wanted?.id)
    // Decided before anything is drawn: taking the focus away would already end a word that is being composed.
    setIsWaiting(wanted !== undefined && isWritingIn(primary.current))
  }
  const override = isWaiting ? undefined : wanted

  const putAside = useEffectEvent((event: KeyboardEvent) => {
    const isWithin = !event.defaultPrevented && substitute.current?.contains(event.target as Node)
    if (event.key !== 'Escape' || !(isWithin || isLooseKey(event))) return
    event.preventDefault()
    setIsWaiting(true)
  })
  const isCovered = override !== undefined
  useEffect(() => {
    if (!isCovered) return
    const put = (event: KeyboardEvent) => putAside(event)
    // Before the composer hears of the key, which ends the turn with it. What lies above the page comes first.
    document.addEventListener('keydown', put)
    return () => document.removeEventListener('keydown', put)
  }, [isCovered])

  const show = () => {
    // It gets the focus back after the answer.
    primary.current?.querySelector<HTMLElement>('[contenteditable=true]')?.focus({ preventScroll: true })
    setIsWaiting(false)
  }
  return { override, waiting: isWaiting ? wanted : undefined, show }
}

function isWritingIn(layer: HTMLElement | null): boolean {
  const field = layer?.querySelector<HTMLInputElement>(':focus:read-write')
  return Boolean(field?.value ?? field?.textContent)
}

/** Who was writing when a question came goes on writing after it. Meanwhile the next Tab leads to the answers. */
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
