import type { Editor } from '@tiptap/core'
import {
  BoldIcon,
  CodeIcon,
  Heading1Icon,
  Heading2Icon,
  Heading3Icon,
  Heading4Icon,
  Heading5Icon,
  Heading6Icon,
  ImageIcon,
  ItalicIcon,
  LinkIcon,
  ListIcon,
  ListOrderedIcon,
  ListTodoIcon,
  type LucideIcon,
  MinusIcon,
  PilcrowIcon,
  RadicalIcon,
  Redo2Icon,
  RemoveFormattingIcon,
  SigmaIcon,
  SquareCodeIcon,
  StrikethroughIcon,
  TableIcon,
  TagsIcon,
  TextQuoteIcon,
  UnderlineIcon,
  Undo2Icon,
} from 'lucide-react'

import i18n from '@renderer/i18n'

import { leaveList, leaveNextLine } from '../blocks/listKeys'
import { leaveSelection } from '../blocks/leaveSelection'
import { insertBlockFormula, insertInlineFormula } from '../formulas/requests'
import { insertImage } from '../images/requests'
import { editLink } from '../links/requests'
import { CommandCategory, type EditorCommand, registerCommand, type ToolbarGroup } from './commandRegistry'

type Run = (chain: ReturnType<Editor['chain']>) => ReturnType<Editor['chain']>

const { TEXT, LISTS, BLOCKS, MEDIA, STRUCTURE, SPECIAL } = CommandCategory

/** `hint`: what to type for the same. */
function add(
  [id, icon, category, toolbarGroup]: [string, LucideIcon, CommandCategory, ToolbarGroup?],
  hint: string | undefined,
  keywords: string,
  handler: EditorCommand['handler'],
): void {
  registerCommand({
    id,
    // In the language of the moment.
    get title() {
      return i18n.t(`richEditor.toolbar.${id}`)
    },
    description: hint,
    // Many type the English name in any language.
    keywords: [id, ...keywords.split(' ')],
    category,
    toolbarGroup,
    formattingCommand: id,
    icon,
    handler,
  })
}

const chained = (run: Run) => (editor: Editor) => void run(editor.chain().focus()).run()

const forLists = (run: Run) => (editor: Editor) => {
  leaveNextLine(editor)
  chained(run)(editor)
}

const forTexts = (run: Run) => (editor: Editor) => {
  leaveList(editor)
  forLists(run)(editor)
}

/** In the order of the menu. */
export function registerBuiltInCommands(): void {
  add(
    ['paragraph', PilcrowIcon, TEXT, 'text'],
    undefined,
    'paragraph plain',
    // The framework would leave several items as they are, if it isn't told all that a paragraph has.
    forTexts((chain) =>
      chain.command(({ commands, state: { schema } }) =>
        commands.setNode('paragraph', schema.nodes.paragraph!.create().attrs),
      ),
    ),
  )
  const headings = [Heading1Icon, Heading2Icon, Heading3Icon, Heading4Icon, Heading5Icon, Heading6Icon]
  headings.forEach((icon, index) => {
    const level = (index + 1) as 1
    add(
      [`heading${level}`, icon, TEXT, level <= 3 ? 'text' : undefined],
      '#'.repeat(level),
      `h${level} title section`,
      forTexts((chain) => chain.toggleHeading({ level })),
    )
  })
  add(
    ['bulletList', ListIcon, LISTS, 'blocks'],
    '-',
    'unordered ul points',
    forLists((chain) => chain.toggleBulletList()),
  )
  add(
    ['orderedList', ListOrderedIcon, LISTS, 'blocks'],
    '1.',
    'ol numbers',
    forLists((chain) => chain.toggleOrderedList()),
  )
  add(
    ['taskList', ListTodoIcon, LISTS, 'blocks'],
    '[ ]',
    'task checkbox checklist',
    forLists((chain) => chain.toggleTaskList()),
  )
  add(['blockquote', TextQuoteIcon, BLOCKS, 'blocks'], '>', 'citation', (editor) => {
    leaveNextLine(editor)
    // An item begins with a text, so it leaves its list.
    const isHeld = !editor.can().toggleBlockquote()
    if (isHeld) leaveList(editor)
    const chain = editor.chain().focus()
    if (isHeld) chain.clearNodes()
    chain.toggleBlockquote().run()
  })
  add(
    ['codeBlock', SquareCodeIcon, BLOCKS, 'blocks'],
    '```',
    'program source',
    forTexts((chain) => chain.toggleCodeBlock()),
  )
  add(
    ['table', TableIcon, STRUCTURE, 'structure'],
    undefined,
    'grid rows columns',
    chained((chain) => chain.command(leaveSelection).insertTable({ rows: 3, cols: 3, withHeaderRow: true })),
  )
  add(
    ['horizontalRule', MinusIcon, STRUCTURE],
    '---',
    'line separator hr',
    chained((chain) => chain.command(leaveSelection).setHorizontalRule()),
  )
  add(['image', ImageIcon, MEDIA, 'media'], undefined, 'picture photo', insertImage)
  add(['link', LinkIcon, MEDIA, 'media'], undefined, 'url address website', editLink)
  add(['blockMath', SigmaIcon, MEDIA, 'media'], '$$', 'equation latex math', insertBlockFormula)
  add(['inlineMath', RadicalIcon, MEDIA, 'media'], '$', 'equation latex math', insertInlineFormula)
  add(['frontMatter', TagsIcon, SPECIAL], undefined, 'yaml metadata tags front matter', (editor) => {
    const isThere = editor.state.doc.firstChild?.type.name === 'yamlFrontMatter'
    // Elsewhere it would be a line and a heading.
    if (!isThere) editor.chain().focus().insertContentAt(0, { type: 'yamlFrontMatter' }).run()
  })
  add(
    ['bold', BoldIcon, TEXT, 'formatting'],
    '**',
    'strong',
    chained((chain) => chain.toggleBold()),
  )
  add(
    ['italic', ItalicIcon, TEXT, 'formatting'],
    '*',
    'emphasis',
    chained((chain) => chain.toggleItalic()),
  )
  add(
    ['underline', UnderlineIcon, TEXT, 'formatting'],
    undefined,
    'u',
    chained((chain) => chain.toggleUnderline()),
  )
  add(
    ['strike', StrikethroughIcon, TEXT, 'formatting'],
    '~~',
    'crossed deleted',
    chained((chain) => chain.toggleStrike()),
  )
  add(
    ['code', CodeIcon, TEXT, 'formatting'],
    '`',
    'monospace',
    chained((chain) => chain.toggleCode()),
  )
  add(
    ['clearMarks', RemoveFormattingIcon, TEXT, 'formatting'],
    undefined,
    'plain',
    chained((chain) => chain.unsetAllMarks()),
  )
  add(
    ['undo', Undo2Icon, SPECIAL, 'history'],
    undefined,
    'back',
    chained((chain) => chain.undo()),
  )
  add(
    ['redo', Redo2Icon, SPECIAL, 'history'],
    undefined,
    'again',
    chained((chain) => chain.redo()),
  )
}
