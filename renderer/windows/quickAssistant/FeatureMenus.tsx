import {
  CornerDownLeftIcon,
  FileTextIcon,
  LanguagesIcon,
  LightbulbIcon,
  MessageSquareIcon,
} from 'lucide-react'
import { type Ref, useImperativeHandle, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

export type QuickRoute = 'home' | 'chat' | 'translate' | 'summary' | 'explanation'

const FEATURES = [
  { route: 'chat', Glyph: MessageSquareIcon },
  { route: 'translate', Glyph: LanguagesIcon, sendsNothing: true },
  { route: 'summary', Glyph: FileTextIcon, promptKey: 'prompts.summarize' },
  { route: 'explanation', Glyph: LightbulbIcon, promptKey: 'prompts.explanation' },
] as const satisfies readonly { route: QuickRoute; [detail: string]: unknown }[]

export interface FeatureMenusHandle {
  nextFeature: () => void
  prevFeature: () => void
  /** Does what the highlighted entry says. */
  useFeature: () => void
  resetSelectedIndex: () => void
}

interface FeatureMenusProps {
  /** What a feature works on; without any none does. */
  text: string
  setRoute: (route: QuickRoute) => void
  onSend: (prompt?: string) => void
  ref: Ref<FeatureMenusHandle>
}

/** With large letters not all entries have room. */
const bringIntoView = (entry: HTMLElement | null) => entry?.scrollIntoView({ block: 'nearest' })

export function FeatureMenus({ text, setRoute, onSend, ref }: FeatureMenusProps) {
  const { t } = useTranslation()
  const [selectedIndex, setSelectedIndex] = useState(0)
  const run = (index: number) => {
    const feature = FEATURES[index]!
    if (!text) return
    setRoute(feature.route)
    if ('sendsNothing' in feature) return
    if ('promptKey' in feature) onSend(t(feature.promptKey))
    else onSend()
  }
  const move = (steps: number) =>
    setSelectedIndex((index) => (index + steps + FEATURES.length) % FEATURES.length)
  useImperativeHandle(ref, () => ({
    nextFeature: () => move(1),
    prevFeature: () => move(-1),
    useFeature: () => run(selectedIndex),
    resetSelectedIndex: () => setSelectedIndex(0),
  }))
  return (
    <>
      {/* The keyboard stays in the field above, so screen readers wouldn't hear what the arrow keys choose. */}
      <p role="status" className="sr-only">
        {text && t(`quickAssistant.feature.${FEATURES[selectedIndex]!.route}`)}
      </p>
      <ul className="flex flex-col gap-0.5 p-2">
        {FEATURES.map(({ route, Glyph }, index) => (
          <li key={route}>
            <button
              type="button"
              ref={index === selectedIndex ? bringIntoView : undefined}
              // The caret stays where the text is written.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => run(index)}
              aria-current={index === selectedIndex}
              disabled={!text}
              className={cn(
                'flex h-9 w-full items-center gap-2.5 rounded-md px-2.5 text-left text-sm enabled:hover:bg-accent disabled:text-muted-foreground',
                index === selectedIndex && 'bg-accent',
              )}
            >
              <Glyph aria-hidden className="size-4 text-icon" />
              <span className="flex-1">{t(`quickAssistant.feature.${route}`)}</span>
              {index === selectedIndex && text && (
                <CornerDownLeftIcon aria-hidden className="size-3.5 text-muted-foreground" />
              )}
            </button>
          </li>
        ))}
      </ul>
    </>
  )
}
