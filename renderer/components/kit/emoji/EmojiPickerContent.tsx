import { foldText } from '@shared/utils/foldText'
import {
  ClockIcon,
  FlagIcon,
  HashIcon,
  LightbulbIcon,
  type LucideIcon,
  PawPrintIcon,
  PlaneIcon,
  SmileIcon,
  TrophyIcon,
  UtensilsIcon,
} from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '../classes'
import { SearchInput } from '../input/SearchInput'
import { DynamicVirtualList, type VirtualListHandle } from '../scroll/DynamicVirtualList'
import { type Emoji, emojiCategories, type EmojiCategory, findUndrawable, loadEmojis } from './emojiData'
import { type EmojiPickerProps, pickerFrame } from './EmojiPicker'
import { useRecentEmojis } from './useRecentEmojis'
import { NoResults } from '../text/NoResults'

type Category = EmojiCategory | 'suggested'

const glyphs: Record<Category, LucideIcon> = {
  suggested: ClockIcon,
  smileys_people: SmileIcon,
  animals_nature: PawPrintIcon,
  food_drink: UtensilsIcon,
  travel_places: PlaneIcon,
  activities: TrophyIcon,
  objects: LightbulbIcon,
  symbols: HashIcon,
  flags: FlagIcon,
}

const COLUMNS = 8
const ROW_HEIGHT = 36
const TITLE_HEIGHT = 28

type Title = { title: Category }
type Line = { emojis: Emoji[]; first: number }
type Row = Title | Line

const isTitle = (row: Row): row is Title => 'title' in row

interface Section {
  category: Category | null
  emojis: Emoji[]
}

/** Arranges emojis in lines below titles; `first` is the index of a line's first emoji among all that are shown. */
function layOut(sections: readonly Section[]): Row[] {
  const rows: Row[] = []
  let first = 0
  for (const { category, emojis } of sections) {
    if (emojis.length === 0) continue
    if (category) rows.push({ title: category })
    for (let start = 0; start < emojis.length; start += COLUMNS) {
      const line = emojis.slice(start, start + COLUMNS)
      rows.push({ emojis: line, first })
      first += line.length
    }
  }
  return rows
}

/**
 * Rank of an emoji in the search results, lowest first: by its name, by a whole word, by the beginning of a word, by
 * any part. A match with the accents as typed comes first of all: "thuốc" is a pill, and "thước" a ruler.
 */
function rankOf({ name, words }: Emoji, typed: string): number {
  const search = foldText(typed)
  if (search !== typed && name.toLowerCase().includes(typed)) return -1
  // `words` begins with the name.
  if (words.startsWith(search)) return foldText(name) === search ? 0 : 1
  if (` ${words} `.includes(` ${search} `)) return 2
  return words.includes(` ${search}`) ? 3 : 4
}

function useEmojis(): Emoji[] {
  const { i18n } = useTranslation()
  const [emojis, setEmojis] = useState<Emoji[]>([])
  useEffect(() => {
    let isWanted = true
    const show = async () => {
      const all = await loadEmojis(i18n.language)
      if (isWanted) setEmojis(all)
      const isUndrawable = await findUndrawable(all)
      if (isWanted && all.some(isUndrawable)) setEmojis(all.filter((emoji) => !isUndrawable(emoji)))
    }
    show().catch(() => isWanted && setEmojis([]))
    return () => {
      isWanted = false
    }
  }, [i18n.language])
  return emojis
}

export default function EmojiPickerContent({ onEmojiClick }: EmojiPickerProps) {
  const { t } = useTranslation()
  const { recent, pushRecent } = useRecentEmojis()
  const all = useEmojis()
  const [search, setSearch] = useState('')
  const [active, setActive] = useState(0)
  const [shownCategory, setShownCategory] = useState<Category>()
  const list = useRef<VirtualListHandle>(null)
  const listId = useId()

  const rows = useMemo(() => {
    const typed = search.toLowerCase().trim().replaceAll(/\s+/g, ' ')
    const words = foldText(typed).split(' ').filter(Boolean)
    if (words.length > 0) {
      const found = all
        .filter((emoji) => words.every((word) => emoji.words.includes(word)))
        .toSorted((a, b) => rankOf(a, typed) - rankOf(b, typed))
      return layOut([{ category: null, emojis: found }])
    }
    const suggested = recent.flatMap((text) => all.find((emoji) => emoji.text === text) ?? [])
    const groups = emojiCategories.map((category) => ({
      category,
      emojis: all.filter((emoji) => emoji.category === category),
    }))
    return layOut([{ category: 'suggested', emojis: suggested }, ...groups])
  }, [all, recent, search])
  const lines = rows.filter((row): row is Line => !isTitle(row))
  const count = lines.reduce((sum, line) => sum + line.emojis.length, 0)
  const activeEmoji = lines.find(({ first, emojis }) => active < first + emojis.length)
  const hovered = activeEmoji?.emojis[active - activeEmoji.first]

  const pick = (emoji: Emoji | undefined) => {
    if (!emoji) return
    pushRecent(emoji.text)
    onEmojiClick(emoji.text)
  }

  const walk = (by: number) => {
    const next = Math.min(count - 1, Math.max(0, active + by))
    setActive(next)
    list.current?.scrollToIndex(
      rows.findIndex((row) => !isTitle(row) && next < row.first + row.emojis.length),
      { align: 'auto' },
    )
  }
  const keys: Record<string, () => void> = {
    ArrowDown: () => walk(COLUMNS),
    ArrowUp: () => walk(-COLUMNS),
    ArrowRight: () => walk(1),
    ArrowLeft: () => walk(-1),
    Enter: () => pick(hovered),
  }
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    const { selectionStart, selectionEnd, value } = event.currentTarget
    const isAtEnd = selectionStart === value.length && selectionEnd === value.length
    // Left and right also move the cursor in the search field: right goes on to the emojis only from the end of the
    // text, and left returns to it from the first emoji.
    const isInText =
      (event.key === 'ArrowRight' && !isAtEnd) || (event.key === 'ArrowLeft' && (!isAtEnd || active === 0))
    const isSelecting = event.shiftKey || event.ctrlKey || event.altKey || event.metaKey
    if (!keys[event.key] || isInText || isSelecting || event.nativeEvent.isComposing) return
    event.preventDefault()
    keys[event.key]!()
  }

  const noteCategory = () => {
    const top = list.current?.findItemIndex((list.current.scrollElement?.scrollTop ?? 0) + TITLE_HEIGHT) ?? 0
    const title = rows.slice(0, top + 1).findLast(isTitle)
    if (title) setShownCategory(title.title)
  }
  const categories: Category[] = [...(recent.length > 0 ? (['suggested'] as const) : []), ...emojiCategories]

  return (
    <div data-ui="ui.emoji-picker-content" className={pickerFrame}>
      <div className="p-2">
        <SearchInput
          autoFocus
          size="sm"
          role="combobox"
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={hovered ? `${listId}-${active}` : undefined}
          value={search}
          placeholder={t('emoji_picker.search')}
          onValueChange={(text) => {
            setSearch(text)
            setActive(0)
            list.current?.scrollToOffset(0)
          }}
          onKeyDown={handleKey}
        />
      </div>
      {!search && (
        <div className="flex justify-between px-2 pb-1">
          {categories.map((category) => {
            const Glyph = glyphs[category]
            const name = t(`emoji_picker.categories.${category}`)
            return (
              <button
                key={category}
                type="button"
                aria-label={name}
                title={name}
                aria-pressed={category === (shownCategory ?? categories[0])}
                className="flex size-7 items-center justify-center rounded-md text-icon transition-colors hover:bg-accent aria-pressed:bg-selected aria-pressed:text-primary"
                onClick={() => {
                  setShownCategory(category)
                  list.current?.scrollToIndex(
                    rows.findIndex((row) => isTitle(row) && row.title === category),
                    { align: 'start' },
                  )
                }}
              >
                <Glyph size={16} aria-hidden />
              </button>
            )
          })}
        </div>
      )}
      <DynamicVirtualList
        id={listId}
        role="listbox"
        aria-label={t('emoji_picker.search')}
        list={rows}
        ref={list}
        className="flex-1 border-t pl-2 [scrollbar-gutter:auto]"
        overscan={4}
        estimateSize={(index) => (isTitle(rows[index]!) ? TITLE_HEIGHT : ROW_HEIGHT)}
        isSticky={(index) => isTitle(rows[index]!)}
        onScroll={noteCategory}
      >
        {(row) =>
          isTitle(row) ? (
            <div className="flex h-7 items-center bg-popover px-1 text-xs text-muted-foreground">
              {t(`emoji_picker.categories.${row.title}`)}
            </div>
          ) : (
            <div role="presentation" className="grid grid-cols-8">
              {row.emojis.map((emoji, column) => (
                <div
                  key={emoji.text}
                  id={`${listId}-${row.first + column}`}
                  role="option"
                  aria-selected={row.first + column === active}
                  aria-label={emoji.name}
                  title={emoji.name}
                  className={cn(
                    'flex h-9 cursor-pointer items-center justify-center rounded-lg font-(family-name:--emoji-fonts) text-[1.375rem] leading-none select-none',
                    row.first + column === active && 'bg-accent',
                  )}
                  onPointerMove={() => row.first + column !== active && setActive(row.first + column)}
                  onClick={() => pick(emoji)}
                >
                  {emoji.text}
                </div>
              ))}
            </div>
          )
        }
      </DynamicVirtualList>
      {all.length > 0 && count === 0 && (
        <p className="absolute inset-x-0 top-24 text-center text-sm text-muted-foreground">
          <NoResults />
        </p>
      )}
    </div>
  )
}
