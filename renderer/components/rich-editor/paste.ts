import { sanitizeFilename, toFileTitle } from '@shared/data/file'
import { writeAnswer } from '@shared/markdown/keepLines'
import type { Editor } from '@tiptap/core'
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { CellSelection, handlePaste, isInTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'

import { tellSkipped } from '@renderer/services/files/tellSkipped'

import { PAINTED_PICTURE, toMarkdownImage } from '../message/paintedPictures'
import { ANSWER_COPY } from '../message/selection'
import { leaveNode } from './blocks/goOnBehind'
import { NoteText } from './document/noteText'
import { pasteImage } from './images/requests'
import { stemOf } from './images/storeImage'

/**
 * What was copied in a note or an answer comes as the framework has read it: `copied`. All other text is Markdown, however it
 * looked where it was copied. True when there is nothing left to do.
 */
export function pasteInto(editor: Editor, event: ClipboardEvent, copied: Slice): boolean {
  const { view } = editor
  const { clipboardData } = event
  if (!clipboardData) return false // It comes from `pasteText` below.
  leaveNode(view)
  const [text, html] = [clipboardData.getData('text/plain'), clipboardData.getData('text/html')]
  const { $from } = view.state.selection
  if ($from.parent.type.spec.code && text) return false // The framework keeps it as it is.
  if (pasteCells(view, event, copied)) return true
  const isOwn = html.includes(' data-pm-slice=') || html.includes(` ${ANSWER_COPY}=`)
  const image = [...clipboardData.items].find(({ type }) => type.startsWith('image/'))?.getAsFile()
  if (!isOwn && image && !hasWords(html)) {
    void pasteImage(editor, image)
    return true
  }
  if (!isOwn && !text) return false
  const slice = isOwn ? copied : readMarkdown(readPaintedPictures(html) + text, $from)
  // A cell has room for lines alone.
  const isLines = slice.content.content.every(({ isInline, type }) => isInline || type.name === 'paragraph')
  return isInTable(view.state) && !isLines ? view.pasteText(text) : insert(view, slice)
}

/** Cells come over those of a table. They would stay selected, and the next letter take the place of them all. */
function pasteCells(view: EditorView, event: ClipboardEvent, copied: Slice): boolean {
  if (!handlePaste(view, event, copied)) return false
  const { selection, tr } = view.state
  if (selection instanceof CellSelection) {
    const { pos, nodeAfter } = selection.$headCell
    view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(pos + nodeAfter!.nodeSize), -1)))
  }
  return true
}

/** Office programs copy a text or some cells as a picture, too. */
const hasWords = (html: string): boolean =>
  new DOMParser().parseFromString(html, 'text/html').body.textContent.trim() !== ''

/** What comes into a line is text there, unless it is a paragraph. */
function readMarkdown(text: string, { parent, parentOffset }: ResolvedPos): Slice {
  const { schema } = parent.type
  const { content } = new NoteText(writeAnswer(text), schema).doc
  const first = content.firstChild!
  const isParagraph = first.type.name === 'paragraph'
  if (parentOffset === 0 || /[\r\n]/.test(text)) return new Slice(content, isParagraph ? 1 : 0, 1)
  if (!isParagraph || content.childCount > 1 || first.childCount === 0)
    return new Slice(Fragment.from(schema.text(text)), 0, 0)
  const blank = (part: RegExp) => {
    const [found] = part.exec(text)!
    return found ? Fragment.from(schema.text(found)) : Fragment.empty
  }
  return new Slice(blank(/^\s*/).append(first.content).append(blank(/\s*$/)), 0, 0)
}

/**
 * Whole lines that come to the beginning of another one stand above it: joined to it a heading would be none any more, and a task
 * would lose its tick.
 */
function insert(view: EditorView, copied: Slice): true {
  const { selection, tr } = view.state
  const { $from, empty } = selection
  const list = copied.content.firstChild
  const areItems = $from.depth > 2 && copied.content.childCount === 1 && $from.node(-2).type === list?.type
  const lines = areItems ? list!.content : copied.content
  // They were taken with their end, which is the beginning of the next one.
  const end = lines.childCount > 1 && copied.openEnd > 0 && isEmpty(lines.lastChild!) ? lines.lastChild : null
  const isAtStart = empty && $from.parentOffset === 0 && $from.parent.childCount > 0
  if (end && isAtStart) tr.insert($from.before(areItems ? -1 : null), lines.cut(0, lines.size - end.nodeSize))
  else tr.replaceSelection(copied)
  view.dispatch(tr.setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

const isEmpty = (node: Node): boolean =>
  node.isTextblock ? node.childCount === 0 : node.childCount === 1 && isEmpty(node.firstChild!)

/** What a model has painted stands above its answer in the formatted copy alone. */
function readPaintedPictures(html: string): string {
  if (!html.includes(PAINTED_PICTURE)) return ''
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const pictures = body.querySelectorAll<HTMLImageElement>(`img[${PAINTED_PICTURE}]`)
  const write = (image: HTMLImageElement) =>
    `${toMarkdownImage(image.alt, image.getAttribute(PAINTED_PICTURE)!)}\n\n`
  return Array.from(pictures, write).join('')
}

/** Pictures are kept where they are dropped. */
export function dropInto(editor: Editor, event: DragEvent): boolean {
  const files = [...(event.dataTransfer?.files ?? [])]
  const images = files.filter(({ type }) => type.startsWith('image/'))
  if (files.length === 0) return false
  event.preventDefault()
  tellSkipped(files.filter((file) => !images.includes(file)).map(({ name }) => name))
  const place = editor.view.posAtCoords({ left: event.clientX, top: event.clientY })
  const { doc, tr } = editor.state
  if (place) editor.view.dispatch(tr.setSelection(Selection.near(doc.resolve(place.pos))))
  const html = event.dataTransfer!.getData('text/html') // It is gone afterwards.
  void images.reduce(
    (last, image) => last.then(() => pasteImage(editor, image, nameOf(image, html))),
    Promise.resolve(),
  )
  return true
}

/** What a model has painted lies in a file with an id for a name. The page where it was shown says what it is. */
function nameOf(image: File, html: string): string | undefined {
  const stem = stemOf(image)
  if (!/^[\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12}$/.test(stem)) return stem
  const alt = new DOMParser().parseFromString(html, 'text/html').querySelector('img')?.alt
  return alt ? sanitizeFilename(toFileTitle(alt.replace(/\.(?:png|jpe?g|gif|webp|svg)$/i, ''))) : undefined
}
