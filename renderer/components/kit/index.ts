/**
 * The component library: everything a page is built from. Import from here only.
 * Looks come from the tokens of `renderer/styles/tokens.css`; `renderer/windows/gallery` shows every part.
 * Heavy parts (editor, emoji data, date picker) load on first use, never with this file.
 */

// Foundations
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
export { createDurationFormatter, formatRelativeTime, getLocaleFirstDayOfWeek } from './time'
export { mergeUiProps, UiDataSlot } from './uiProps'
export { uuid } from './uuid'

// Hooks
export { useCloseBeforeAction } from './hooks/useCloseBeforeAction'
export { useDrag } from './hooks/useDrag'
export { useResizeDrag } from './hooks/useResizeDrag'
export { useTemporaryValue } from './hooks/useTemporaryValue'
export { useTimer } from './hooks/useTimer'

// Popups and toasts, from anywhere in a window's code
export { ContentPopup } from './popup/ContentPopup'
export { createPopup, type Popup, popup } from './popup/popup'
export { PopupHost } from './popup/PopupHost'
export {
  type ConfirmProps,
  POPUP_EXIT_MS,
  type PopupComponentProps,
  PopupService,
  popupService,
} from './popup/PopupService'
export { error, getToastUtilities, type LoadingInput, success, toast, type ToastLabels } from './toast/toast'
export { ToastHost, ToastItem, ToastViewport } from './toast/Toasts'
export {
  createToastStore,
  DEFAULT_TIMEOUT,
  type Toast,
  type ToastInput,
  type ToastStore,
} from './toast/ToastStore'

// Dialogs, menus and floating panels
export { ConfirmDialog, type ConfirmDialogProps } from './dialog/ConfirmDialog'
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
export {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  type ContextMenuContentProps,
  ContextMenuItem,
  ContextMenuItemContent,
  type ContextMenuItemProps,
  ContextMenuSeparator,
  ContextMenuShortcut,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
} from './menu/ContextMenu'
export {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  type DropdownMenuContentProps,
  DropdownMenuGroup,
  DropdownMenuItem,
  type DropdownMenuItemProps,
  DropdownMenuPortal,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './menu/DropdownMenu'
export {
  Popover,
  PopoverAnchor,
  PopoverContent,
  type PopoverContentProps,
  PopoverTrigger,
} from './popover/Popover'

// Buttons, fields and choices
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
export { Combobox, type ComboboxProps } from './combobox/Combobox'
export { LanguageSelect, type LanguageSelectProps, type SelectableLanguage } from './combobox/LanguageSelect'
export type { ComboboxOption } from './combobox/options'
export {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from './command/Command'
export { Dropzone, DropzoneEmptyState, type DropzoneProps, useDropzoneContext } from './dropzone/Dropzone'
export type { AcceptedTypes, FileRejection } from './dropzone/fileRules'
export {
  Form,
  FormControl,
  FormDescription,
  FormField,
  FormItem,
  FormLabel,
  FormMessage,
  useForm,
  useFormContext,
  useFormField,
  useFormState,
  useWatch,
} from './form/Form'
export { Label, type LabelProps, RequiredMark } from './form/Label'
export { Input } from './input/Input'
export {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  type InputGroupProps,
  InputGroupText,
} from './input/InputGroup'
export { SearchInput, type SearchInputProps } from './input/SearchInput'
export { TextareaCharCount, TextareaInput, type TextareaInputProps } from './input/Textarea'
export { ScrollContainer, VirtualRows } from './select/lists'
export {
  Select,
  SelectContent,
  type SelectContentProps,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectScrollDownButton,
  SelectScrollUpButton,
  SelectSeparator,
  SelectTrigger,
  type SelectTriggerProps,
  SelectValue,
} from './select/Select'
export { SelectDropdown } from './select/SelectDropdown'
export { getWheelDeltaY, useModalPopoverWheel } from './select/wheel'
export { Checkbox, type CheckboxProps } from './toggle/Checkbox'
export { EditableNumber, type EditableNumberProps } from './toggle/EditableNumber'
export {
  SegmentedControl,
  type SegmentedControlOption,
  type SegmentedControlProps,
} from './toggle/SegmentedControl'
export { DescriptionSwitch, type DescriptionSwitchProps, Switch, type SwitchProps } from './toggle/Switch'

// Lists that are put in order
export { PortalSafePointerSensor } from './sortable/PortalSafePointerSensor'
export { ReorderableList, type ReorderableListProps } from './sortable/ReorderableList'
export { reorderVisibleSubset } from './sortable/reorderVisibleSubset'
export type { SortableRestrictions } from './sortable/restrictions'
export {
  ItemRenderer,
  type ItemRendererProps,
  type ItemRenderState,
  Sortable,
  SortableItem,
  type SortableItemProps,
  type SortableProps,
} from './sortable/Sortable'
