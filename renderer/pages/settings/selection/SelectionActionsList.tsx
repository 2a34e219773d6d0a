import { DefaultPreferences, type SelectionActionItem } from '@shared/data/preference'
import { PencilIcon, PlusIcon, Settings2Icon, Trash2Icon } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  cn,
  DynamicSelectionActionIcon,
  IconButton,
  type ItemRenderState,
  popup,
  ReorderableList,
  Tooltip,
} from '@renderer/components/kit'
import { useSetting } from '@renderer/components/settings'
import { labelled } from '@renderer/i18n/formats'

import { SearchEngineDialog } from './SearchEngineDialog'
import { getSearchEngineInfo } from './searchEngines'
import { SelectionActionUserModal } from './SelectionActionUserModal'

const MAX_CUSTOM_ITEMS = 10
/** Stands between the actions that the toolbar shows and the others. */
const BORDER = 'border'

/** The actions of the toolbar in their order, and below them those that it leaves out. */
export function SelectionActionsList() {
  const { t } = useTranslation()
  const [items, store] = useSetting('feature.selection.action_items')
  const [edited, setEdited] = useState<SelectionActionItem | 'new'>()
  const enabled = items.filter((item) => item.enabled)
  const others = items.filter((item) => !item.enabled)

  const reorder = async (list: (SelectionActionItem | typeof BORDER)[]) => {
    const border = list.indexOf(BORDER)
    // A toolbar without actions would be of no use.
    if (border === 0) return
    const actions = list.map((item, index) => item !== BORDER && { ...item, enabled: index < border })
    await store(actions.filter((item) => item !== false))
  }
  const save = async (action: SelectionActionItem) => {
    const isNew = !items.some(({ id }) => id === action.id)
    const next = isNew ? [...items, action] : items.map((item) => (item.id === action.id ? action : item))
    if (await store(next)) setEdited(undefined)
  }
  const remove = async (id: string) => {
    const name = items.find((item) => item.id === id)?.name
    if (!(await popup.confirmDeletion({ title: t('common.delete_question', { name }) }))) return
    const rest = items.filter((item) => item.id !== id)
    const [first, ...more] = rest
    await store(first && !rest.some((item) => item.enabled) ? [{ ...first, enabled: true }, ...more] : rest)
  }
  const reset = async () => {
    const isSure = await popup.confirm({
      title: t('selection.settings.actions.reset.button'),
      content: t('selection.settings.actions.reset.tooltip'),
      okText: t('selection.settings.actions.reset.button'),
    })
    if (isSure) await store(DefaultPreferences.default['feature.selection.action_items'])
  }
  const editsEngine = edited !== undefined && edited !== 'new' && edited.isBuiltIn
  return (
    <section className="flex flex-col gap-2.5">
      <SelectionActionsListHeader
        customItemsCount={items.filter(({ isBuiltIn }) => !isBuiltIn).length}
        maxCustomItems={MAX_CUSTOM_ITEMS}
        onReset={() => void reset()}
        onAdd={() => setEdited('new')}
      />
      <div className="overflow-hidden rounded-xl border bg-card">
        <ReorderableList
          items={[...enabled, BORDER, ...others]}
          getId={(item) => (item === BORDER ? item : item.id)}
          onReorder={reorder}
          gap={0}
          dragHandle
          renderItem={(item, _index, { dragHandleProps }) =>
            item === BORDER ? (
              <p className="border-b bg-muted px-4 py-1.5 text-xs text-muted-foreground">
                {t('selection.settings.actions.not_shown')}
              </p>
            ) : (
              <SelectionActionsListItem
                item={item}
                provided={dragHandleProps}
                listType={item.enabled ? 'enabled' : 'disabled'}
                isLastEnabledItem={item.enabled && enabled.length === 1}
                onEdit={setEdited}
                onDelete={(id) => void remove(id)}
                getSearchEngineInfo={getSearchEngineInfo}
              />
            )
          }
        />
      </div>
      <SelectionActionUserModal
        open={edited !== undefined && !editsEngine}
        editingAction={edited === 'new' ? undefined : edited}
        onOk={save}
        onClose={() => setEdited(undefined)}
      />
      <SearchEngineDialog
        action={editsEngine ? edited : undefined}
        onOk={save}
        onClose={() => setEdited(undefined)}
      />
    </section>
  )
}

interface SelectionActionsListHeaderProps {
  customItemsCount: number
  maxCustomItems: number
  onReset: () => void
  onAdd: () => void
}

function SelectionActionsListHeader({
  customItemsCount,
  maxCustomItems,
  onReset,
  onAdd,
}: SelectionActionsListHeaderProps) {
  const { t } = useTranslation()
  const isFull = customItemsCount >= maxCustomItems
  return (
    <header data-ui="settings.actions-list-header" className="flex items-center gap-2 pl-4">
      <h2 className="flex-1 text-xs text-muted-foreground">{t('selection.settings.actions.title')}</h2>
      <Tooltip content={t('selection.settings.actions.reset.tooltip')}>
        <Button variant="ghost" size="sm" onClick={onReset}>
          {t('selection.settings.actions.reset.button')}
        </Button>
      </Tooltip>
      <Tooltip
        content={
          isFull
            ? t('selection.settings.actions.add_tooltip.disabled', { count: maxCustomItems })
            : t('selection.settings.actions.add_tooltip.enabled')
        }
      >
        {/* A disabled button tells the pointer nothing. */}
        <span>
          <Button variant="outline" size="sm" disabled={isFull} onClick={onAdd}>
            <PlusIcon aria-hidden />
            {t('selection.settings.actions.custom')}
          </Button>
        </span>
      </Tooltip>
    </header>
  )
}

interface OperationsProps {
  item: SelectionActionItem
  onEdit: (item: SelectionActionItem) => void
  onDelete: (id: string) => void
}

interface SelectionActionsListItemProps extends OperationsProps {
  /** The whole row is moved by them. */
  provided: ItemRenderState['dragHandleProps']
  listType: 'enabled' | 'disabled'
  isLastEnabledItem: boolean
  getSearchEngineInfo: typeof getSearchEngineInfo
}

function SelectionActionsListItem({
  item,
  provided,
  listType,
  isLastEnabledItem,
  getSearchEngineInfo: infoOf,
  ...operations
}: SelectionActionsListItemProps) {
  const { t } = useTranslation()
  const name = nameOf(item, t)
  const engine = item.isBuiltIn && item.id === 'search' && infoOf(item.searchEngine)
  const handle = isLastEnabledItem ? undefined : provided
  return (
    <div
      ref={handle?.ref}
      aria-label={name}
      {...handle?.attributes}
      {...handle?.listeners}
      className={cn(
        'flex min-h-12 items-center gap-3 border-b bg-card px-4 py-2 text-sm',
        handle ? 'cursor-grab' : 'cursor-default',
      )}
    >
      <span className={cn('flex min-w-0 flex-1 items-center gap-3', listType !== 'enabled' && 'opacity-60')}>
        <DynamicSelectionActionIcon name={item.icon} size={16} fallback={<span className="size-4" />} />
        <span className="truncate">{name}</span>
        {engine && (
          <span className="flex items-center gap-1 text-xs text-muted-foreground">
            {engine.icon}
            {engine.name}
          </span>
        )}
      </span>
      <ActionOperations item={item} {...operations} />
    </div>
  )
}

function ActionOperations({ item, onEdit, onDelete }: OperationsProps) {
  const { t } = useTranslation()
  const name = nameOf(item, t)
  if (item.isBuiltIn && item.id !== 'search') return null
  return (
    // Presses here are no drags of the row.
    <span onPointerDown={(event) => event.stopPropagation()} onKeyDown={(event) => event.stopPropagation()}>
      <IconButton
        label={labelled(t(item.isBuiltIn ? 'common.settings' : 'common.edit'), name)}
        onClick={() => onEdit(item)}
      >
        {item.isBuiltIn ? <Settings2Icon aria-hidden /> : <PencilIcon aria-hidden />}
      </IconButton>
      {!item.isBuiltIn && (
        <IconButton label={labelled(t('common.delete'), name)} onClick={() => onDelete(item.id)}>
          <Trash2Icon aria-hidden />
        </IconButton>
      )}
    </span>
  )
}

const nameOf = ({ isBuiltIn, name }: SelectionActionItem, t: (key: string) => string) =>
  isBuiltIn ? t(name) : name
