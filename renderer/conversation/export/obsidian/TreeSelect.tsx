import { foldText } from '@shared/utils/foldText'
import { CheckIcon, ChevronDownIcon, ChevronRightIcon } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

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

export interface TreeSelectOption {
  value: string
  title: string
  icon?: ReactNode
  children?: TreeSelectOption[]
}

interface TreeSelectProps {
  id: string
  value: string
  onChange: (value: string) => void
  treeData: readonly TreeSelectOption[]
}

const ROW_HEIGHT = 30
const MAX_HEIGHT = 400
const INDENT = 14

interface Row {
  option: TreeSelectOption
  depth: number
  isOpen: boolean
  hasChildren: boolean
}

/** One entry of a tree, chosen in a list that can be searched. */
export function TreeSelect({ id, value, onChange, treeData }: TreeSelectProps) {
  const { t } = useTranslation()
  const [isShown, setIsShown] = useState(false)
  const [search, setSearch] = useState('')
  const [open, setOpen] = useState<ReadonlySet<string>>(() => new Set(treeData.map((option) => option.value)))
  const chosen = useMemo(() => findOption(treeData, value), [treeData, value])

  const rows = useMemo(() => {
    const found: Row[] = []
    const wanted = foldText(search.trim())
    const add = (options: readonly TreeSelectOption[], depth: number) => {
      for (const option of options) {
        const hasChildren = Boolean(option.children?.length)
        const isOpen = wanted !== '' || open.has(option.value)
        found.push({ option, depth, hasChildren, isOpen })
        if (isOpen) add(option.children ?? [], depth + 1)
      }
    }
    add(wanted ? toFound(treeData, wanted) : treeData, 0)
    return found
  }, [treeData, search, open])

  const toggle = (option: string) => {
    const next = new Set(open)
    if (!next.delete(option)) next.add(option)
    setOpen(next)
  }
  return (
    <Popover open={isShown} onOpenChange={setIsShown}>
      <PopoverTrigger asChild>
        <Button id={id} type="button" variant="outline" className="w-full justify-start font-normal">
          <span data-ui="ui.render-trigger-content" className="flex min-w-0 flex-1 items-center">
            {chosen?.icon}
            <span className="truncate">{chosen?.title}</span>
          </span>
          <ChevronDownIcon aria-hidden size={14} className="text-icon" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-(--radix-popover-trigger-width) p-1.5">
        <SearchInput
          autoFocus
          size="sm"
          value={search}
          placeholder={t('common.search')}
          onValueChange={setSearch}
        />
        {rows.length === 0 ? (
          <p className="py-4 text-center text-sm text-muted-foreground">
            <NoResults />
          </p>
        ) : (
          <DynamicVirtualList
            role="tree"
            data-ui="ui.render-nodes"
            list={rows}
            size={Math.min(MAX_HEIGHT, rows.length * ROW_HEIGHT)}
            estimateSize={() => ROW_HEIGHT}
            getItemKey={(index) => rows[index]!.option.value}
            className="mt-1"
          >
            {({ option, depth, isOpen, hasChildren }) => (
              <div
                className={cn(
                  'flex h-7.5 items-center rounded-md text-sm hover:bg-accent',
                  option.value === value && 'bg-primary/10',
                )}
                style={{ paddingLeft: depth * INDENT }}
              >
                {hasChildren ? (
                  <button
                    type="button"
                    aria-label={t(isOpen ? 'common.collapse' : 'common.expand')}
                    aria-expanded={isOpen}
                    className="flex size-6 shrink-0 items-center justify-center"
                    onClick={() => toggle(option.value)}
                  >
                    <ChevronRightIcon
                      aria-hidden
                      size={12}
                      className={cn('transition-transform', isOpen && 'rotate-90')}
                    />
                  </button>
                ) : (
                  <span className="size-6 shrink-0" />
                )}
                <button
                  type="button"
                  role="treeitem"
                  data-ui="ui.render-nodes.treeitem"
                  aria-selected={option.value === value}
                  className="flex h-full min-w-0 flex-1 items-center pr-2 text-left"
                  onClick={() => {
                    onChange(option.value)
                    setIsShown(false)
                  }}
                >
                  {option.icon}
                  <span dir="auto" className="flex-1 truncate">
                    {option.title}
                  </span>
                  {option.value === value && <CheckIcon aria-hidden size={14} />}
                </button>
              </div>
            )}
          </DynamicVirtualList>
        )}
      </PopoverContent>
    </Popover>
  )
}

/** The options that fit the search, with all above them. */
const toFound = (options: readonly TreeSelectOption[], wanted: string): TreeSelectOption[] =>
  options.flatMap((option) => {
    const children = toFound(option.children ?? [], wanted)
    return children.length > 0 || foldText(option.title).includes(wanted) ? { ...option, children } : []
  })

function findOption(options: readonly TreeSelectOption[], value: string): TreeSelectOption | undefined {
  for (const option of options) {
    const found = option.value === value ? option : findOption(option.children ?? [], value)
    if (found) return found
  }
  return undefined
}
