import { XIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '../button/Button'
import { cn } from '../classes'
import { Dialog, DialogClose, DialogContent, DialogTitle } from '../dialog/Dialog'
import { Scrollbar } from '../scroll/Scrollbar'
import { mergeUiProps, UiDataSlot } from '../uiProps'

export interface PageSidePanelProps {
  open: boolean
  onClose: () => void
  title?: ReactNode
  /** Replaces the heading. */
  header?: ReactNode
  footer?: ReactNode
  closeLabel?: string
  showCloseButton?: boolean
  contentClassName?: string
  headerClassName?: string
  bodyClassName?: string
  footerClassName?: string
  children?: ReactNode
}

/** A drawer that comes in from the right, over the tab that it belongs to. */
export function PageSidePanel({
  open,
  onClose,
  title,
  header,
  footer,
  closeLabel,
  showCloseButton = true,
  contentClassName,
  headerClassName,
  bodyClassName,
  footerClassName,
  children,
}: PageSidePanelProps) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={(next) => next || onClose()}>
      <DialogContent
        data-ui="ui.page-side-panel"
        aria-describedby={undefined}
        showCloseButton={false}
        overlayClassName="bg-overlay/50"
        className={cn(
          'side-panel inset-y-2 right-2 left-auto m-0 flex h-auto max-h-none flex-col gap-0 overflow-hidden rounded-xl p-0',
          'sm:[--dialog-width:400px]',
          contentClassName,
        )}
      >
        <div className={cn('flex min-h-12 shrink-0 items-center gap-2 px-4 py-2', headerClassName)}>
          {header ? (
            <>
              <DialogTitle className="sr-only">{title ?? closeLabel}</DialogTitle>
              <div className="min-w-0 flex-1">{header}</div>
            </>
          ) : (
            <DialogTitle className="min-w-0 flex-1 truncate text-sm">{title}</DialogTitle>
          )}
          {showCloseButton && (
            <DialogClose asChild>
              <UiDataSlot>
                <Button
                  type="button"
                  variant="ghost"
                  size="icon-sm"
                  aria-label={closeLabel ?? t('common.close')}
                  className="-mr-1.5"
                >
                  <XIcon aria-hidden />
                </Button>
              </UiDataSlot>
            </DialogClose>
          )}
        </div>
        <Scrollbar className={cn('scroll-fade min-h-0 flex-1 pr-1 pb-4 pl-4', bodyClassName)}>
          {children}
        </Scrollbar>
        {footer && <div className={cn('shrink-0 border-t px-4 py-3', footerClassName)}>{footer}</div>}
      </DialogContent>
    </Dialog>
  )
}

interface SectionProps extends Omit<ComponentProps<'div'>, 'title'> {
  title: ReactNode
  actions?: ReactNode
}

export function PageSidePanelSection({ title, actions, children, className, ...rest }: SectionProps) {
  return (
    <div
      className={cn('flex flex-col gap-3', className)}
      {...mergeUiProps(rest, 'ui.page-side-panel-section')}
    >
      <div className="flex items-center justify-between gap-2">
        <div className="min-w-0 text-sm font-semibold">{title}</div>
        {actions && <div className="flex shrink-0 items-center gap-1">{actions}</div>}
      </div>
      {children}
    </div>
  )
}

interface ItemProps extends Omit<ComponentProps<'div'>, 'title'> {
  title: ReactNode
  description?: ReactNode
  action?: ReactNode
}

export function PageSidePanelItem({ title, description, action, children, className, ...rest }: ItemProps) {
  return (
    <div className={cn('flex flex-col gap-2', className)} {...mergeUiProps(rest, 'ui.page-side-panel-item')}>
      <div className="flex items-center justify-between gap-3">
        <div className="min-w-0">
          <div className="text-sm">{title}</div>
          {description && <div className="text-xs text-muted-foreground">{description}</div>}
        </div>
        {action && <div className="shrink-0">{action}</div>}
      </div>
      {children}
    </div>
  )
}
