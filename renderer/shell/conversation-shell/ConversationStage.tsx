import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Avatar, AvatarFallback, AvatarImage, cn, EmojiIcon, Skeleton } from '@renderer/components/kit'

import { useOptionalRightPanelState } from './right-pane/RightPanelProvider'

type ComposerPlacement = 'home' | 'docked'

interface ConversationStageProps {
  /** "home": the composer stands in the middle of a conversation that has not begun. */
  placement: ComposerPlacement
  /** What was said; shown when docked. */
  main?: ReactNode
  /** Stands above the composer at home. */
  greeting?: ReactNode
  composer?: ReactNode
}

/** What was said, and the place to go on. */
export function ConversationStageCenter({ placement, main, greeting, composer }: ConversationStageProps) {
  const isCovered = useOptionalRightPanelState()?.presentationMaximized ?? false
  const isHome = placement === 'home'
  const place = useDockMotion(placement)
  return (
    <div data-ui="chat.conversation-stage-center" data-placement={placement} className="flex h-full flex-col">
      {/* In a low window the space below goes first. */}
      {isHome ? (
        <div className="flex min-h-0 flex-[1_1_10rem] items-end justify-center overflow-hidden px-6 pb-7">
          {greeting}
        </div>
      ) : (
        <div className={cn('flex min-h-0 flex-1 flex-col', isCovered && 'invisible')}>{main}</div>
      )}
      {/* One can write while a panel covers the conversation. */}
      <div ref={place} className={cn('relative shrink-0', isCovered && 'z-20')}>
        {composer}
      </div>
      {isHome && <div className="flex-[1.3_1000_13rem]" />}
    </div>
  )
}

/** With the first message the composer glides to its place below. */
function useDockMotion(placement: ComposerPlacement) {
  const place = useRef<HTMLDivElement>(null)
  const home = useRef<number>(undefined)
  useLayoutEffect(() => {
    const element = place.current!
    const { top } = element.getBoundingClientRect()
    if (placement === 'home') {
      home.current = top
      return
    }
    const way = home.current === undefined ? 0 : home.current - top
    home.current = undefined
    if (!way || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    element.animate([{ translate: `0 ${way}px` }, { translate: '0 0' }], {
      duration: 220,
      easing: 'cubic-bezier(0.2, 0, 0, 1)',
    })
  })
  return place
}

interface GreetingProps {
  /** An emoji, or the address of a picture. */
  avatar?: string
  title: string
}

export function ConversationGreeting({ avatar, title }: GreetingProps) {
  const isPicture = avatar !== undefined && /^(?:data|blob|https?|file):|^\//.test(avatar)
  return (
    <div data-ui="chat.conversation-greeting" className="flex flex-col items-center gap-4 text-center">
      {avatar &&
        (isPicture ? (
          <Avatar className="size-12">
            <AvatarImage src={avatar} alt="" />
            <AvatarFallback>🤖</AvatarFallback>
          </Avatar>
        ) : (
          <EmojiIcon emoji={avatar} size={48} fontSize={28} />
        ))}
      <h2 className="text-2xl font-semibold tracking-tight text-balance">{title}</h2>
    </div>
  )
}

/** Stands in for messages that are being read; for a short while nothing is better than something that flickers. */
export function MessageListInitialLoading({ delayMs = 160 }: { delayMs?: number }) {
  const { t } = useTranslation()
  const [isLate, setIsLate] = useState(delayMs <= 0)
  useEffect(() => {
    const timer = setTimeout(setIsLate, delayMs, true)
    return () => clearTimeout(timer)
  }, [delayMs])
  return (
    <div
      data-ui="chat.message-list-initial-loading"
      aria-busy
      aria-label={t('common.loading')}
      className="flex-1 overflow-hidden"
    >
      {isLate && (
        <div className="mx-auto flex w-full max-w-2xl flex-col gap-10 px-6 pt-6">
          <Lines widths={['w-72', 'w-44']} className="items-end" />
          <Lines widths={['w-full', 'w-11/12', 'w-3/5']} />
          <Lines widths={['w-full', 'w-2/3']} />
        </div>
      )}
    </div>
  )
}

function Lines({ widths, className }: { widths: string[]; className?: string }) {
  return (
    <div className={cn('flex flex-col gap-3', className)}>
      {widths.map((width) => (
        <Skeleton key={width} className={cn('h-4', width)} />
      ))}
    </div>
  )
}
