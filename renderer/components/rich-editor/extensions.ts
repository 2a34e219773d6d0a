import { Extension, type Extensions, type KeyboardShortcutCommand } from '@tiptap/core'
import { Placeholder } from '@tiptap/extensions'
import { NodeSelection } from '@tiptap/pm/state'
import type { NodeView } from '@tiptap/pm/view'

import { UndoSteps } from '@renderer/components/kit/editor/UndoSteps'
import i18n from '@renderer/i18n'

import { CodeBlockShiki } from './code/CodeBlockShiki'
import { CommandMenu } from './commands/CommandMenu'
import { documentEndShortcuts } from './blocks/documentEnds'
import { leaveNode } from './blocks/goOnBehind'
import { insertParagraphAfter } from './blocks/insertParagraphAfter'
import { joinShortcuts } from './blocks/joinBlocks'
import { JoinLists } from './blocks/joinLists'
import { LeaveItem } from './blocks/leaveItem'
import { ListKeys } from './blocks/listKeys'
import { TabKey } from './blocks/tabKey'
import { typedItems } from './blocks/typedItems'
import { typedWideMarks } from './blocks/typedWideMarks'
import { editSelectedFormula } from './formulas/requests'
import { createNoteImage } from './images/NoteImage'
import type { RemoteImages } from './images/remoteImages'
import { noteNodes, NoteTaskItem } from './nodes'
import { BlockMath, InlineMath } from './nodes/formulas'
import { ImagePlaceholder, MathPlaceholder } from './nodes/placeholders'
import { YamlFrontMatter } from './nodes/sources'
import { OutlineIds } from './outline/OutlineIds'
import { keepOutOfCells } from './tables/keepOutOfCells'
import { createNoteTable } from './tables/NoteTable'
import type { TableAction } from './tables/TableView'
import { createTyping } from './typing'
import { FormulaNodeView } from './views/FormulaNodeView'
import { FrontMatterNodeView } from './views/FrontMatterNodeView'
import { ImagePlaceholderNodeView, MathPlaceholderNodeView } from './views/Placeholders'
import { drawWith, PortalStore } from './views/portals'

/** What the editor asks of whoever shows it; all may change while it is open. */
export interface EditorSurroundings {
  /** Tells screen readers what is written here. */
  label?: string
  placeholder?: string
  codeTheme: string
  checksSpelling?: boolean
  /** Where the note lies, for pictures beside it. */
  notePath?: string
  onTableAction: (action: TableAction) => void
}

/**
 * A heading is one line: what comes next would be a text by itself when the note is opened again. A formula or picture that is
 * selected would be replaced by the new line.
 */
const breakLine: KeyboardShortcutCommand = ({ editor }) => {
  const { selection } = editor.state
  leaveNode(editor.view)
  if (selection instanceof NodeSelection && selection.node.isBlock) return true
  return editor.isActive('heading') && editor.chain().splitBlock().setParagraph().run()
}

/** The nodes of a note with their views, and what the editor can do with them. */
export function createRichEditorExtensions(
  surroundings: EditorSurroundings,
  remoteImages: RemoteImages,
): Extensions {
  const views = [
    CodeBlockShiki.configure({ theme: () => surroundings.codeTheme }),
    createNoteImage({ getNotePath: () => surroundings.notePath, remoteImages }),
    createNoteTable((action) => surroundings.onTableAction(action)),
    BlockMath.extend({ addNodeView: drawWith(FormulaNodeView, 'div', 'math-display') }),
    InlineMath.extend({ addNodeView: drawWith(FormulaNodeView, 'span', 'math-inline') }),
    MathPlaceholder.extend({
      addNodeView: drawWith(MathPlaceholderNodeView, 'div', 'math-placeholder-wrapper'),
    }),
    ImagePlaceholder.extend({
      addNodeView: drawWith(ImagePlaceholderNodeView, 'div', 'image-placeholder-wrapper'),
    }),
    YamlFrontMatter.extend({ addNodeView: drawWith(FrontMatterNodeView, 'div', 'front-matter') }),
    NoteTaskItem.extend({
      addNodeView() {
        const draw = this.parent!()!
        return (given) => {
          const view = draw(given)
          // The name of the box a second time, for whoever can't see it; screen readers would say it thrice.
          ;(view.dom as HTMLElement).querySelector<HTMLElement>('label > span')!.hidden = true
          const box = (view.dom as HTMLElement).querySelector('input')!
          // Pictures of a note are drawn from its HTML, which says nothing of a tick by itself.
          const noteTick = () => box.toggleAttribute('checked', box.checked)
          noteTick()
          const update: NodeView['update'] = (...changed) => {
            const isUpdated = view.update!(...changed)
            noteTick()
            return isUpdated
          }
          return { ...view, update }
        }
      },
    }).configure({
      nested: true,
      a11y: { checkboxLabel: ({ textContent }) => textContent || i18n.t('richEditor.toolbar.taskList') },
    }),
  ]
  const names = new Set(views.map(({ name }) => name))
  return [
    ...noteNodes.filter(({ name }) => !names.has(name)),
    ...views,
    Placeholder.configure({
      placeholder: () => surroundings.placeholder ?? '',
      showOnlyWhenEditable: true,
      includeChildren: false,
    }),
    Extension.create({
      name: 'blocks',
      addCommands: () => ({ insertParagraphAfter }),
      addInputRules: () => [...typedItems, ...typedWideMarks],
      // Before the framework's own.
      priority: 200,
      addKeyboardShortcuts: () => ({
        ...documentEndShortcuts,
        ...joinShortcuts,
        Enter: editSelectedFormula,
        'Shift-Enter': breakLine,
        'Mod-Enter': breakLine,
      }),
    }),
    ListKeys,
    TabKey,
    PortalStore,
    CommandMenu,
    OutlineIds,
    UndoSteps,
    JoinLists,
    LeaveItem,
    createTyping(() => surroundings.checksSpelling === true),
  ].map(keepOutOfCells)
}
