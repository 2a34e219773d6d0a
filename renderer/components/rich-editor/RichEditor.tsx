import './richEditor.css'

import {
  ArrowDownIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  ArrowUpIcon,
  type LucideIcon,
  PlusIcon,
  Trash2Icon,
} from 'lucide-react'
import {
  memo,
  type Ref,
  type RefObject,
  use,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'

import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { loggerService } from '@renderer/services/LoggerService'

import { cn, type TextPlace } from '../kit'
import { CodeStyleContext } from '../message/code/CodeStyleProvider'
import { ActionMenu, type ActionMenuItem } from './blocks/ActionMenu'
import { findElementByLine } from './blocks/findElementByLine'
import { measureBlocks } from './blocks/measureBlocks'
import { PlusButton } from './blocks/PlusButton'
import { scrollAndHighlight } from './blocks/scrollAndHighlight'
import { scrollToBlock } from './blocks/scrollToBlock'
import { CommandListPopover } from './commands/CommandListPopover'
import { MathInputDialog } from './formulas/MathInputDialog'
import { ImageUploader } from './images/ImageUploader'
import { LinkDialog } from './links/LinkDialog'
import { type NoteEditor, openNote } from './NoteEditor'
import { ToC } from './outline/ToC'
import { useOutline } from './outline/useOutline'
import { NoteSearch } from './search/NoteSearch'
import { useSearchKey } from './search/useSearchKey'
import { useCellSpeech } from './tables/useCellSpeech'
import { goToCell } from './tables/cellSelection'
import type { TableAction } from './tables/TableView'
import { Toolbar } from './toolbar/Toolbar'

const logger = loggerService.withContext('RichEditor')

export interface RichEditorHandle {
  /** The note as Markdown; what was not touched is as it was read. */
  getMarkdown: () => string
  /** Another text for the same note, such as one that another program has written. Nothing is reported. */
  setText: (text: string) => void
  clear: () => void
  focus: () => void
  /** Goes on at the cursor, or where the person reads. */
  writeInSight: () => void
  /** `lineNumber` counts the lines of the Markdown from 1. */
  scrollToLine: (lineNumber: number, options?: { highlight?: boolean; lineContent?: string }) => Promise<void>
  /** By the lines of the Markdown. */
  getPlace: () => TextPlace | undefined
  goTo: (place: TextPlace) => Promise<void>
}

interface RichEditorProps {
  ref?: Ref<RichEditorHandle>
  /** The note as it is opened. Another note needs another `key`, another text for the same one `setText`. */
  initialText: string
  /** Where the note lies, for pictures beside it. */
  notePath?: string
  /**
   * The user has changed something. `getMarkdown` answers at any time, also when the editor is closed already; ask it when the
   * text is stored, not at each letter.
   */
  onChange?: (getMarkdown: () => string) => void
  /** Without it websites open in the browser, and other links stay shut. */
  onOpenLink?: (href: string) => void
  editable?: boolean
  placeholder?: string
  isFullWidth?: boolean
  fontFamily?: 'default' | 'serif'
  /** In pixels. */
  fontSize?: number
  isOutlineShown?: boolean
}

/** A Markdown note as it looks. It isn't drawn again when the page around it is, as at each letter. */
export const RichEditor = memo(function RichEditor({
  ref,
  initialText,
  notePath,
  onChange,
  onOpenLink = openWebsite,
  editable = true,
  placeholder,
  isFullWidth = false,
  fontFamily = 'default',
  fontSize = 16,
  isOutlineShown = false,
}: RichEditorProps) {
  const [editor] = useState(() => openNote(initialText, notePath))
  const container = useRef<HTMLDivElement>(null)
  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => editor.show(host.current!), [editor])

  const latestOnChange = useLatest(onChange)
  const latestOnOpenLink = useLatest(onOpenLink)
  // For good: a picture may arrive while the page is hidden.
  useEffect(
    () =>
      editor.reportTo(
        () => latestOnChange.current?.(editor.getMarkdown),
        (href) => latestOnOpenLink.current(href),
      ),
    [editor, latestOnChange, latestOnOpenLink],
  )

  const { t } = useTranslation()
  const codeTheme = use(CodeStyleContext)?.activeShikiTheme ?? 'one-light'
  const [checksSpelling] = usePreference('app.spell_check.enabled')
  const [tableAction, setTableAction] = useState<TableAction>()
  useLayoutEffect(() => {
    editor.surround({
      label: t('notes.text'),
      notePath,
      placeholder,
      codeTheme,
      checksSpelling,
      onTableAction: setTableAction,
    })
    editor.tiptap.setEditable(editable, false)
  }, [editor, t, notePath, placeholder, codeTheme, checksSpelling, editable])

  useEditorHandle(ref, editor, container)
  useCellSpeech(editor.tiptap)
  const outline = useOutline(editor, container, isOutlineShown)

  const [isSearching, setIsSearching] = useState(false)
  const searchField = useRef<HTMLInputElement>(null)
  useSearchKey(() => {
    setIsSearching(true)
    searchField.current?.focus()
  })

  return (
    <div
      data-ui="ui.rich-editor"
      className={cn('rich-editor-wrapper RichEditorWrapper', isFullWidth && 'is-full-width')}
      style={{
        ['--editor-font-size' as string]: `${fontSize}px`,
        fontFamily: fontFamily === 'serif' ? 'var(--font-family-serif)' : 'var(--font-family)',
      }}
    >
      {editable && <Toolbar editor={editor} />}
      <div className="relative min-h-0 flex-1">
        {/* The search lies over the first lines, which can't be scrolled away from there. Others stay where they are. */}
        <div ref={container} className={cn('RichEditorContent', isSearching && 'before:block before:h-16')}>
          <div ref={host} className="note-column">
            {editable && <AddBlockButton editor={editor} />}
          </div>
        </div>
        {isSearching && (
          <NoteSearch
            editor={editor}
            field={searchField}
            container={container}
            editable={editable}
            onClose={() => setIsSearching(false)}
          />
        )}
        {isOutlineShown && <ToC items={outline} editor={editor} scrollContainerRef={container} />}
      </div>
      <DrawnNodes editor={editor} />
      <CommandListPopover editor={editor.tiptap} />
      <TableMenu editor={editor} action={tableAction} onClose={() => setTableAction(undefined)} />
      <MathInputDialog />
      <LinkDialog />
      <ImageUploader />
    </div>
  )
})

const openWebsite = (href: string): void => {
  if (/^(?:https?|mailto):/i.test(href)) void window.api.openExternal(href)
}

function useEditorHandle(
  ref: Ref<RichEditorHandle> | undefined,
  editor: NoteEditor,
  container: RefObject<HTMLElement | null>,
): void {
  /** Where the view is still being led; going elsewhere ends it. */
  const goal = useRef<TextPlace>(undefined)
  useImperativeHandle(
    ref,
    () => ({
      getMarkdown: editor.getMarkdown,
      setText: editor.setText,
      clear: () => editor.setText(''),
      // At once: a frame later the first letter of a quick writer would be lost.
      focus: () => editor.tiptap.view.focus(),
      writeInSight: () => container.current && editor.writeInSight(container.current),
      scrollToLine: async (lineNumber, { highlight = false, lineContent } = {}) => {
        goal.current = undefined
        try {
          if (!container.current) return
          await measureBlocks(container.current)
          const totalLines = editor.getMarkdown().split('\n').length
          const block = findElementByLine(editor.tiptap.view.dom, lineNumber, lineContent, totalLines)
          if (!block || !container.current) return
          if (highlight) scrollAndHighlight(block, container.current)
          else scrollToBlock(block, container.current)
        } catch (error) {
          logger.error('Failed in scrollToLine:', error as Error)
        }
      },
      getPlace: () => (container.current ? editor.getPlace(container.current) : undefined),
      goTo: async (place) => {
        goal.current = place
        editor.selectLine(place.line)
        const { view } = editor.tiptap
        // Blocks near the place have their heights only once they are drawn; those of all others would take long.
        for (let tries = 0; tries < 5; tries += 1) {
          if (goal.current !== place || !container.current || editor.tiptap.isDestroyed) return
          const frame = container.current.getBoundingClientRect()
          const now = view.coordsAtPos(view.state.selection.head).top - frame.top
          container.current.scrollBy({ top: now - place.top, behavior: 'instant' })
          await new Promise(requestAnimationFrame)
        }
      },
    }),
    [editor, container],
  )
}

/** The parts of the text that components draw. */
function DrawnNodes({ editor: { tiptap } }: { editor: NoteEditor }) {
  const portals = tiptap.storage.portals.store
  const list = useSyncExternalStore(portals.subscribe, () => portals.list)
  return list.map(({ key, Component, ...props }) =>
    createPortal(<Component {...props} />, props.element, `${key}`),
  )
}

/** Begins a new block below the one at the pointer, with the menu of what it can be. */
function AddBlockButton({ editor: { tiptap } }: { editor: NoteEditor }) {
  const { t } = useTranslation()
  const block = useRef<number>(undefined)
  const remember = useCallback(({ pos }: { pos: number | undefined }) => {
    block.current = pos
  }, [])
  const add = useCallback(() => {
    const { doc } = tiptap.state
    const place = doc.resolve(Math.min(block.current ?? 0, doc.content.size))
    const current = place.depth > 0 ? place.node(1) : doc.nodeAt(place.pos)
    const start = place.depth > 0 ? place.before(1) : place.pos
    const isEmpty = current?.type.name === 'paragraph' && current.childCount === 0
    const end = start + (current?.nodeSize ?? 0)
    const chain = tiptap.chain().focus()
    if (!isEmpty) chain.insertContentAt(end, { type: 'paragraph' })
    chain
      .setTextSelection((isEmpty ? start : end) + 1)
      .insertContent('/')
      .run()
  }, [tiptap])
  return (
    <PlusButton editor={tiptap} onNodeChange={remember} onElementClick={add}>
      <button
        type="button"
        tabIndex={-1}
        aria-label={t('richEditor.addBlock')}
        title={t('richEditor.addBlock')}
      >
        <PlusIcon size={16} />
      </button>
    </PlusButton>
  )
}

interface TableMenuProps {
  editor: NoteEditor
  action: TableAction | undefined
  onClose: () => void
}

/** For the row or column that its trigger has selected. */
function TableMenu({ editor: { tiptap }, action, onClose }: TableMenuProps) {
  const { t } = useTranslation()
  const item = (id: string, label: string, Icon: LucideIcon, run: () => void): ActionMenuItem => ({
    key: id,
    label,
    icon: <Icon size={16} />,
    onClick: run,
  })
  const chain = () => tiptap.chain().focus()
  /** What is written next stands in the new cells, and not in place of those that the trigger has selected. */
  const insert = (command: 'addRowBefore' | 'addRowAfter' | 'addColumnBefore' | 'addColumnAfter') => () => {
    const index = (action?.index ?? 0) + (command.endsWith('After') ? 1 : 0)
    chain()
      [command]()
      .command(({ tr }) => goToCell(tr, action?.kind === 'row' ? [index, 0] : [0, index]))
      .run()
  }
  const items =
    action?.kind === 'row'
      ? [
          item(
            'insertRowBefore',
            t('richEditor.action.table.insertRowBefore'),
            ArrowUpIcon,
            insert('addRowBefore'),
          ),
          item(
            'insertRowAfter',
            t('richEditor.action.table.insertRowAfter'),
            ArrowDownIcon,
            insert('addRowAfter'),
          ),
          item('deleteRow', t('richEditor.action.table.deleteRow'), Trash2Icon, () =>
            chain().deleteRow().run(),
          ),
        ]
      : [
          item(
            'insertColumnBefore',
            t('richEditor.action.table.insertColumnBefore'),
            ArrowLeftIcon,
            insert('addColumnBefore'),
          ),
          item(
            'insertColumnAfter',
            t('richEditor.action.table.insertColumnAfter'),
            ArrowRightIcon,
            insert('addColumnAfter'),
          ),
          item('deleteColumn', t('richEditor.action.table.deleteColumn'), Trash2Icon, () =>
            chain().deleteColumn().run(),
          ),
        ]
  return (
    <ActionMenu
      show={action !== undefined}
      position={action?.position ?? { x: 0, y: 0 }}
      items={items}
      onClose={onClose}
    />
  )
}
