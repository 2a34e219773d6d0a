/**
 * The component library: everything a page is built from. Import from here only.
 * Looks come from the tokens of `renderer/styles/tokens.css`; `renderer/windows/gallery` shows every part.
 * Heavy parts (editor, emoji data, date picker) load on first use, never with this file.
 */
export { type ClassInput, classNames, cn } from './classes'
export { generateColorFromChar, getForegroundColor } from './color'
export { joinPath } from './joinPath'
export {
  DialogPortalContainerProvider,
  layers,
  PortalContainerProvider,
  useDialogPortalContainer,
  usePortalContainer,
} from './layers'
export { isDev, isLinux, isMac, isProd, isWin, platform } from './platform'
export { mergeUiProps, UiDataSlot } from './uiProps'
export { uuid } from './uuid'

export {
  Button,
  type ButtonProps,
  type ButtonSize,
  type ButtonVariant,
  buttonVariants,
} from './button/Button'
export {
  ButtonGroup,
  ButtonGroupItem,
  type ButtonGroupProps,
  buttonGroupVariants,
} from './button/ButtonGroup'
export {
  Dialog,
  DIALOG_CLOSE_DURATION_MS,
  DIALOG_UNMOUNT_DELAY_MS,
  DialogClose,
  DialogContent,
  type DialogContentProps,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogOverlay,
  DialogPortal,
  DialogTitle,
  DialogTrigger,
} from './dialog/Dialog'
