import { type ComponentProps, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { Dialog, DialogContent, DialogTitle, layers } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

import type { GlobalSearchPanel } from './GlobalSearchPanel'
import { takeSearchedText } from './searchedText'
import { useRecordRecents } from './useRecordRecents'

const logger = loggerService.withContext('GlobalSearch')

/** The first page comes before. */
const PRELOAD_MS = 2000

/** The search over everything, opened by its command. */
export function GlobalSearchDialog() {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const [text, setText] = useState('')
  const panel = usePanel(isOpen)
  const hasOpened = useRef(false)
  const close = useCallback(() => {
    hasOpened.current = true
    setIsOpen(false)
  }, [])
  useCommandHandler('app.search', () => {
    setText(takeSearchedText())
    setIsOpen((open) => !open)
  })
  useRecordRecents()
  return (
    <Dialog open={isOpen && panel !== undefined} onOpenChange={setIsOpen}>
      <DialogContent
        layer={layers.globalSearch}
        aria-describedby={undefined}
        showCloseButton={false}
        motion="fade-scale"
        onCloseAutoFocus={(event) => {
          // The keyboard belongs to what was opened, not to what was there before, unless that is shown already.
          if (hasOpened.current && document.activeElement !== document.body) event.preventDefault()
          hasOpened.current = false
        }}
        className="flex h-[min(718px,calc(100%-2rem))] max-w-[864px] flex-col gap-0 overflow-hidden bg-popover p-0"
      >
        <DialogTitle className="sr-only">{t('globalSearch.open')}</DialogTitle>
        {panel && <Loaded view={panel} text={text} onClose={close} />}
      </DialogContent>
    </Dialog>
  )
}

type Panel = typeof GlobalSearchPanel
const Loaded = ({ view: View, ...props }: { view: Panel } & ComponentProps<Panel>) => <View {...props} />

/**
 * Loads the panel before it is wanted, since people type at once after opening it. `Suspense` would hold it back for a
 * third of a second even when it is there.
 */
function usePanel(isWanted: boolean): Panel | undefined {
  const [panel, setPanel] = useState<{ view: Panel }>()
  const isMissing = panel === undefined
  useEffect(() => {
    if (!isMissing) return undefined
    const load = () =>
      import('./GlobalSearchPanel').then(
        ({ GlobalSearchPanel: view }) => setPanel({ view }),
        (error: unknown) => logger.error('The search could not be loaded', error),
      )
    const timer = setTimeout(() => void load(), isWanted ? 0 : PRELOAD_MS)
    return () => clearTimeout(timer)
  }, [isMissing, isWanted])
  return panel?.view
}
