import type { Editor } from '@tiptap/core'

const LEVELS = [1, 2, 3, 4, 5, 6] as const

/** What is at the cursor, and what could be done there. */
export type FormattingState = Readonly<Record<string, boolean>>

export function readFormattingState(editor: Editor | undefined): FormattingState {
  if (!editor || editor.isDestroyed) return {}
  const can = editor.can()
  const headings = LEVELS.map((level) => [`isHeading${level}`, editor.isActive('heading', { level })])
  return {
    isBold: editor.isActive('bold'),
    isItalic: editor.isActive('italic'),
    isUnderline: editor.isActive('underline'),
    isStrike: editor.isActive('strike'),
    isCode: editor.isActive('code'),
    canBold: can.toggleBold(),
    canItalic: can.toggleItalic(),
    canUnderline: can.toggleUnderline(),
    canStrike: can.toggleStrike(),
    canCode: can.toggleCode(),
    canClearMarks: can.unsetAllMarks(),
    isParagraph: editor.isActive('paragraph'),
    ...(Object.fromEntries(headings) as Record<string, boolean>),
    isBulletList: editor.isActive('bulletList'),
    isOrderedList: editor.isActive('orderedList'),
    isTaskList: editor.isActive('taskList'),
    isCodeBlock: editor.isActive('codeBlock'),
    isBlockquote: editor.isActive('blockquote'),
    isLink: editor.isActive('enhancedLink'),
    canLink: can.setEnhancedLink({ href: '' }),
    canUnlink: can.unsetEnhancedLink(),
    canUndo: can.undo(),
    canRedo: can.redo(),
    isTable: editor.isActive('table'),
    canTable: can.insertTable({ rows: 3, cols: 3, withHeaderRow: true }),
    canImage: can.setImage({ src: '' }),
    isMath: editor.isActive('blockMath'),
    isInlineMath: editor.isActive('inlineMath'),
    canMath: true,
  }
}

const capitalize = (name: string): string => name[0]!.toUpperCase() + name.slice(1)

const NEVER_ACTIVE = new Set(['clearMarks', 'undo', 'redo', 'image'])
const BLOCKS = new Set([
  ...LEVELS.map((level) => `heading${level}`),
  'bulletList',
  'orderedList',
  'codeBlock',
  'taskList',
  'blockquote',
])
const NEVER_IN_CELLS = new Set([...BLOCKS, 'table', 'horizontalRule', 'blockMath'])

/** Markdown has lines of text alone in its tables: anything else would come back as text. */
export const fitsCells = (command: string): boolean => !NEVER_IN_CELLS.has(command)

/** Whether the button of a command is shown as pressed. */
export function getFormattingState(state: FormattingState | undefined, command: string): boolean {
  if (NEVER_ACTIVE.has(command)) return false
  const name = command === 'blockMath' ? 'Math' : capitalize(command)
  return state?.[`is${name}`] ?? false
}

export function getDisabledState(state: FormattingState | undefined, command: string): boolean {
  if (state?.isTable && !fitsCells(command)) return true
  if (command === 'paragraph' || BLOCKS.has(command)) return false
  const name = command.endsWith('Math') ? 'Math' : capitalize(command)
  return !state?.[`can${name}`]
}
