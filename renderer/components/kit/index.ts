/**
 * The component library: everything a page is built from. Import from here only.
 * Looks come from the tokens of `renderer/styles/tokens.css`; `renderer/windows/gallery` shows every part.
 * Heavy parts (editor, emoji data, date picker) load on first use, never with this file. And since the modules here
 * have no side effects (see `package.json`), the bundle of a page contains only the parts that it uses.
 */

// Foundations
export { classNames, cn } from './classes'
export { generateColorFromChar, getForegroundColor } from './color'
export { copyBy, copyText } from './copyText'
export { joinPath } from './joinPath'
export { chooseByArrows, leaveBackwards, walkByArrows } from './listKeys'
export {
  isDialogOpen,
  DialogPortalContainerProvider,
  layers,
  PortalContainerProvider,
  useDialogPortalContainer,
  usePortalContainer,
} from './layers'
export { leaveField } from './leaveField'
export { onFirstClick } from './onFirstClick'
export { DELETE_KEY, isDeleteKey, isLinux, isMac, isWin, platform, readCommandKey } from './platform'
export { createDurationFormatter, formatRelativeTime, getLocaleFirstDayOfWeek } from './time'
export { typeInto } from './typeInto'
export { mergeUiProps, UiDataSlot } from './uiProps'
export { uuid } from './uuid'

// Hooks
export { useCaretAtEnd } from './hooks/useCaretAtEnd'
export { useCloseBeforeAction } from './hooks/useCloseBeforeAction'
export { awaitKeyboard, isTabPressed, keepKeyboardPlace, sayAgain } from './keyboardPlace'
export { say } from './say'
export { useDrag } from './hooks/useDrag'
export { useKeyboardReturn } from './hooks/useKeyboardReturn'
export { useResizeDrag } from './hooks/useResizeDrag'
export { useTemporaryValue } from './hooks/useTemporaryValue'
export { useTimer } from './hooks/useTimer'

// Popups and toasts, from anywhere in a window's code
export { pointToRow } from './pointToRow'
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
export { error, getToastUtilities, success, toast } from './toast/toast'
export { ToastHost, ToastItem, ToastViewport } from './toast/Toasts'
export { createToastStore, DEFAULT_TIMEOUT, type Toast } from './toast/ToastStore'

// Dialogs, menus and floating panels
export { ConfirmDialog, type ConfirmDialogProps } from './dialog/ConfirmDialog'
export { CreateGroupDialog } from './dialog/CreateGroupDialog'
export {
  Dialog,
  DIALOG_CLOSE_DURATION_MS,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogOverlay,
  DialogPortal,
  DialogTitle,
  DialogTrigger,
} from './dialog/Dialog'
export { FormDialog } from './dialog/FormDialog'
export { UnsavedInput, UnsavedInputContext } from './dialog/UnsavedInput'
export {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuItemContent,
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
  DropdownMenuPortal,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './menu/DropdownMenu'
export { MenuDivider, MenuItem, MenuList } from './menu/MenuList'
export { HoverCard, HoverCardContent, HoverCardTrigger } from './popover/HoverCard'
export {
  Popover,
  PopoverAnchor,
  PopoverContent,
  type PopoverContentProps,
  type PopoverProps,
  PopoverTrigger,
} from './popover/Popover'
export { Selector } from './popover/Selector'
export { HelpTooltip, IconTooltip, InfoTooltip, WarnTooltip } from './tooltip/IconTooltip'
export {
  NormalTooltip,
  Tooltip,
  TooltipContent,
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
export { ButtonGroup, buttonGroupVariants } from './button/ButtonGroup'
export { FileButton } from './button/FileButton'
export { IconButton } from './button/IconButton'
export { CopyButton } from './button/CopyButton'
export { Combobox, type ComboboxProps } from './combobox/Combobox'
export { LanguageSelect } from './combobox/LanguageSelect'
export type { ComboboxOption } from './combobox/options'
export {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from './command/Command'
export { CalendarChevron, CalendarDropdown, TimeInput } from './date/calendarParts'
export { DateTimePicker } from './date/DateTimePicker'
export { Dropzone, DropzoneEmptyState, type DropzoneProps, useDropzoneContext } from './dropzone/Dropzone'
export { Field, FieldContent, FieldDescription, FieldError, FieldLabel, FieldTitle } from './field/Field'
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
  useWatch,
} from './form/Form'
export { Label, RequiredMark } from './form/Label'
export { Input } from './input/Input'
export {
  InputGroup,
  InputGroupAddon,
  InputGroupButton,
  InputGroupInput,
  InputGroupText,
} from './input/InputGroup'
export { SearchInput } from './input/SearchInput'
export { SecretInput } from './input/SecretInput'
export { TextareaCharCount, TextareaInput } from './input/Textarea'
export { ScrollContainer, VirtualRows } from './select/lists'
export {
  Select,
  SelectContent,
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
export { OptionSelect, type SelectOption } from './select/OptionSelect'
export { SelectDropdown } from './select/SelectDropdown'
export { getWheelDeltaY, useModalPopoverWheel } from './select/wheel'
export { Checkbox } from './toggle/Checkbox'
export { EditableNumber, type EditableNumberProps } from './toggle/EditableNumber'
export { RadioGroup, RadioGroupItem } from './toggle/RadioGroup'
export { SegmentedControl } from './toggle/SegmentedControl'
export { Slider } from './toggle/Slider'
export { DescriptionSwitch, Switch } from './toggle/Switch'
export { TogglePill } from './toggle/TogglePill'

// Sortable lists
export { PortalSafePointerSensor } from './sortable/PortalSafePointerSensor'
export { ReorderableList, type ReorderableListProps } from './sortable/ReorderableList'
export { reorderVisibleSubset } from './sortable/reorderVisibleSubset'
export { useDragSpeech } from './sortable/useDragSpeech'
export {
  ItemRenderer,
  type ItemRenderState,
  Sortable,
  SortableItem,
  type SortableProps,
} from './sortable/Sortable'

// Layout, lists and tables
export { Box, Center, Divider, Flex, Separator } from './layout/Box'
export { NarrowLayout } from './layout/NarrowLayout'
export {
  NavbarCenter,
  NavbarHeader,
  NavbarHeaderContent,
  NavbarIcon,
  type NavbarIconProps,
} from './layout/Navbar'
export { PageHeader } from './layout/PageHeader'
export {
  PageSidePanel,
  PageSidePanelItem,
  type PageSidePanelProps,
  PageSidePanelSection,
} from './layout/PageSidePanel'
export { PanelButtons } from './layout/PanelButtons'
export { type PanelSizes, ResizableHandle, ResizablePanel, ResizablePanelGroup } from './layout/Resizable'
export {
  DynamicVirtualList,
  type DynamicVirtualListProps,
  type VirtualListHandle,
} from './scroll/DynamicVirtualList'
export { namePlaces } from './scroll/namePlaces'
export { Scrollbar, Scrollbar as ScrollArea, type ScrollbarProps } from './scroll/Scrollbar'
export type { DataTableColumn } from './table/columns'
export { DataTable, type DataTableSelection } from './table/DataTable'
export { Item, ItemContent, ItemDescription, ItemGroup, ItemTitle } from './table/Item'
export {
  Pagination,
  PaginationContent,
  PaginationLink,
  PaginationNext,
  PaginationPrevious,
} from './table/Pagination'
export { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './table/Table'
export { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from './tabs/Accordion'
export { Tabs, TabsContent, TabsList, TabsTrigger } from './tabs/Tabs'

// Status, avatars and images
export { Alert } from './status/Alert'
export { Avatar, AvatarFallback, AvatarImage } from './status/Avatar'
export { Badge } from './status/Badge'
export { CustomTag, type CustomTagProps, getTagStyle } from './status/CustomTag'
export { Kbd, KbdGroup } from './status/Kbd'
export {
  CircularProgress,
  DotsLoader,
  IndicatorLight,
  Skeleton,
  SkeletonSpan,
  Spinner,
} from './status/Progress'
export { LogoAvatar, ModelAvatar, ProviderAvatarPrimitive } from './avatar/avatars'
export type { IconObject } from '@renderer/assets/logos'
export { EmojiAvatar } from './emoji/EmojiAvatar'
export { EmojiPicker } from './emoji/EmojiPicker'
export { useRecentEmojis } from './emoji/useRecentEmojis'
export { ImageViewer } from './image/ImageViewer'
export { makeSheetPicture, type SheetPlace } from './image/pictureSheet'

// Texts and source code
export { CollapsibleSearchBar } from './text/CollapsibleSearchBar'
export { EMPTY_ILLUSTRATION_RATIO, EmptyIllustration, EmptyState } from './text/EmptyState'
export { HighlightText } from './text/HighlightText'
export { MarqueeText } from './text/MarqueeText'
export { NoResults } from './text/NoResults'
export { prepareCodeChanges } from './editor/changes'
export { CodeEditor, type CodeEditorHandle, type TextPlace } from './editor/CodeEditor'
export { isProse } from './editor/isProse'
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

// Icons
export { DynamicIcon, DynamicIcon as DynamicSelectionActionIcon } from './icons/DynamicIcon'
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
  LoadingIcon,
  OpenClawIcon,
  OpenInNewWindowIcon,
  RefreshIcon,
  ResetIcon,
  SidebarCollapseIcon,
  SidebarExpandIcon,
} from './icons/glyphs'
export { Icon } from './icons/Icon'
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
