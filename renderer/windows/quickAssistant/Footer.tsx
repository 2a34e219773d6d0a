import { ArrowLeftIcon, PinIcon } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, LoadingIcon, Tooltip } from '@renderer/components/kit'

import { moveWindow } from '@renderer/shell/window/moveWindow'

import type { QuickRoute } from './FeatureMenus'

interface FooterProps {
  route: QuickRoute
  /** The Backspace key belongs to the text that is being written. */
  canUseBackspace: boolean
  loading: boolean
  onClear: () => void
  onEsc: () => void
  isPinned: boolean
  onPin: (isPinned: boolean) => void
  /** Absent while there is nothing to copy. */
  onCopy?: (() => void) | undefined
}

const TEXT_FIELDS = 'input, textarea, [contenteditable]:not([contenteditable="false"])'

/** Says what the keys do, and does it wherever the focus is but in a text field. */
export function Footer({
  route,
  canUseBackspace,
  loading,
  onClear,
  onEsc,
  isPinned,
  onPin,
  onCopy,
}: FooterProps) {
  const { t } = useTranslation()
  const copy = loading ? undefined : onCopy
  const hear = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, ctrlKey, metaKey, altKey, defaultPrevented } = event
    const isInField = target instanceof Element && target.closest(TEXT_FIELDS)
    if (defaultPrevented || isInField || ctrlKey || metaKey || altKey) return
    if (key === 'Escape') onEsc()
    if (key.toLowerCase() === 'c') copy?.()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => hear(event)
    addEventListener('keydown', listen)
    return () => removeEventListener('keydown', listen)
  }, [])
  const escDoes = loading ? 'esc_pause' : route === 'home' ? 'esc_close' : 'esc_back'
  return (
    <footer
      data-ui="quick-assistant.footer"
      onPointerDown={moveWindow}
      // The caret stays where it is, also while the window is moved.
      onMouseDown={(event) => event.preventDefault()}
      className="flex h-10 shrink-0 items-center gap-1 border-t px-2 text-muted-foreground"
    >
      <Entry onClick={onEsc}>
        {loading ? <LoadingIcon size={14} /> : <ArrowLeftIcon aria-hidden />}
        {t('quickAssistant.footer.esc', { action: t(`quickAssistant.footer.${escDoes}`) })}
      </Entry>
      {route === 'home' && !canUseBackspace && (
        <Entry onClick={onClear}>{t('quickAssistant.footer.backspace_clear')}</Entry>
      )}
      {route !== 'home' && copy && (
        <Entry onClick={copy}>{t('quickAssistant.footer.copy_last_message')}</Entry>
      )}
      <span className="flex-1" />
      <Tooltip content={t('quickAssistant.tooltip.pin')} placement="left" delay={800}>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={t('quickAssistant.tooltip.pin')}
          aria-pressed={isPinned}
          onClick={() => onPin(!isPinned)}
        >
          <PinIcon aria-hidden className={cn(isPinned && 'rotate-40 text-primary')} />
        </Button>
      </Tooltip>
    </footer>
  )
}

const Entry = ({ onClick, children }: { onClick: () => void; children: ReactNode }) => (
  <Button variant="ghost" size="xs" className="text-xs font-normal" onClick={onClick}>
    {children}
  </Button>
)
