import {
  CircleAlertIcon,
  CircleCheckIcon,
  InfoIcon,
  LoaderCircleIcon,
  type LucideIcon,
  TriangleAlertIcon,
  XIcon,
} from 'lucide-react'
import { type AriaAttributes, type AriaRole, useEffect, useMemo, useSyncExternalStore } from 'react'
import { useTranslation } from 'react-i18next'

import { onNotice } from '@renderer/services/notices'

import { cn } from '../classes'
import { layers } from '../layers'
import { englishLabels, toast, type ToastLabels, translatedLabels } from './toast'
import { type Toast, type ToastStore, toastStore, type ToastType } from './ToastStore'
import { useShownToasts } from './useShownToasts'

interface ToastLook {
  Glyph: LucideIcon
  glyphClassName: string
  attributes: AriaAttributes & { role: AriaRole }
}

/** Icon and ARIA attributes by type. Screen readers read an `alert` at once, and a `status` when they pause. */
const looks: Record<ToastType, ToastLook> = {
  info: { Glyph: InfoIcon, glyphClassName: 'text-info', attributes: { role: 'status' } },
  success: { Glyph: CircleCheckIcon, glyphClassName: 'text-success', attributes: { role: 'status' } },
  warning: { Glyph: TriangleAlertIcon, glyphClassName: 'text-warning', attributes: { role: 'alert' } },
  error: { Glyph: CircleAlertIcon, glyphClassName: 'text-destructive', attributes: { role: 'alert' } },
  loading: {
    Glyph: LoaderCircleIcon,
    glyphClassName: 'animate-spin text-muted-foreground',
    attributes: { role: 'status', 'aria-busy': true },
  },
}

interface ToastItemProps {
  toast: Toast
  labels?: ToastLabels
  store?: ToastStore
}

export function ToastItem({ toast, labels = englishLabels, store = toastStore }: ToastItemProps) {
  const { Glyph, glyphClassName, attributes } = looks[toast.type]
  return (
    <div
      data-ui="ui.toast-item"
      data-slot="toast"
      data-type={toast.type}
      {...attributes}
      className={cn(
        'window-no-drag pointer-events-auto flex max-w-[min(420px,calc(100vw-2rem))] min-w-72 items-start gap-2.5',
        'rounded-xl border bg-popover py-2.5 pr-2 pl-3 text-sm text-popover-foreground shadow-lg',
        toast.onClick && 'cursor-pointer',
        toast.className,
      )}
      style={toast.style}
      onClick={toast.onClick}
    >
      <span className="flex h-5 shrink-0 items-center">
        {toast.icon ?? <Glyph size={16} aria-hidden className={glyphClassName} />}
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-0.5 wrap-anywhere">
        {toast.title && <div className="font-medium">{toast.title}</div>}
        {toast.description && <div className="text-xs text-muted-foreground">{toast.description}</div>}
      </div>
      <button
        type="button"
        aria-label={labels.close}
        className="flex size-5 shrink-0 items-center justify-center rounded-sm text-icon transition-colors hover:bg-accent hover:text-foreground"
        onClick={(event) => {
          event.stopPropagation()
          store.remove(toast.key)
        }}
      >
        <XIcon size={14} aria-hidden />
      </button>
    </div>
  )
}

interface ToastViewportProps {
  labels?: ToastLabels
  store?: ToastStore
}

export function ToastViewport({ labels, store = toastStore }: ToastViewportProps) {
  const shown = useShownToasts(useSyncExternalStore(store.subscribe, store.getSnapshot))
  if (shown.length === 0) return null
  return (
    <div
      data-ui="ui.toast-viewport.region"
      data-slot="toast-region"
      role="region"
      aria-label="notifications"
      className="pointer-events-none fixed top-[var(--toast-top,1.25rem)] left-1/2 flex -translate-x-1/2 flex-col items-center gap-2"
      style={{ zIndex: layers.toast }}
    >
      {shown.map(({ toast, isLeaving }) => (
        <div key={toast.key} inert={isLeaving} className={isLeaving ? 'toast-out' : 'toast-in'}>
          <ToastItem toast={toast} labels={labels} store={store} />
        </div>
      ))}
    </div>
  )
}

/** Renders the window's toasts; mounted once in the root of each window. */
export function ToastHost() {
  const { t } = useTranslation()
  const labels = useMemo(() => translatedLabels(t), [t])
  useEffect(() => onNotice(({ type, title }) => void toast[type](title)), [])
  // An open dialog hides the rest of the page from screen readers, except for live regions that were there before.
  return (
    <div aria-live="off">
      <ToastViewport labels={labels} />
    </div>
  )
}
