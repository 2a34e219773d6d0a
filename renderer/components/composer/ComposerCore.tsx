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
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { Button, cn } from '@renderer/components/kit'

import { hasInputMethod } from './inputMethod'
import { isLooseKey, isLooseLetter, MODIFIERS, passOn } from './looseKeys'
import { type ComposerOverride, useActiveComposerOverride } from './overrides'
import { useWriting } from './useWriting'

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
  const { override, waiting, show, writingHandlers } = usePatientOverride(primary, substitute)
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
        className={cn(
          override && 'pointer-events-none absolute inset-x-0 bottom-0 opacity-0 inert:invisible',
        )}
        onBlur={({ currentTarget }) => {
          if (override && document.hasFocus()) currentTarget.inert = true
        }}
        {...writingHandlers}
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
      className="outline-none"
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

const LOOK_MS = 250

/** Also what an input method makes a text of. */
const isText = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  !(ctrlKey || metaKey || altKey) && (key.length === 1 || ['Process', 'Dead', 'Backspace'].includes(key))

/**
 * What is to take the composer's place, but not in the middle of a sentence: whoever writes goes on writing, and whoever
 * begins to write gets the composer back. Until a pause it waits above the text; after Escape, until it is asked for.
 */
function usePatientOverride(
  primary: RefObject<HTMLElement | null>,
  substitute: RefObject<HTMLElement | null>,
) {
  const wanted = useActiveComposerOverride()
  const { isWriting, handlers } = useWriting()
  const [wantedId, setWantedId] = useState(wanted?.id)
  const [waitsFor, setWaitsFor] = useState<'pause' | 'call'>()
  if (wanted?.id !== wantedId) {
    setWantedId(wanted?.id)
    // Decided before anything is drawn: taking the focus away would already end a word that is being composed.
    setWaitsFor(wanted && isWriting() ? 'pause' : undefined)
  }
  const override = waitsFor ? undefined : wanted

  useEffect(() => {
    if (waitsFor !== 'pause') return
    const timer = setInterval(() => {
      if (!isWriting()) setWaitsFor(undefined)
    }, LOOK_MS)
    return () => clearInterval(timer)
  }, [waitsFor, isWriting])

  const beginToWrite = useEffectEvent((event: KeyboardEvent) => {
    const isUnderCover = primary.current!.contains(event.target as Node)
    // At once, so that the composer gets this very letter.
    if (isUnderCover ? isText(event) : isLooseLetter(event)) flushSync(() => setWaitsFor('pause'))
    else if (isUnderCover && !MODIFIERS.has(event.key)) {
      substitute.current!.focus({ preventScroll: true })
      passOn(event, substitute.current!)
    }
  })
  const putAside = useEffectEvent((event: KeyboardEvent) => {
    const isWithin = !event.defaultPrevented && substitute.current?.contains(event.target as Node)
    if (event.key !== 'Escape' || !(isWithin || isLooseKey(event))) return
    event.preventDefault()
    setWaitsFor('call')
  })
  const isCovered = override !== undefined
  useEffect(() => {
    if (!isCovered) return
    const begin = (event: KeyboardEvent) => beginToWrite(event)
    const put = (event: KeyboardEvent) => putAside(event)
    // Both before the composer hears of the key: it takes letters for itself, and Escape for the end of the turn. What
    // lies above the page comes first.
    window.addEventListener('keydown', begin, { capture: true })
    document.addEventListener('keydown', put)
    return () => {
      window.removeEventListener('keydown', begin, { capture: true })
      document.removeEventListener('keydown', put)
    }
  }, [isCovered])

  const show = () => {
    // It gets the focus back after the answer.
    primary.current?.querySelector<HTMLElement>('[contenteditable=true]')?.focus({ preventScroll: true })
    setWaitsFor(undefined)
  }
  return { override, waiting: waitsFor && wanted, show, writingHandlers: handlers }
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
    // The focus stays in the covered text: an input method would miss the first letter that leads back to it.
    if (isCovered && isWriting && hasInputMethod()) return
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
