import { XIcon } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import {
  type ComponentProps,
  type MouseEvent,
  type PointerEvent,
  type Ref,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useTranslation } from 'react-i18next'

import { attachRef } from '../attachRef'
import { cn } from '../classes'
import { leaveLayer, returnKeyboard } from '../keyboardPlace'
import {
  HEARD_MARK,
  layers,
  LayerScope,
  STAYS_HEARD,
  PortalContainerProvider,
  useDialogPortalContainer,
  useInertPage,
  useLateHiding,
  useLayer,
  useOpenDialogLayer,
  usePortalContainer,
  useTabPageElement,
} from '../layers'
import { leaveField } from '../leaveField'
import { askToDrop } from '../popup/askToDrop'
import { mergeUiProps, UiDataSlot } from '../uiProps'
import { UnsavedInputContext } from './UnsavedInput'

/** How long the closing animation runs. */
export const DIALOG_CLOSE_DURATION_MS = 200
/** Delay before a closing dialog returns the focus; a dialog that replaces it has taken it by then. */
const SUCCESSOR_MS = 0

export function Dialog({ onOpenChange, ...rest }: ComponentProps<typeof Primitive.Root>) {
  const isInTab = useTabPageElement() !== null
  const holdAround = useContext(UnsavedInputContext)
  const unsavedInputs = useRef(0)
  const hold = useCallback(() => {
    const release = holdAround()
    unsavedInputs.current++
    return () => {
      unsavedInputs.current--
      release()
    }
  }, [holdAround])

  const changeOpen = async (open: boolean) => {
    if (!open) {
      if (unsavedInputs.current > 0 && !(await askToDrop())) return
      leaveField()
    }
    onOpenChange?.(open)
  }
  return (
    <UnsavedInputContext value={hold}>
      <Primitive.Root modal={!isInTab} onOpenChange={(open) => void changeOpen(open)} {...rest} />
    </UnsavedInputContext>
  )
}

export function DialogTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="dialog-trigger" {...mergeUiProps(props, 'part:dialog-trigger')} />
}

export function DialogClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close data-slot="dialog-close" {...mergeUiProps(props, 'part:dialog-close')} />
}

export function DialogPortal({ container, ...rest }: ComponentProps<typeof Primitive.Portal>) {
  const provided = useDialogPortalContainer()
  return <Primitive.Portal container={container ?? provided ?? undefined} {...rest} />
}

/**
 * Stops a pointer event for the React components around the dialog, but not for the document: open menus and popovers
 * listen there for the click that closes them.
 */
function endPressHere(event: PointerEvent): void {
  event.isPropagationStopped = () => true
}

export function DialogOverlay({
  className,
  onPointerDown,
  ...rest
}: ComponentProps<typeof Primitive.Overlay>) {
  // Radix renders no overlay for dialogs that aren't modal, as those in tabs are.
  const Overlay = useTabPageElement() ? 'div' : Primitive.Overlay
  return (
    <Overlay
      data-slot="dialog-overlay"
      className={cn('overlay-motion window-no-drag fixed inset-0 z-80 bg-overlay', className)}
      {...mergeUiProps(rest, 'part:dialog-overlay')}
      onPointerDown={(event) => {
        onPointerDown?.(event)
        endPressHere(event)
      }}
    />
  )
}

const widths = {
  sm: 'sm:[--dialog-width:24rem]',
  default: 'sm:[--dialog-width:32rem]',
  lg: 'sm:[--dialog-width:36rem]',
  xl: 'sm:[--dialog-width:720px]',
}

interface DialogContentProps extends ComponentProps<typeof Primitive.Content> {
  size?: keyof typeof widths
  /** false keeps the dialog open when the user clicks outside of it. */
  closeOnOverlayClick?: boolean
  showCloseButton?: boolean
  motion?: 'directional' | 'fade-scale'
  overlayClassName?: string
  /** The z-index of overlay and panel. */
  layer?: number
  ref?: Ref<HTMLDivElement>
}

export function DialogContent({
  size = 'default',
  closeOnOverlayClick = true,
  showCloseButton = true,
  motion = 'directional',
  overlayClassName,
  layer = layers.overlay,
  className,
  style,
  children,
  onPointerDown,
  onPointerDownOutside,
  onInteractOutside,
  onEscapeKeyDown,
  onCloseAutoFocus,
  ref,
  ...rest
}: DialogContentProps) {
  const { t } = useTranslation()
  const [panel, setPanel] = useState<HTMLDivElement | null>(null)
  const level = useLayer(layer)
  const page = useTabPageElement()
  const container = useDialogPortalContainer()
  const attach = useCallback(
    (element: HTMLDivElement) => {
      setPanel(element)
      const stopWatching = markOverflow(element)
      const detach = attachRef(ref, element)
      return () => {
        stopWatching()
        detach()
      }
    },
    [ref],
  )
  return (
    <DialogPortal>
      <Primitive.Close asChild>
        <UiDataSlot>
          <DialogOverlay
            className={overlayClassName}
            style={{ zIndex: level }}
            onClick={(event: MouseEvent) => {
              // The second click of a double click would close the dialog that the first one has opened.
              if (!closeOnOverlayClick || event.detail > 1) event.preventDefault()
            }}
          />
        </UiDataSlot>
      </Primitive.Close>
      <Primitive.Content
        data-slot="dialog-content"
        aria-modal={STAYS_HEARD || undefined}
        {...HEARD_MARK}
        data-closable={showCloseButton || undefined}
        className={cn(
          'group/dialog dialog-motion window-no-drag fixed inset-0 m-auto grid h-fit grid-cols-1 max-h-[calc(100%-2rem)]',
          'w-[calc(100%-2rem)] max-w-(--dialog-width) [--dialog-width:100vw]',
          'gap-4 rounded-2xl border bg-card p-6 text-card-foreground shadow-xl outline-none',
          'data-overflowing:overflow-y-auto',
          motion === 'directional' && '[--dialog-rise:1rem]',
          widths[size],
          className,
        )}
        {...mergeUiProps(rest, 'part:dialog-content')}
        ref={attach}
        style={{ zIndex: level, ...style }}
        onPointerDown={(event) => {
          onPointerDown?.(event)
          endPressHere(event)
        }}
        onPointerDownOutside={(event) => {
          onPointerDownOutside?.(event)
          // Not closed here, but by a click on the overlay.
          event.preventDefault()
        }}
        onInteractOutside={(event) => {
          onInteractOutside?.(event)
          if (panel && isClosing(panel)) event.preventDefault()
          const target = event.target as Element
          // The dialog of a tab stays open when the user switches to another tab.
          const isElsewhere = page && !page.contains(target) && !container?.contains(target)
          if (isElsewhere || isOfLaterDialog(target, panel)) event.preventDefault()
        }}
        onEscapeKeyDown={(event) => {
          onEscapeKeyDown?.(event)
          if (endSearch(event.target as Element)) event.preventDefault()
        }}
        onCloseAutoFocus={(event) => {
          onCloseAutoFocus?.(event)
          // Radix returns the focus only to a trigger of its own.
          returnKeyboard(event)
        }}
      >
        {panel && <OpenLayer level={level} panel={panel} leavesEarly={!onCloseAutoFocus} />}
        <LayerScope level={level}>
          <PortalContainerProvider container={panel}>
            {children}
            {showCloseButton && (
              <Primitive.Close
                data-ui="part:dialog-close"
                data-slot="dialog-close"
                className="absolute top-4 right-4 flex size-6 items-center justify-center rounded-md text-icon transition-colors hover:bg-accent hover:text-foreground"
              >
                <XIcon size={16} aria-hidden />
                <span className="sr-only">{t('common.close')}</span>
              </Primitive.Close>
            )}
          </PortalContainerProvider>
        </LayerScope>
      </Primitive.Content>
    </DialogPortal>
  )
}

/** Whether an element belongs to a dialog that was opened on top of this one, perhaps by other code. */
function isOfLaterDialog(target: Element, panel: HTMLElement | null): boolean {
  const part = target.closest('[data-slot=dialog-content], [data-slot=dialog-overlay]')
  return Boolean(part && panel && panel.compareDocumentPosition(part) & Node.DOCUMENT_POSITION_FOLLOWING)
}

/**
 * Clears the search field in which Escape was pressed. Returns true if there was a search, since Escape then must not
 * close the dialog.
 */
function endSearch(target: Element): boolean {
  if (target instanceof HTMLInputElement && target.type === 'search' && target.value) {
    target.select()
    document.execCommand('delete') // Fires an input event like typing, so that React notices.
    return true
  }
  // A code editor closes its search by itself.
  return Boolean(target.closest('.cm-editor')?.querySelector('.cm-search'))
}

interface OpenLayerProps {
  level: number
  panel: HTMLElement
  /**
   * Returns the focus while the panel still fades out, so that no typed text is lost and screen readers announce the
   * new focus.
   */
  leavesEarly: boolean
}

function OpenLayer({ level, panel, leavesEarly }: OpenLayerProps) {
  const page = useTabPageElement()
  const isFading = useIsClosing(panel)
  const isLeft = isFading && leavesEarly && (page !== null || STAYS_HEARD)
  const isPageFree = isLeft || (STAYS_HEARD && isFading)
  useOpenDialogLayer(level, page !== null)
  useInertPage(isPageFree ? null : page)
  useLateHiding(page === null)
  // `around` is the panel of the dialog from which this one was opened; without such a dialog, it equals `root`.
  const [around, root] = [usePortalContainer(), useDialogPortalContainer()]
  useInertPage(around === root || isPageFree ? null : around)
  useEffect(() => {
    if (!isLeft) return
    const timer = setTimeout(() => leaveLayer(panel), SUCCESSOR_MS)
    return () => clearTimeout(timer)
  }, [isLeft, panel])
  return null
}

const isClosing = (panel: HTMLElement): boolean => panel.dataset['state'] === 'closed'

function useIsClosing(panel: HTMLElement): boolean {
  const follow = useCallback(
    (tell: () => void) => {
      const observer = new MutationObserver(tell)
      observer.observe(panel, { attributeFilter: ['data-state'] })
      return () => observer.disconnect()
    },
    [panel],
  )
  return useSyncExternalStore(follow, () => isClosing(panel))
}

/**
 * Marks the panel while its content is taller than the window, and only then lets it scroll: a scrolling
 * panel would cut off the menus that hang over its edge.
 */
function markOverflow(panel: HTMLElement): () => void {
  const mark = () => panel.toggleAttribute('data-overflowing', panel.scrollHeight > panel.clientHeight + 1)
  const observer = new ResizeObserver(mark)
  observer.observe(panel)
  // Content that unfolds goes on growing once the panel has its full height, which the ResizeObserver doesn't notice.
  panel.addEventListener('animationend', mark)
  return () => {
    observer.disconnect()
    panel.removeEventListener('animationend', mark)
  }
}

export function DialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-header"
      className={cn(
        'flex flex-col gap-2 text-center group-data-closable/dialog:px-6 sm:text-left sm:group-data-closable/dialog:pl-0',
        className,
      )}
      {...mergeUiProps(rest, 'ui.dialog-header part:dialog-header')}
    />
  )
}

export function DialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-footer"
      className={cn('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
      {...mergeUiProps(rest, 'ui.dialog-footer part:dialog-footer')}
    />
  )
}

export function DialogTitle({ className, ...rest }: ComponentProps<typeof Primitive.Title>) {
  return (
    <Primitive.Title
      data-slot="dialog-title"
      className={cn('text-lg font-semibold text-pretty', className)}
      {...mergeUiProps(rest, 'part:dialog-title')}
    />
  )
}

export function DialogDescription({ className, ...rest }: ComponentProps<typeof Primitive.Description>) {
  return (
    <Primitive.Description
      data-slot="dialog-description"
      className={cn('text-sm text-pretty text-muted-foreground', className)}
      {...mergeUiProps(rest, 'part:dialog-description')}
    />
  )
}
