import type { Assistant } from '@shared/data/assistant'
import { ArrowLeftIcon, CheckIcon, PlusIcon } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useAssistantMutations, useAssistantsApi } from '@renderer/hooks/assistants'
import { useBundledCatalog } from '@renderer/hooks/useBundledCatalog'
import { labelled } from '@renderer/i18n/formats'
import { tellFailure } from '@renderer/services/tellFailure'

import {
  Button,
  cn,
  Dialog,
  DialogContent,
  DialogTitle,
  DynamicVirtualList,
  EmojiAvatar,
  EmptyState,
  formatRelativeTime,
  Scrollbar,
  SearchInput,
  Skeleton,
  NoResults,
  say,
} from '../../../kit'
import { matches } from '../matches'
import {
  ASSISTANT_CATALOG_MY_TAB,
  type AssistantPreset,
  buildAssistantCatalogTabs,
  filterAssistantCatalogPresets,
  FIRST_TAB,
  loadAssistantPresets,
  toCreateAssistantDtoFromCatalogPreset,
} from './catalogPresets'

interface AssistantLibraryDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  onAssistantAdded?: (assistantId: string) => void
  /** Absent: there is no way to a chat from here. */
  onOpenAssistantChat?: (assistantId: string) => unknown
}

/** Ready-made assistants, each added with one click. */
export function AssistantLibraryDialog({ open, onOpenChange, ...content }: AssistantLibraryDialogProps) {
  const { t } = useTranslation()
  const [previewed, setPreviewed] = useState<AssistantPreset>()
  const closePreview = () => setPreviewed(undefined)
  /** Gets the keyboard back after the preview that it has opened. */
  const row = useRef<Element>(null)
  useEffect(() => {
    if (previewed) return
    if (row.current instanceof HTMLElement) row.current.focus({ preventScroll: true })
    row.current = null
  }, [previewed])
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="xl"
        aria-describedby={undefined}
        onEscapeKeyDown={(event) => {
          if (!previewed) return
          event.preventDefault()
          closePreview()
        }}
        // Not sooner, or the list would be seen once more while the dialog fades out.
        onCloseAutoFocus={closePreview}
        data-ui="resource-catalog.assistant-library-dialog"
        className="flex h-[min(40rem,calc(100%-2rem))] flex-col gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="px-6 pt-5 pb-3 text-base">{t('library.assistant_catalog.title')}</DialogTitle>
        <AssistantLibrary
          {...content}
          previewed={previewed}
          onPreview={(preset) => {
            if (preset) row.current = document.activeElement
            setPreviewed(preset)
          }}
          onClose={() => onOpenChange(false)}
        />
      </DialogContent>
    </Dialog>
  )
}

interface AssistantLibraryProps extends Omit<AssistantLibraryDialogProps, 'open' | 'onOpenChange'> {
  previewed: AssistantPreset | undefined
  onPreview: (preset: AssistantPreset | undefined) => void
  onClose: () => void
}

function AssistantLibrary({
  onAssistantAdded,
  onOpenAssistantChat,
  previewed,
  onPreview,
  onClose,
}: AssistantLibraryProps) {
  const { t } = useTranslation()
  const { items: presets, isLoading } = useBundledCatalog({
    catalog: 'assistant presets',
    load: loadAssistantPresets,
  })
  const { assistants } = useAssistantsApi()
  const [tab, setTab] = useState(FIRST_TAB)
  const [search, setSearch] = useState('')
  const { add, stateOf } = useAddPreset(onAssistantAdded)

  const mine = { label: t('library.assistant_catalog.mine'), count: assistants.length }
  const tabs = buildAssistantCatalogTabs(presets, mine, t('common.all'))
  const openChat = onOpenAssistantChat
    ? (assistantId: string) => {
        onClose()
        onOpenAssistantChat(assistantId)
      }
    : undefined
  const actionOf = (preset: AssistantPreset) => (
    <PresetAction
      name={preset.name}
      {...stateOf(preset)}
      onAdd={() => void add(preset)}
      onOpenChat={openChat}
    />
  )
  return (
    <div className="relative flex min-h-0 flex-1 flex-col border-t">
      {/* It lies over the list, which keeps its place. */}
      {previewed && (
        <PresetPreview preset={previewed} action={actionOf(previewed)} onBack={() => onPreview(undefined)} />
      )}
      <div inert={previewed !== undefined} className="flex min-h-0 flex-1 flex-col gap-3 pt-4">
        <div className="px-6">
          <SearchInput value={search} autoFocus placeholder={t('common.search')} onValueChange={setSearch} />
        </div>
        <div className="flex min-h-0 flex-1 max-sm:flex-col">
          <Scrollbar className="shrink-0 px-3 pb-4 max-sm:overflow-x-auto max-sm:pb-2 sm:w-52">
            <nav
              aria-label={t('library.assistant_catalog.title')}
              className="flex gap-0.5 max-sm:w-max sm:flex-col"
            >
              {tabs.map(({ id, label, count }) => (
                <button
                  key={id}
                  type="button"
                  aria-current={id === tab || undefined}
                  className={cn(
                    'flex h-8 items-center gap-2 rounded-lg px-3 text-sm text-muted-foreground hover:text-foreground',
                    id === tab && 'bg-secondary font-medium text-foreground',
                  )}
                  onClick={() => setTab(id)}
                >
                  <span className="min-w-0 flex-1 truncate text-left">{label}</span>
                  <span className="text-xs font-normal text-foreground-tertiary">{count}</span>
                </button>
              ))}
            </nav>
          </Scrollbar>
          <div className="min-h-0 min-w-0 flex-1 max-sm:pl-3">
            {isLoading ? (
              <AssistantLibraryPresetListSkeleton />
            ) : tab === ASSISTANT_CATALOG_MY_TAB ? (
              <OwnAssistants
                assistants={assistants.filter(({ name, description }) => matches(search, name, description))}
                onOpenChat={openChat}
              />
            ) : (
              <PresetList
                // Another list begins at its top.
                key={`${tab}:${search}`}
                presets={filterAssistantCatalogPresets(presets, tab, search)}
                renderAction={actionOf}
                onPreview={onPreview}
              />
            )}
          </div>
        </div>
      </div>
    </div>
  )
}

/** Which presets are on their way, and which assistants have come of them. */
function useAddPreset(onAssistantAdded: AssistantLibraryDialogProps['onAssistantAdded']) {
  const { createAssistant } = useAssistantMutations()
  const [adding, setAdding] = useState<readonly string[]>([])
  const [added, setAdded] = useState<Readonly<Record<string, string>>>({})
  return {
    stateOf: ({ name }: AssistantPreset) => ({ isAdding: adding.includes(name), assistantId: added[name] }),
    async add(preset: AssistantPreset): Promise<void> {
      const { name } = preset
      setAdding((names) => [...names, name])
      try {
        const { id } = await createAssistant(toCreateAssistantDtoFromCatalogPreset(preset))
        setAdded((ids) => ({ ...ids, [name]: id }))
        onAssistantAdded?.(id)
      } catch (error) {
        tellFailure(error)
      }
      setAdding((names) => names.filter((other) => other !== name))
    },
  }
}

const ROW_HEIGHT = 56

interface PresetListProps {
  presets: readonly AssistantPreset[]
  renderAction: (preset: AssistantPreset) => ReactNode
  onPreview: (preset: AssistantPreset) => void
}

function PresetList({ presets, renderAction, onPreview }: PresetListProps) {
  if (!presets.length) return <EmptyState preset="no-result" title={<NoResults />} />
  return (
    <DynamicVirtualList
      data-ui="resource-catalog.virtualized-assistant-library-preset"
      list={presets}
      estimateSize={() => ROW_HEIGHT}
      overscan={6}
      getItemKey={(index) => presets[index]!.name}
      className="pr-3 pb-4"
    >
      {(preset) => (
        <LibraryRow
          emoji={preset.emoji}
          name={preset.name}
          description={preset.description}
          action={renderAction(preset)}
          onClick={() => onPreview(preset)}
        />
      )}
    </DynamicVirtualList>
  )
}

interface LibraryRowProps {
  emoji: string
  name: string
  description: string
  action: ReactNode
  onClick?: () => void
}

function LibraryRow({ emoji, name, description, action, onClick }: LibraryRowProps) {
  const texts = (
    <>
      <EmojiAvatar size={36}>{emoji || '🤖'}</EmojiAvatar>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate text-sm">{name}</span>
        {description && <span className="truncate text-xs text-muted-foreground">{description}</span>}
      </span>
    </>
  )
  const look = 'flex min-w-0 flex-1 items-center gap-3 text-left'
  return (
    <div className="flex items-center gap-2 rounded-lg px-2 py-2 hover:bg-accent/50">
      {onClick ? (
        <button
          type="button"
          aria-label={name}
          aria-description={description}
          data-ui="resource-catalog.assistant-library-dialog.button"
          className={look}
          onClick={onClick}
        >
          {texts}
        </button>
      ) : (
        <div className={look}>{texts}</div>
      )}
      {action}
    </div>
  )
}

interface PresetActionProps {
  name: string
  isAdding: boolean
  /** The assistant that has come of it. */
  assistantId?: string
  onAdd: () => void
  onOpenChat?: (assistantId: string) => void
}

function PresetAction({ name, isAdding, assistantId, onAdd, onOpenChat }: PresetActionProps) {
  const { t } = useTranslation()
  if (assistantId) {
    const label = t(onOpenChat ? 'library.assistant_catalog.go_to_chat' : 'library.assistant_catalog.added')
    return (
      <Button
        variant="ghost"
        size="sm"
        aria-label={labelled(label, name)}
        disabled={!onOpenChat}
        onClick={() => onOpenChat?.(assistantId)}
      >
        <CheckIcon aria-hidden className="text-success" />
        {label}
      </Button>
    )
  }
  const label = t('library.assistant_catalog.add')
  return (
    <Button variant="outline" size="sm" aria-label={labelled(label, name)} loading={isAdding} onClick={onAdd}>
      {!isAdding && <PlusIcon aria-hidden />}
      {label}
    </Button>
  )
}

interface PresetPreviewProps {
  preset: AssistantPreset
  action: ReactNode
  onBack: () => void
}

function PresetPreview({ preset: { emoji, name, description, prompt }, action, onBack }: PresetPreviewProps) {
  const { t } = useTranslation()
  useEffect(() => say(`${name}. ${description}`), [name, description])
  return (
    <div className="absolute inset-0 z-1 flex flex-col bg-card">
      <header className="flex items-center gap-3 px-6 py-4">
        <Button autoFocus variant="ghost" size="icon-sm" aria-label={t('common.back')} onClick={onBack}>
          <ArrowLeftIcon aria-hidden />
        </Button>
        <EmojiAvatar size={36}>{emoji || '🤖'}</EmojiAvatar>
        <div className="min-w-0 flex-1">
          <h3 className="truncate text-sm font-medium">{name}</h3>
          <p className="truncate text-xs text-muted-foreground" title={description}>
            {description}
          </p>
        </div>
        {action}
      </header>
      <Scrollbar className="min-h-0 flex-1 px-6 pb-6">
        <h4 className="pb-2 text-xs text-muted-foreground">{t('library.config.prompt.label')}</h4>
        <p className="rounded-xl border bg-card p-4 text-sm leading-relaxed whitespace-pre-wrap select-text">
          {prompt}
        </p>
      </Scrollbar>
    </div>
  )
}

interface OwnAssistantsProps {
  assistants: readonly Assistant[]
  onOpenChat?: (assistantId: string) => void
}

function OwnAssistants({ assistants, onOpenChat }: OwnAssistantsProps) {
  const { t, i18n } = useTranslation()
  const goToChat = t('library.assistant_catalog.go_to_chat')
  if (!assistants.length) return <EmptyState preset="no-result" title={<NoResults />} />
  return (
    <DynamicVirtualList
      list={assistants}
      estimateSize={() => ROW_HEIGHT}
      getItemKey={(index) => assistants[index]!.id}
      className="pr-3 pb-4"
    >
      {({ id, emoji, name, updatedAt }) => (
        <LibraryRow
          emoji={emoji}
          name={name}
          description={formatRelativeTime(updatedAt, i18n.language)}
          action={
            onOpenChat && (
              <Button
                variant="ghost"
                size="sm"
                aria-label={labelled(goToChat, name)}
                onClick={() => onOpenChat(id)}
              >
                {goToChat}
              </Button>
            )
          }
        />
      )}
    </DynamicVirtualList>
  )
}

const AssistantLibraryPresetListSkeleton = () => (
  <div
    data-ui="resource-catalog.assistant-library-preset-list.assistant-library-loading"
    aria-busy
    className="flex flex-col"
  >
    {Array.from({ length: 5 }, (_, index) => (
      <div key={index} className="flex items-center gap-3 px-2 py-2">
        <Skeleton className="size-9 rounded-lg" />
        <div className="flex flex-1 flex-col gap-2">
          <Skeleton className="h-3.5 w-1/3" />
          <Skeleton className="h-3 w-2/3" />
        </div>
        <Skeleton className="mr-3 h-8 w-16 rounded-lg" />
      </div>
    ))}
  </div>
)
