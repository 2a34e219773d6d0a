import type { SearchRecent } from '@shared/data/cache'
import { splitKeywordsToTerms } from '@shared/data/search'
import {
  ArrowRightIcon,
  BookOpenIcon,
  BotIcon,
  ChevronDownIcon,
  LayoutGridIcon,
  type LucideIcon,
  MessageSquareIcon,
  MousePointerClickIcon,
  SparklesIcon,
} from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, cn, EmojiIcon, formatRelativeTime, HighlightText } from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'

import { findPage } from '../tabs/pages'
import { getMessageRoleLabelKey } from './results'
import type {
  EntityResult,
  GlobalSearchPanelGroup,
  GroupFooter,
  MessageSearchGroup,
  PanelGroupId,
  PanelItemOf,
} from './types'
import { GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID } from './useGlobalSearchKeyboard'

export const ROW_HEIGHT = 48
export const HEADER_HEIGHT = 28
export const FOOTER_HEIGHT = 36
export const MESSAGE_HEADER_HEIGHT = 32

const RESULT_ICONS: Record<EntityResult['type'], LucideIcon> = {
  topic: MessageSquareIcon,
  session: MousePointerClickIcon,
  assistant: SparklesIcon,
  agent: BotIcon,
  'knowledge-base': BookOpenIcon,
}
const RECENT_ICONS: Record<SearchRecent['type'], LucideIcon> = {
  topic: MessageSquareIcon,
  session: MousePointerClickIcon,
  route: LayoutGridIcon,
}

const GROUP_LABEL_KEYS: Record<PanelGroupId, string> = {
  recent: 'globalSearch.groups.recent',
  page: 'globalSearch.groups.page',
  message: 'globalSearch.groups.message',
  topic: 'globalSearch.groups.topic',
  session: 'globalSearch.groups.session',
  assistant: 'globalSearch.groups.assistant',
  agent: 'globalSearch.groups.agent',
  'knowledge-base': 'globalSearch.groups.knowledge_base',
}

export const getGlobalSearchOptionDomId = (itemId: string): string => `global-search-option-${itemId}`

interface RowProps {
  active: boolean
  onMouseEnter: () => void
  onOpen: () => void
}

/** What all rows are: an option that the keyboard reaches through the field. */
function OptionRow({
  itemId,
  active,
  onMouseEnter,
  onOpen,
  className,
  ...rest
}: RowProps & { itemId: string } & ComponentProps<'button'>) {
  return (
    <button
      type="button"
      id={getGlobalSearchOptionDomId(itemId)}
      role="option"
      aria-selected={active}
      tabIndex={-1}
      {...rest}
      className={cn(
        'flex w-full items-center gap-3 rounded-lg px-2 text-left text-sm outline-none',
        active && 'bg-accent',
        className,
      )}
      // A list that moves under a still pointer must not change the choice.
      onMouseMove={active ? undefined : onMouseEnter}
      // The field keeps the keyboard.
      onMouseDown={(event) => event.preventDefault()}
      onClick={onOpen}
    />
  )
}

const circleLook = 'flex size-8 shrink-0 items-center justify-center rounded-full bg-secondary text-icon'
/** Bold instead of coloured: a list full of matches stays calm. */
const marked = '[&_mark]:bg-transparent [&_mark]:font-semibold'

interface TextProps {
  title: ReactNode
  subtitle?: ReactNode
  time?: string
  language: string
}

function RowText({ title, subtitle, time, language }: TextProps) {
  return (
    <>
      <span className={cn('flex min-w-0 flex-1 flex-col', marked)}>
        <span className="truncate">{title}</span>
        {subtitle && <span className="truncate text-xs text-muted-foreground">{subtitle}</span>}
      </span>
      {time && (
        <time dateTime={time} title={time} className="shrink-0 text-xs text-muted-foreground">
          {formatRelativeTime(time, language)}
        </time>
      )}
    </>
  )
}

interface GlobalSearchRowProps extends RowProps {
  item: PanelItemOf<'recent'> | PanelItemOf<'result'>
  language: string
  query: string
}

export function GlobalSearchRow({ item, language, query, ...row }: GlobalSearchRowProps) {
  const { t } = useTranslation()
  const keyword = query.trim()
  const { title, subtitle, emoji, updatedAt } =
    item.kind === 'result'
      ? item.result
      : { ...item.recent, subtitle: undefined, emoji: undefined, updatedAt: undefined }
  const hasEmoji = item.kind === 'result' && !['topic', 'session'].includes(item.result.type) && emoji
  return (
    <OptionRow itemId={item.id} {...row} className="h-12">
      {hasEmoji ? (
        <EmojiIcon emoji={emoji} size={32} fontSize={15} className="mr-0" />
      ) : (
        <span className={circleLook}>
          <Glyph item={item} />
        </span>
      )}
      <RowText
        title={<HighlightText text={title || t('common.unnamed')} keyword={keyword} />}
        subtitle={subtitle && <HighlightText text={subtitle} keyword={keyword} />}
        time={updatedAt}
        language={language}
      />
    </OptionRow>
  )
}

function Glyph({ item }: { item: GlobalSearchRowProps['item'] }) {
  const page = item.kind === 'recent' && item.recent.type === 'route' ? findPage(item.recent.url) : undefined
  const Icon =
    page?.icon ?? (item.kind === 'result' ? RESULT_ICONS[item.result.type] : RECENT_ICONS[item.recent.type])
  return <Icon aria-hidden size={16} strokeWidth={1.6} />
}

interface MessageRowProps extends RowProps {
  item: PanelItemOf<'message'>
  language: string
  query: string
}

/** A found message; whose it is says the header above. */
export function GlobalSearchMessageRow({ item, language, query, ...row }: MessageRowProps) {
  const { t } = useTranslation()
  const { role, snippet, createdAt } = item.result
  const conversation = item.result.sourceType === 'topic' ? item.result.topicName : item.result.sessionName
  return (
    <OptionRow itemId={item.id} {...row} className="h-12 pl-[52px]">
      <RowText
        title={<HighlightText text={previewMarkdown(snippet)} keyword={splitKeywordsToTerms(query)} />}
        subtitle={
          <>
            {t(getMessageRoleLabelKey(role))}
            {/* Screen readers go from row to row, past the headers. */}
            <span className="sr-only"> · {conversation}</span>
          </>
        }
        time={createdAt}
        language={language}
      />
    </OptionRow>
  )
}

export function GlobalSearchMoreRow({ item, ...row }: RowProps & { item: PanelItemOf<'more'> }) {
  const { t } = useTranslation()
  return (
    <OptionRow itemId={item.id} {...row} className="h-9 pl-[52px] text-muted-foreground">
      {t('globalSearch.showMore', { count: item.remainingCount })}
    </OptionRow>
  )
}

export function GlobalSearchGroupHeader({ group }: { group: GlobalSearchPanelGroup }) {
  const { t } = useTranslation()
  return (
    <div role="presentation" className="flex h-7 items-center px-2 text-xs text-muted-foreground">
      {t(GROUP_LABEL_KEYS[group.id])} · {group.total ?? group.items.length}
    </div>
  )
}

interface FooterProps extends RowProps {
  domId: string
  footer: GroupFooter
}

export function GlobalSearchGroupFooter({ domId, footer, ...row }: FooterProps) {
  const { t } = useTranslation()
  const isExpander = footer.kind === 'expand-results'
  const Icon = isExpander ? ChevronDownIcon : ArrowRightIcon
  return (
    <OptionRow itemId={domId} {...row} className="h-9 text-muted-foreground">
      <span className="flex w-8 shrink-0 justify-center">
        <Icon aria-hidden size={14} />
      </span>
      {isExpander
        ? t('globalSearch.showMore', { count: footer.remainingCount })
        : t('globalSearch.messageSearch.viewMore')}
    </OptionRow>
  )
}

interface MessageGroupHeaderProps {
  group: MessageSearchGroup
  inset?: 'default' | 'nested'
}

export function GlobalMessageSearchGroupHeader({ group, inset = 'default' }: MessageGroupHeaderProps) {
  const { t } = useTranslation()
  const isTopic = group.sourceType === 'topic'
  const Icon = isTopic ? MessageSquareIcon : MousePointerClickIcon
  return (
    <div
      role="presentation"
      className={cn('flex h-8 items-center gap-2 text-sm', inset === 'nested' ? 'pr-2 pl-3' : 'px-2')}
    >
      <span className="flex size-6 shrink-0 items-center justify-center rounded-full bg-secondary text-icon">
        <Icon aria-hidden size={12} />
      </span>
      <span className="min-w-0 truncate font-medium">{group.title || t('common.unnamed')}</span>
      <span className="shrink-0 text-xs text-muted-foreground">
        {t(
          isTopic ? 'globalSearch.messageSearch.sources.topic' : 'globalSearch.messageSearch.sources.session',
        )}{' '}
        · {group.total}
      </span>
    </div>
  )
}

interface LoadMoreProps extends RowProps {
  count: number
  isLoading: boolean
}

export function GlobalSearchLoadMoreRow({ active, count, isLoading, onMouseEnter, onOpen }: LoadMoreProps) {
  const { t } = useTranslation()
  return (
    <Button
      id={getGlobalSearchOptionDomId(GLOBAL_MESSAGE_SEARCH_LOAD_MORE_ITEM_ID)}
      role="option"
      aria-selected={active}
      variant="ghost"
      disabled={isLoading}
      aria-disabled={isLoading}
      tabIndex={-1}
      className={cn('h-12 w-full font-normal text-muted-foreground', active && 'bg-accent')}
      onMouseMove={onMouseEnter}
      onClick={onOpen}
    >
      {isLoading ? t('common.loading') : t('globalSearch.showMore', { count })}
    </Button>
  )
}
