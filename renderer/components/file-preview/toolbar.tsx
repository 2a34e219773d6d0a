import { createContext, type ReactNode, use, useState } from 'react'
import { createPortal } from 'react-dom'

import { Button, cn, Tooltip } from '@renderer/components/kit'

interface Host {
  element: HTMLElement | null
  attach: (element: HTMLElement | null) => void
}

/** Absent where the page has no header above the file. */
const HostContext = createContext<Host | null>(null)

/** Lets the tools of a file stand in the header above it. */
export function FilePreviewToolbarPortalProvider({ children }: { children: ReactNode }) {
  const [element, attach] = useState<HTMLElement | null>(null)
  return <HostContext value={{ element, attach }}>{children}</HostContext>
}

export function FilePreviewToolbarPortalHost() {
  return (
    <div
      ref={use(HostContext)?.attach}
      data-ui="ui.file-preview-toolbar-portal.file-preview-toolbar-host"
      data-testid="file-preview-toolbar-host"
      className="scroll-fade flex max-w-full shrink-0 items-center gap-1 overflow-x-auto [--fade-axis:x] [--fade-way:right] [scrollbar-width:none]"
    />
  )
}

interface FilePreviewToolbarProps {
  'aria-label': string
  /** Stands after the others in the header, whichever came first. */
  isLast?: boolean
  children: ReactNode
}

/** The tools of a file: in the header where there is one, else above the file. */
export function FilePreviewToolbar({ 'aria-label': label, isLast, children }: FilePreviewToolbarProps) {
  const host = use(HostContext)
  const bar = (
    <div
      role="toolbar"
      aria-label={label}
      data-ui="ui.file-preview-toolbar"
      className={cn(
        'flex items-center gap-0.5',
        host
          ? ['justify-end', isLast && 'order-last']
          : 'h-(--navbar-height) shrink-0 justify-center-safe overflow-x-auto border-b px-2 [scrollbar-width:none]',
      )}
    >
      {children}
    </div>
  )
  if (!host) return bar
  return host.element && createPortal(bar, host.element)
}

interface FilePreviewToolbarButtonProps {
  label: string
  onClick: () => void
  disabled?: boolean
  pressed?: boolean
  /** The icon. */
  children: ReactNode
}

export function FilePreviewToolbarButton({
  label,
  onClick,
  disabled,
  pressed,
  children,
}: FilePreviewToolbarButtonProps) {
  return (
    <Tooltip content={label} delay={300}>
      <Button
        type="button"
        variant="ghost"
        size="icon-sm"
        aria-label={label}
        aria-pressed={pressed}
        disabled={disabled}
        className={cn(pressed ? 'bg-accent text-foreground' : 'text-muted-foreground')}
        onClick={onClick}
      >
        {children}
      </Button>
    </Tooltip>
  )
}
