import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { useResolvedCommand } from '@renderer/command'
import {
  ResourceList,
  type ResourceListProviderProps,
  useResourceListControls,
} from '@renderer/components/conversation-list'
import { Button, NoResults } from '@renderer/components/kit'
import { usePersistCache } from '@renderer/hooks/useCache'

import { beginSearchWith } from '../../search/searchedText'

interface ConversationListProps<Item> extends Omit<
  ResourceListProviderProps<Item>,
  'children' | 'collapsedIds' | 'onCollapsedStateChange'
> {
  name: string
  label: string
  searchLabel: string
  emptyText: string
  /** Then an empty list says nothing: there may be many. */
  hasFailed?: boolean
  /** What arranges the list is still being read: rows that change their places are easily missed. */
  isArranging: boolean
  /** Stand beside the search. */
  buttons: ReactNode
  renderItem: (item: Item) => ReactNode
  /** What can be dragged, and where to. */
  drag?: Omit<Parameters<typeof ResourceList.Body<Item>>[0], 'renderItem'>
  /** Says why conversations are missing. */
  failure?: ReactNode
}

const NONE: readonly string[] = []

/** The topics or sessions beside the one that is open. */
export function ConversationList<Item>({
  name,
  label,
  searchLabel,
  emptyText,
  isArranging,
  buttons,
  renderItem,
  drag,
  failure,
  hasFailed = Boolean(failure),
  ...list
}: ConversationListProps<Item>) {
  const { variant } = list
  const [folded, setFolded] = usePersistCache('ui.conversation.folded_groups')
  return (
    <ResourceList.Provider
      {...list}
      collapsedIds={folded[variant] ?? NONE}
      onCollapsedStateChange={(ids) => setFolded((all) => ({ ...all, [variant]: ids }))}
    >
      <nav data-ui={name} aria-label={label} className="group/list h-full">
        <ResourceList.Frame>
          <div className="flex h-(--navbar-height) shrink-0 items-center gap-0.5 px-2.5">
            <ResourceList.Search aria-label={searchLabel} placeholder={searchLabel} />
            {buttons}
          </div>
          <div className="min-h-0 flex-1">
            {!isArranging && (
              <ResourceList.Body
                renderItem={renderItem}
                ariaLabel={label}
                emptyFallback={
                  list.items.length ? (
                    <NothingFound />
                  ) : (
                    <p className="px-4 py-2 text-sm text-muted-foreground">{!hasFailed && emptyText}</p>
                  )
                }
                {...drag}
              />
            )}
          </div>
          {failure}
        </ResourceList.Frame>
      </nav>
    </ResourceList.Provider>
  )
}

/** The list knows names alone, and people remember what was said. */
function NothingFound() {
  const { t } = useTranslation()
  const { query } = useResourceListControls()
  const { enabled, execute } = useResolvedCommand('app.search')
  return (
    <div className="flex flex-col items-start gap-1 px-4 py-2 text-sm text-muted-foreground">
      <NoResults />
      {enabled && query.trim() && (
        <Button
          variant="link"
          className="text-left whitespace-normal"
          onClick={() => {
            beginSearchWith(query.trim())
            execute()
          }}
        >
          {t('globalSearch.messageSearch.viewMore')}
        </Button>
      )}
    </div>
  )
}
