/**
 * The component library: everything a page is built from. Import from here only.
 * Looks come from the tokens of `renderer/styles/tokens.css`; `renderer/windows/gallery` shows every part.
 * Heavy parts (editor, emoji data, date picker) load on first use, never with this file; and since no module
 * here does anything for others by being imported (`package.json` says so), a page holds only the parts that it uses.
 */

// Foundations
export { type ClassInput, classNames, cn } from './classes'
export { generateColorFromChar, getForegroundColor } from './color'
export { joinPath } from './joinPath'
export { leaveBackwards, walkByArrows } from './listKeys'
export {
  DialogPortalContainerProvider,
  layers,
  PortalContainerProvider,
  useDialogPortalContainer,
  usePortalContainer,
} from './layers'
export { leaveField } from './leaveField'
export { DELETE_KEY, isDeleteKey, isLinux, isMac, isWin, platform } from './platform'
export { createDurationFormatter, formatRelativeTime, getLocaleFirstDayOfWeek } from './time'
export { mergeUiProps, UiDataSlot } from './uiProps'
export { uuid } from './uuid'

// Hooks
export { useCloseBeforeAction } from './hooks/useCloseBeforeAction'
export { useDrag } from './hooks/useDrag'
export { useFocusAfterEdit } from './hooks/useFocusAfterEdit'
export { useResizeDrag } from './hooks/useResizeDrag'
export { useTemporaryValue } from './hooks/useTemporaryValue'
export { useTimer } from './hooks/useTimer'

// Popups and toasts, from anywhere in a window's code
export { askToDrop } from './popup/askToDrop'
export { ConfirmActionPopup } from './popup/ConfirmActionPopup'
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
export { CreateGroupDialog, type CreateGroupDialogProps } from './dialog/CreateGroupDialog'
export {
  Dialog,
  DIALOG_CLOSE_DURATION_MS,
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
export { UnsavedInput, UnsavedInputContext } from './dialog/UnsavedInput'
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
export { MenuDivider, MenuItem, type MenuItemProps, MenuList } from './menu/MenuList'
export {
  HoverCard,
  HoverCardContent,
  type HoverCardContentProps,
  HoverCardTrigger,
} from './popover/HoverCard'
export {
  Popover,
  PopoverAnchor,
  PopoverContent,
  type PopoverContentProps,
  type PopoverProps,
  PopoverTrigger,
} from './popover/Popover'
export { Selector, type SelectorOption, type SelectorProps } from './popover/Selector'
export {
  HelpTooltip,
  IconTooltip,
  type IconTooltipProps,
  InfoTooltip,
  WarnTooltip,
} from './tooltip/IconTooltip'
export {
  NormalTooltip,
  type NormalTooltipProps,
  Tooltip,
  TooltipContent,
  type TooltipContentProps,
  type TooltipPlacement,
  type TooltipProps,
} from './tooltip/Tooltip'

// Buttons, fields and choices
export {
  Button,
  type ButtonProps,
  type ButtonSize,
  type ButtonVariant,
  buttonVariants,
} from './button/Button'
export { ButtonGroup, type ButtonGroupProps, buttonGroupVariants } from './button/ButtonGroup'
export { IconButton } from './button/IconButton'
export { CopyButton, type CopyButtonProps } from './button/CopyButton'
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
export {
  CalendarChevron,
  type CalendarChevronProps,
  CalendarDropdown,
  type CalendarDropdownProps,
  TimeInput,
  type TimeInputProps,
} from './date/calendarParts'
export { DateTimePicker, type DateTimePickerProps } from './date/DateTimePicker'
export { Dropzone, DropzoneEmptyState, type DropzoneProps, useDropzoneContext } from './dropzone/Dropzone'
export type { AcceptedTypes, FileRejection } from './dropzone/fileRules'
export {
  Field,
  FieldContent,
  FieldDescription,
  FieldError,
  FieldLabel,
  type FieldProps,
  FieldTitle,
} from './field/Field'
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
export { RadioGroup, RadioGroupItem, type RadioGroupItemProps } from './toggle/RadioGroup'
export {
  SegmentedControl,
  type SegmentedControlOption,
  type SegmentedControlProps,
} from './toggle/SegmentedControl'
export { Slider, type SliderProps } from './toggle/Slider'
export { DescriptionSwitch, type DescriptionSwitchProps, Switch, type SwitchProps } from './toggle/Switch'

// Lists that are put in order
export { PortalSafePointerSensor } from './sortable/PortalSafePointerSensor'
export { ReorderableList, type ReorderableListProps } from './sortable/ReorderableList'
export { reorderVisibleSubset } from './sortable/reorderVisibleSubset'
export type { SortableRestrictions } from './sortable/restrictions'
export { useDragSpeech } from './sortable/useDragSpeech'
export {
  ItemRenderer,
  type ItemRendererProps,
  type ItemRenderState,
  Sortable,
  SortableItem,
  type SortableItemProps,
  type SortableProps,
} from './sortable/Sortable'

// Places, lists and tables
export { Box, Center, Divider, Flex, Separator } from './layout/Box'
export { NarrowLayout, type NarrowLayoutProps } from './layout/NarrowLayout'
export {
  NavbarCenter,
  NavbarHeader,
  NavbarHeaderContent,
  NavbarIcon,
  type NavbarIconProps,
} from './layout/Navbar'
export { PageHeader, type PageHeaderProps } from './layout/PageHeader'
export {
  PageSidePanel,
  PageSidePanelItem,
  type PageSidePanelProps,
  PageSidePanelSection,
} from './layout/PageSidePanel'
export { type PanelSizes, ResizableHandle, ResizablePanel, ResizablePanelGroup } from './layout/Resizable'
export {
  DynamicVirtualList,
  type DynamicVirtualListProps,
  type VirtualListHandle,
} from './scroll/DynamicVirtualList'
export { namePlaces } from './scroll/namePlaces'
export { Scrollbar, Scrollbar as ScrollArea, type ScrollbarProps } from './scroll/Scrollbar'
export type { DataTableColumn } from './table/columns'
export { DataTable, type DataTableProps, type DataTableSelection } from './table/DataTable'
export { Item, ItemContent, ItemDescription, ItemGroup, type ItemProps, ItemTitle } from './table/Item'
export {
  Pagination,
  PaginationContent,
  PaginationLink,
  type PaginationLinkProps,
  PaginationNext,
  PaginationPrevious,
} from './table/Pagination'
export { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './table/Table'
export { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from './tabs/Accordion'
export { Tabs, TabsContent, TabsList, type TabsProps, TabsTrigger } from './tabs/Tabs'

// What things are and how they are doing
export { Alert, type AlertProps } from './status/Alert'
export { Avatar, AvatarFallback, AvatarImage, type AvatarProps } from './status/Avatar'
export { Badge, type BadgeProps } from './status/Badge'
export { CustomTag, type CustomTagProps, getTagStyle } from './status/CustomTag'
export { Kbd, KbdGroup } from './status/Kbd'
export {
  CircularProgress,
  type CircularProgressProps,
  DotsLoader,
  IndicatorLight,
  Skeleton,
  SkeletonSpan,
  Spinner,
} from './status/Progress'
export { LogoAvatar, ModelAvatar, ProviderAvatarPrimitive } from './avatar/avatars'
export type { IconObject } from '@renderer/assets/logos'
export { EmojiAvatar } from './emoji/EmojiAvatar'
export { EmojiPicker, type EmojiPickerProps } from './emoji/EmojiPicker'
export { useRecentEmojis } from './emoji/useRecentEmojis'
export { ImageViewer, type ImageViewerProps } from './image/ImageViewer'
export { makeSheetPicture, type SheetPlace } from './image/pictureSheet'

// Texts and source code
export { CollapsibleSearchBar, type CollapsibleSearchBarProps } from './text/CollapsibleSearchBar'
export {
  EMPTY_ILLUSTRATION_RATIO,
  EmptyIllustration,
  EmptyState,
  type EmptyStateProps,
} from './text/EmptyState'
export { HighlightText } from './text/HighlightText'
export { MarqueeText } from './text/MarqueeText'
export { type CodeChange, prepareCodeChanges } from './editor/changes'
export { CodeEditor, type CodeEditorHandle, type CodeEditorProps } from './editor/CodeEditor'
export {
  useBlurHandler,
  useHeightListener,
  useLanguageExtensions,
  useSaveKeymap,
  useScrollToLine,
} from './editor/hooks'
export {
  codeLanguages,
  getExtensionByLanguage,
  getLanguageByFilePath,
  getNormalizedExtension,
  loadLanguageExtension,
  loadLinterExtension,
} from './editor/languages'

// Glyphs
export {
  DynamicIcon,
  DynamicIcon as DynamicSelectionActionIcon,
  type DynamicIconProps,
} from './icons/DynamicIcon'
export { EmojiIcon } from './icons/EmojiIcon'
export {
  BackToMainWindowIcon,
  BaseFileIcon,
  BracesVariableIcon,
  CopyIcon,
  DeleteIcon,
  EditIcon,
  FilePngIcon,
  FileSvgIcon,
  type GlyphProps,
  LoadingIcon,
  OpenClawIcon,
  OpenInNewWindowIcon,
  RefreshIcon,
  ResetIcon,
  SidebarCollapseIcon,
  SidebarExpandIcon,
} from './icons/glyphs'
export { Icon, type IconProps } from './icons/Icon'
export { isIconName } from './icons/iconSet'
export {
  CursorIcon,
  FinderIcon,
  JoplinIcon,
  McpLogo,
  SiyuanIcon,
  VsCodeIcon,
  ZedIcon,
} from './icons/programLogos'
