import { CheckIcon, ChevronDownIcon, ChevronRightIcon } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'

import {
  Button,
  cn,
  DynamicVirtualList,
  NoResults,
  Popover,
  PopoverContent,
  PopoverTrigger,
  SearchInput,
} from '@renderer/components/kit'

import { toVisibleTree, type TreeSelectOption } from './visibleTree'

interface RowState {
  depth: number
  isOpen: boolean
  hasChildren: boolean
  isSelected: boolean
}

interface TreeSelectProps {
  id?: string
  value: string | undefined
  onChange: (value: string) => void
  treeData: readonly TreeSelectOption[]
  placeholder?: string
  searchPlaceholder?: string
  emptyText?: string
  expandLabel: string
  collapseLabel: string
  width?: number | string
  /** Of the list, in pixels. */
  maxHeight?: number
  renderValue?: (option: TreeSelectOption) => ReactNode
  renderOption?: (option: TreeSelectOption, state: RowState) => ReactNode
  filterOption?: (option: TreeSelectOption, search: string) => boolean
}

const ROW_HEIGHT = 30
const INDENT = 14

interface Row extends RowState {
  option: TreeSelectOption
}

/** One entry of a tree, chosen in a list that can be searched. */
export function TreeSelect({
  id,
  value,
  onChange,
  treeData,
  placeholder,
  searchPlaceholder,
  emptyText,
  expandLabel,
  collapseLabel,
  width = '100%',
  maxHeight = 400,
  renderValue,
  renderOption,
  filterOption,
}: TreeSelectProps) {
  const [isShown, setIsShown] = useState(false)
  const [search, setSearch] = useState('')
  const [open, setOpen] = useState<ReadonlySet<string>>(() => new Set(treeData.map((option) => option.value)))
  const chosen = useMemo(() => findOption(treeData, value), [treeData, value])

  const rows = useMemo(() => {
    const found: Row[] = []
    const add = (options: readonly TreeSelectOption[], depth: number) => {
      for (const option of options) {
        const hasChildren = Boolean(option.children?.length)
        const isOpen = search.trim() !== '' || open.has(option.value)
        found.push({ option, depth, hasChildren, isOpen, isSelected: option.value === value })
        if (isOpen) add(option.children ?? [], depth + 1)
      }
    }
    add(toVisibleTree(treeData, search, filterOption), 0)
    return found
  }, [treeData, search, filterOption, open, value])

  const toggle = (option: string) => {
    const next = new Set(open)
    if (!next.delete(option)) next.add(option)
    setOpen(next)
  }
  return (
    <Popover open={isShown} onOpenChange={setIsShown}>
      <PopoverTrigger asChild>
        <Button
          id={id}
          type="button"
          variant="outline"
          className="justify-start font-normal"
          style={{ width }}
        >
          <span data-ui="ui.render-trigger-content" className="flex min-w-0 flex-1 items-center">
            {!chosen ? (
              <span className="truncate text-muted-foreground">{placeholder}</span>
            ) : (
              (renderValue?.(chosen) ?? (
                <>
                  {chosen.icon}
                  <span className="truncate">{chosen.title}</span>
                </>
              ))
            )}
          </span>
          <ChevronDownIcon aria-hidden size={14} className="text-icon" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-(--radix-popover-trigger-width) p-1.5">
        <SearchInput
          autoFocus
          size="sm"
          value={search}
          placeholder={searchPlaceholder}
          onValueChange={setSearch}
        />
        {rows.length === 0 ? (
          <p className="py-4 text-center text-sm text-muted-foreground">
            <NoResults text={emptyText} />
          </p>
        ) : (
          <DynamicVirtualList
            role="tree"
            data-ui="ui.render-nodes"
            list={rows}
            size={Math.min(maxHeight, rows.length * ROW_HEIGHT)}
            estimateSize={() => ROW_HEIGHT}
            getItemKey={(index) => rows[index]!.option.key ?? rows[index]!.option.value}
            className="mt-1"
          >
            {({ option, ...state }) => (
              <div
                className={cn(
                  'flex h-7.5 items-center rounded-md text-sm hover:bg-accent',
                  state.isSelected && 'bg-primary/10',
                  option.disabled && 'pointer-events-none opacity-50',
                )}
                style={{ paddingLeft: state.depth * INDENT }}
              >
                {state.hasChildren ? (
                  <button
                    type="button"
                    aria-label={state.isOpen ? collapseLabel : expandLabel}
                    aria-expanded={state.isOpen}
                    className="flex size-6 shrink-0 items-center justify-center"
                    onClick={() => toggle(option.value)}
                  >
                    <ChevronRightIcon
                      aria-hidden
                      size={12}
                      className={cn('transition-transform', state.isOpen && 'rotate-90')}
                    />
                  </button>
                ) : (
                  <span className="size-6 shrink-0" />
                )}
                <button
                  type="button"
                  role="treeitem"
                  data-ui="ui.render-nodes.treeitem"
                  aria-selected={state.isSelected}
                  disabled={option.disabled}
                  className={cn(
                    'flex h-full min-w-0 flex-1 items-center pr-2 text-left',
                    option.selectable === false && 'text-muted-foreground',
                  )}
                  onClick={() => {
                    if (option.selectable === false) return toggle(option.value)
                    onChange(option.value)
                    setIsShown(false)
                  }}
                >
                  {renderOption?.(option, state) ?? (
                    <>
                      {option.icon}
                      <span dir="auto" className="flex-1 truncate">
                        {option.title}
                      </span>
                      {state.isSelected && <CheckIcon aria-hidden size={14} />}
                    </>
                  )}
                </button>
              </div>
            )}
          </DynamicVirtualList>
        )}
      </PopoverContent>
    </Popover>
  )
}

function findOption(
  options: readonly TreeSelectOption[],
  value: string | undefined,
): TreeSelectOption | undefined {
  if (value === undefined) return undefined
  for (const option of options) {
    const found = option.value === value ? option : findOption(option.children ?? [], value)
    if (found) return found
  }
  return undefined
}
