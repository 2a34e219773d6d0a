import { lazy, Suspense, useCallback, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { Dialog, DialogContent, DialogTitle, layers } from '@renderer/components/kit'

import { useRecordRecents } from './useRecordRecents'

const loadPanel = () => import('./GlobalSearchPanel')
const GlobalSearchPanel = lazy(async () => ({ default: (await loadPanel()).GlobalSearchPanel }))

/** The search over everything, opened by its command. */
export function GlobalSearchDialog() {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  const hasOpened = useRef(false)
  const close = useCallback(() => {
    hasOpened.current = true
    setIsOpen(false)
  }, [])
  useCommandHandler('app.search', () => setIsOpen((open) => !open))
  useRecordRecents()
  return (
    <Dialog open={isOpen} onOpenChange={setIsOpen}>
      <DialogContent
        layer={layers.globalSearch}
        aria-describedby={undefined}
        showCloseButton={false}
        motion="fade-scale"
        overlayClassName="backdrop-blur-xs"
        onCloseAutoFocus={(event) => {
          // The keyboard belongs to what was opened, not to what was there before.
          if (hasOpened.current) event.preventDefault()
          hasOpened.current = false
        }}
        className="flex h-[min(718px,calc(100%-2rem))] max-w-[864px] flex-col gap-0 overflow-hidden bg-popover p-0"
      >
        <DialogTitle className="sr-only">{t('globalSearch.open')}</DialogTitle>
        <Suspense>
          <GlobalSearchPanel onClose={close} />
        </Suspense>
      </DialogContent>
    </Dialog>
  )
}
