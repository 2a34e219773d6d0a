import type { CSSProperties, ReactNode } from 'react'

import { cn } from '../classes'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../dialog/Dialog'
import { createPopup } from './popup'
import type { PopupComponentProps } from './PopupService'

interface ContentPopupProps {
  content?: ReactNode
  title?: ReactNode
  width?: number | string
  styles?: { content?: CSSProperties; header?: CSSProperties; body?: CSSProperties }
  /** false keeps the popup open when the user clicks outside of it. */
  maskClosable?: boolean
  closable?: boolean
}

const WINDOW_WIDTH = 'calc(100vw - 2rem)'

function capToWindow(length: string | number | undefined): string | undefined {
  if (length === undefined) return undefined
  return `min(${typeof length === 'number' ? `${length}px` : length}, ${WINDOW_WIDTH})`
}

/** The panel's style with every width limited to that of the window. */
function panelStyle(width: ContentPopupProps['width'], given: CSSProperties | undefined): CSSProperties {
  const style: CSSProperties = { ...given, ...(width !== undefined && { width }) }
  for (const name of ['width', 'minWidth', 'maxWidth'] as const) {
    if (style[name] !== undefined) style[name] = capToWindow(style[name])
  }
  return style
}

function ContentDialog({
  open,
  resolve,
  content,
  title,
  width,
  styles,
  maskClosable = true,
  closable = true,
}: ContentPopupProps & PopupComponentProps<void>) {
  const style = panelStyle(width, styles?.content)
  const hasOwnWidth = width !== undefined || styles?.content?.maxWidth !== undefined
  return (
    <Dialog open={open} onOpenChange={(next) => next || resolve()}>
      <DialogContent
        closeOnOverlayClick={maskClosable}
        showCloseButton={closable}
        className={cn(hasOwnWidth && 'max-w-none')}
        style={Object.keys(style).length > 0 ? style : undefined}
      >
        <DialogHeader className={cn(!title && 'sr-only')} style={styles?.header}>
          <DialogTitle>{title || 'Dialog'}</DialogTitle>
        </DialogHeader>
        <div className="min-w-0" style={styles?.body}>
          {content}
        </div>
      </DialogContent>
    </Dialog>
  )
}

/** Shows any content in a dialog of its own. */
export const ContentPopup = createPopup(ContentDialog)
