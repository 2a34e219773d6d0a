import { sanitizeFilename, toFileTitle } from '@shared/data/file'
import { beginBlocks } from '@shared/markdown/beginBlocks'
import { createFootnoteNames } from '@shared/markdown/footnotes'
import { processLatexBrackets } from '@shared/markdown/latexBrackets'
import { mendMarkdown } from '@shared/markdown/mendMarkdown'
import { toLineFeeds } from '@shared/utils/toLineFeeds'
import type { Editor } from '@tiptap/core'
import { Fragment, type Node, type ResolvedPos, type Schema, Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import {
  __pastedCells as findCells,
  CellSelection,
  findTable,
  handlePaste,
  isInTable,
} from '@tiptap/pm/tables'

import { tellSkipped } from '@renderer/services/files/tellSkipped'

import { PAINTED_PICTURE, toMarkdownImage } from '../message/paintedPictures'
import { LEAD } from '../message/selection/keepFirstItem'
import { OWN_COPY } from '../message/selection/selectionHtml'
import { leaveNode } from './blocks/goOnBehind'
import { beginsWithin, isList } from './copy'
import { NoteText } from './document/noteText'
import { pasteImage } from './images/requests'
import { stemOf } from './images/storeImage'
import { nameOfFootnote } from './nodes/sources'
import { isFromOffice, readOfficeCopy } from './officeCopy'

/** A paragraph of a note goes the way of what is written in it next, not of what it said when it was copied. */
export function readCopy(html: string): string {
  const { body } = new DOMParser().parseFromString(readOfficeCopy(html) ?? html, 'text/html')
  for (const element of body.querySelectorAll('[dir]')) element.removeAttribute('dir')
  const lead = body.querySelector<HTMLElement>(LEAD)
  // The framework says there what has been cut open.
  if (lead?.dataset['pmSlice'])
    lead.nextElementSibling!.setAttribute('data-pm-slice', lead.dataset['pmSlice'])
  lead?.remove()
  return body.innerHTML
}

/**
 * Text is taken as Markdown; what other programs add as HTML is not read. Copies from notes, answers and office programs are:
 * `copied` is what the framework makes of them. True when there is nothing left to do.
 */
export function pasteInto(editor: Editor, event: ClipboardEvent, copied: Slice): boolean {
  const { clipboardData } = event
  if (!clipboardData) return false
  leaveNode(editor.view)
  const text = clipboardData.getData('text/plain')
  const { $from } = editor.state.selection
  const isCode = $from.parent.type.spec.code
  if (isCode && text) return insertText(editor, text)
  const html = clipboardData.getData('text/html')
  // A cell comes with a picture of itself, and a picture without a text.
  const isOfficeText = text.trim() !== '' && isFromOffice(html)
  if (html.includes(` ${OWN_COPY}=`) || (isOfficeText && readOfficeCopy(html))) {
    if (!isInTable(editor.state)) {
      const given = keepFootnotesApart(editor, writeProperties(editor, copied.content))
      const first = given.firstChild
      if (first && beginsWithin(first)) {
        // The framework finds the level of each item, and leaves out the first, of which there is no word.
        const list = first.type.create(
          { ...first.attrs, start: Number(first.attrs.start) + 1 },
          first.content,
        )
        return insert(editor, new Slice(given.replaceChild(0, list), copied.openStart, copied.openEnd))
      }
      const areItems = $from.parent.childCount === 0 && (given.firstChild?.childCount ?? 0) > 1
      if (areItems && addItems(editor, given)) return true
      const content = takeIntoList(editor, given)
      const whole = closeTable(new Slice(content, copied.openStart, copied.openEnd), editor.schema)
      if (insertItems(editor, whole) || insertAbove(editor, whole)) return true
      if (isClosed(whole)) return insertWithLine(editor, whole)
      // The framework inserts what it has read itself.
      return content !== copied.content && insert(editor, whole)
    }
    if (findCells(copied)) return insertCells(editor, event, copied)
    return insert(editor, new Slice(Fragment.from(toLines(copied.content.content, editor.schema)), 0, 0))
  }
  const image =
    !isOfficeText && [...clipboardData.items].find(({ type }) => type.startsWith('image/'))?.getAsFile()
  if (image) {
    void pasteImage(editor, image)
    return true
  }
  return text !== '' && insertMarkdown(editor, readPaintedPictures(html) + text)
}

/** A note has its properties at the very top; elsewhere they would be lines and a heading when it is opened again. */
function writeProperties({ state: { selection }, schema }: Editor, copied: Fragment): Fragment {
  const { yamlFrontMatter, codeBlock } = schema.nodes
  if (selection.from <= 1 || copied.firstChild?.type !== yamlFrontMatter) return copied
  const properties = String(copied.firstChild!.attrs.content).trimEnd()
  const code = properties ? schema.text(properties) : null
  return copied.replaceChild(0, codeBlock!.create({ language: 'yaml' }, code))
}

/** The list at whose item somebody writes. */
function findItems($from: ResolvedPos): Node | undefined {
  const list = $from.depth > 2 && $from.index(-1) === 0 ? $from.node(-2) : undefined
  return isList(list) ? list : undefined
}

function becomeLike({ type, attrs, firstChild }: Node, { children }: Node): Node {
  const item = firstChild!.type
  const take = (given: Node) => item.create(item === given.type ? given.attrs : null, given.content)
  return type.create(attrs, children.map(take))
}

/** To-dos that come into another list are items of it, and the other way round: they would be a list within its item. */
function takeIntoList({ state: { selection } }: Editor, copied: Fragment): Fragment {
  const outer = findItems(selection.$from)
  const given = copied.firstChild
  const isOther = outer && isList(given) && copied.childCount === 1 && given.type !== outer.type
  return isOther ? Fragment.from(becomeLike(outer, given)) : copied
}

/** Each chapter that comes from an answer counts its footnotes from 1; below others they would be those of the first. */
function keepFootnotesApart({ state }: Editor, copied: Fragment): Fragment {
  const { named, explained } = findFootnotes(copied)
  if (![...named].some((name) => explained.has(name))) return copied
  const rename = createFootnoteNames(findFootnotes(state.tr.deleteSelection().doc.content).explained)
  const write = (content: Fragment): Fragment =>
    Fragment.from(
      content.content.map((node) => {
        const name = nameOfFootnote(node)
        if (name && named.has(name) && explained.has(name))
          return node.type.create({ source: `[^${rename(name)}]` }, null, node.marks)
        return node.isLeaf ? node : node.copy(write(node.content))
      }),
    )
  return write(copied)
}

/** Those that a text leads to, and those that it has at its foot. */
function findFootnotes(content: Fragment): Record<'named' | 'explained', Set<string>> {
  const found = { named: new Set<string>(), explained: new Set<string>() }
  content.descendants((node, _, parent, index) => {
    const name = nameOfFootnote(node)
    const isFoot = index === 0 && parent?.maybeChild(1)?.text?.startsWith(':')
    if (name) found[isFoot ? 'explained' : 'named'].add(name)
  })
  return found
}

/** The first row alone names the columns, whichever row of their table the cells come from. */
function insertCells({ view, schema }: Editor, event: ClipboardEvent, copied: Slice): boolean {
  const { $from } = view.state.selection
  const table = findTable($from)
  const rename = (content: Fragment, isFirst: boolean): Fragment =>
    Fragment.from(
      content.content.map((node, at) => {
        const { tableHeader, tableCell } = schema.nodes
        if (node.type === tableHeader || node.type === tableCell)
          return (isFirst ? tableHeader : tableCell)!.create(node.attrs, node.content)
        return node.copy(rename(node.content, isFirst && (node.type.name !== 'tableRow' || at === 0)))
      }),
    )
  const cells = rename(copied.content, table !== null && $from.index(table.depth) === 0)
  const isDone = handlePaste(view, event, new Slice(cells, copied.openStart, copied.openEnd))
  const { selection, tr } = view.state
  // They stay selected, and the next letter would take the place of them all.
  if (isDone && selection instanceof CellSelection)
    view.dispatch(
      tr.setSelection(
        Selection.near(tr.doc.resolve(selection.$headCell.pos + selection.$headCell.nodeAfter!.nodeSize), -1),
      ),
    )
  return isDone
}

/** What a model has painted stands above its answer in the formatted copy alone. */
function readPaintedPictures(html: string): string {
  if (!html.includes(PAINTED_PICTURE)) return ''
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const pictures = body.querySelectorAll<HTMLImageElement>(`img[${PAINTED_PICTURE}]`)
  const write = (image: HTMLImageElement) =>
    `${toMarkdownImage(image.alt, image.getAttribute(PAINTED_PICTURE)!)}\n\n`
  return Array.from(pictures, write).join('')
}

/** Lines that were taken with their end begin the next one, which is there already. Undefined for what ends within a line. */
function takeWholeLines({ content, openEnd }: Slice): Fragment | undefined {
  const last = content.lastChild
  if (openEnd > 0 && last?.isTextblock && last.childCount === 0)
    return content.cut(0, content.size - last.nodeSize)
  if (!isList(last) || openEnd < 3 || last.childCount < 2 || last.lastChild!.content.size > 2)
    return undefined
  const items = last.copy(last.content.cut(0, last.content.size - last.lastChild!.nodeSize))
  return content.replaceChild(content.childCount - 1, items)
}

/** Whole items that come to the beginning of one stand above it. Its own text would take their place, with its tick. */
function insertItems({ view }: Editor, copied: Slice): boolean {
  const { selection, tr } = view.state
  const { $from } = selection
  const [list, ...others] = takeWholeLines(copied)?.content ?? []
  const isAtStart = selection.empty && $from.parentOffset === 0
  if (!isAtStart || !list || others.length > 0 || list.type !== findItems($from)?.type) return false
  tr.insert($from.before(-1), list.content)
  view.dispatch(tr.setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

/**
 * The items of a list that comes to the beginning of one stand above it, and in the place of an empty one. To-dos keep their ticks among
 * points, and a new list within an item becomes what is pasted.
 */
function addItems({ view }: Editor, { firstChild: given, childCount }: Fragment): boolean {
  const { selection, tr } = view.state
  const { $from } = selection
  const outer = findItems($from)
  if (!selection.empty || $from.parentOffset > 0 || childCount !== 1 || !isList(given) || !outer) return false
  const isEmpty = $from.parent.childCount === 0
  // What is below an empty item is below the last one then.
  const below = isEmpty ? $from.node(-1).content.cut(2) : Fragment.empty
  const isNew = isEmpty && outer.childCount === 1
  const list = becomeLike(isNew || given.type.name === 'taskList' ? given : outer, given)
  // Those that other programs copy may be empty, without even a text.
  const filled = list.children.map(({ type, attrs, content }) => type.createAndFill(attrs, content)!)
  const last = filled.pop()!
  const items = Fragment.from([...filled, last.copy(last.content.append(below))])
  const [start, end] = [$from.before(-1), isEmpty ? $from.after(-1) : $from.before(-1)]
  let place = start
  if (list.type === outer.type) tr.replaceWith(start, end, items)
  else {
    const isThere = [$from.index(-2) > 0, !isEmpty || $from.index(-2) < outer.childCount - 1]
    const [before, after] = isThere.map((hasItems) => (hasItems ? [outer.copy()] : []))
    const lists = Fragment.from([...before!, list.copy(items), ...after!])
    const slice = new Slice(lists, before!.length, after!.length)
    tr.replace(start - 1 + before!.length, end + 1 - after!.length, slice)
    place += before!.length * 2
  }
  tr.setSelection(Selection.near(tr.doc.resolve(place + items.size - below.size - 1), -1))
  view.dispatch(tr.setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

/** Blocks that come to the beginning of a line stand above it: joined to them a heading would be none any more. */
function insertAbove({ view }: Editor, copied: Slice): boolean {
  const { selection, tr } = view.state
  const { $from } = selection
  const { content, openEnd } = copied
  const wholeLines = takeWholeLines(copied)
  const hasText = !!wholeLines || $from.parent.childCount > 0
  const isAtStart = selection.empty && $from.depth === 1 && $from.parentOffset === 0 && hasText
  const isBlock = !!wholeLines || content.childCount > 1 || copied.openStart + openEnd === 0
  if (!isAtStart || !isBlock || !content.firstChild?.isBlock) return false
  const place = $from.before()
  // Closed at its start: the first item of a list would be a paragraph.
  tr.replace(place, place, new Slice(wholeLines ?? content, 0, wholeLines ? 0 : openEnd))
  const next = !!wholeLines || isClosed(copied) ? 1 : -1
  tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(place)), next))
  // The items of a list go on counting.
  const { nodeBefore, nodeAfter } = tr.doc.resolve(place)
  if (nodeBefore?.type.name.endsWith('List') && nodeBefore.type === nodeAfter?.type) tr.join(place)
  view.dispatch(tr.setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

/** Whether it ends with a table or code, where nobody wants to go on writing, or a formula, which the next letter would replace. */
function isClosed({ content: { lastChild }, openEnd }: Slice): boolean {
  if (openEnd > 0 || !lastChild?.isBlock) return false
  return lastChild.isAtom || lastChild.type.name === 'table' || !!lastChild.type.spec.code
}

/** Some cells of a table are a table of their own where there is none. */
function closeTable(copied: Slice, { nodes: { table, tableRow } }: Schema): Slice {
  const cells = isClosed(copied) ? null : findCells(copied)
  if (!cells || cells.width * cells.height === 1) return copied
  const rows = cells.rows.map((row) => tableRow!.create(null, row))
  return new Slice(Fragment.from(table!.create(null, rows)), 0, 0)
}

/** The line below takes the cursor, and what stands behind it. */
function insertWithLine(editor: Editor, { content, openStart }: Slice): boolean {
  insert(editor, new Slice(content.addToEnd(editor.schema.nodes.paragraph!.create()), openStart, 1))
  // Where the line was there before, Chromium would go on drawing the cursor at its old place, above the table.
  const cursor = document.getSelection()
  const { focusNode, focusOffset } = cursor ?? {}
  cursor?.removeAllRanges()
  if (focusNode) cursor?.collapse(focusNode, focusOffset)
  return true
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

function insertMarkdown(editor: Editor, text: string): boolean {
  const { $from } = editor.state.selection
  const isWithin = $from.parentOffset > 0 && $from.parent.childCount > 0
  const written = new NoteText(readAnswer(text), editor.schema).doc.content
  const { content: children } = keepFootnotesApart(editor, writeProperties(editor, written))
  // The paragraph to go on in is there already, and other programs part theirs by any number of lines.
  const filled = children.filter((block) => block.childCount > 0 || !block.isTextblock)
  const blocks = filled.length > 0 ? filled : children.slice(0, 1)
  if (isInTable(editor.state) && (blocks.length > 1 || blocks[0]?.type.name !== 'paragraph')) {
    return insert(editor, new Slice(Fragment.from(toLines(blocks, editor.schema)), 0, 0))
  }
  if (!isWithin || /[\r\n]/.test(text)) {
    // Paragraphs at the ends go on with what stands there, and who writes on does so in the last item of a list.
    const start = blocks[0]?.type.name === 'paragraph' ? 1 : 0
    const last = blocks.at(-1)
    const isAtEnd = $from.parentOffset === $from.parent.content.size
    const goesOn = last?.type.name === 'paragraph' || (isList(last) && isAtEnd)
    const content = Fragment.from(blocks)
    const slice = new Slice(content, start, goesOn ? Slice.maxOpen(content).openEnd : 0)
    return (
      addItems(editor, content) ||
      insertAbove(editor, slice) ||
      (isClosed(slice) ? insertWithLine : insert)(editor, slice)
    )
  }
  const inline = pickInlinePasteContent(blocks)
  if (!inline) return insertText(editor, text)
  const blank = (part: RegExp) => {
    const found = part.exec(text)![0]
    return found ? Fragment.from(editor.schema.text(found)) : Fragment.empty
  }
  return insert(editor, new Slice(blank(/^\s*/).append(inline).append(blank(/\s*$/)), 0, 0))
}

/**
 * An answer that is copied whole comes as its model wrote it. The editor keeps its lines by itself. Mails and PDF files have signs for
 * the items of a list.
 */
const readAnswer = (text: string): string =>
  processLatexBrackets(beginBlocks(mendMarkdown(text.replaceAll(/^([ \t]*)[•●▪◦‣][ \t]+/gm, '$1- '))))

/** A table has room for lines of text alone. */
function toLines(blocks: readonly Node[], { nodes: { blockMath, inlineMath } }: Schema): Node[] {
  const lines: Node[] = []
  const add = (node: Node) => {
    if (node.isInline) return void lines.push(node)
    if (node.type === blockMath) return void lines.push(inlineMath!.create(node.attrs))
    if (!node.isTextblock) return node.forEach(add)
    if (lines.length > 0) lines.push(node.type.schema.nodes.hardBreak!.create())
    lines.push(...node.children)
  }
  blocks.forEach(add)
  return lines
}

/** What a line says, when it is no list, heading or the like. */
const pickInlinePasteContent = (blocks: readonly Node[]): Fragment | undefined =>
  blocks.length === 1 && blocks[0]!.type.name === 'paragraph' && blocks[0]!.childCount > 0
    ? blocks[0]!.content
    : undefined

function insert({ view }: Editor, slice: Slice): boolean {
  view.dispatch(view.state.tr.replaceSelection(slice).setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}

function insertText({ view }: Editor, text: string): boolean {
  view.dispatch(view.state.tr.insertText(toLineFeeds(text)).setMeta('uiEvent', 'paste').scrollIntoView())
  return true
}
