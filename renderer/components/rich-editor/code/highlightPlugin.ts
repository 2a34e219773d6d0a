import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'

import { uuid } from '../../kit'
import { shikiStreamService } from '../../message/code/highlight/ShikiStreamService'
import type { TokenLine } from '../../message/code/highlight/types'

const SKIP_HIGHLIGHTING_LANGUAGES = new Set(['text', 'plain', 'plaintext', 'txt', ''])
const PAUSE_MS = 150
/** Lines this far from sight are coloured, too. */
const NEAR = 300
/** So many lines get or lose their colours together. */
const STEP = 10

interface Coloured {
  position: number
  node: Node
  lines: readonly TokenLine[]
  /** Which of them are coloured. */
  range: LineRange
}

type LineRange = readonly [from: number, to: number]

const key = new PluginKey<DecorationSet>('codeBlockColours')

/**
 * Colours the code that is in sight. Another thread reads it when the user pauses, so that a letter never waits for its
 * colour. The browser goes through all coloured pieces above the cursor at each letter, so there are no more than needed.
 */
export function createHighlightPlugin(typeName: string, theme: () => string): Plugin {
  return new Plugin<DecorationSet>({
    key,
    state: {
      init: () => DecorationSet.empty,
      apply: (tr, set, _, { doc }) => {
        const coloured = tr.getMeta(key) as Coloured[] | undefined
        let next = tr.docChanged ? set.map(tr.mapping, doc) : set
        for (const block of coloured ?? []) {
          next = next
            .remove(next.find(block.position, block.position + block.node.nodeSize))
            .add(doc, getDecorations(block))
        }
        return next
      },
    },
    props: { decorations: (state) => key.getState(state) },
    view: (view) => new Colourist(view, typeName, theme),
  })
}

function getDecorations({ position: start, lines, range: [from, to] }: Coloured): Decoration[] {
  const decorations: Decoration[] = []
  let position = start + 1
  for (const [index, line] of lines.slice(0, to).entries()) {
    for (const { content, color } of line) {
      const end = position + content.length
      if (index >= from && color && content.trim())
        decorations.push(Decoration.inline(position, end, { style: `color: ${color}` }))
      position = end
    }
    position++
  }
  return decorations
}

class Colourist {
  /** What the lines of a node are in which theme. */
  readonly #read = new WeakMap<Node, { theme: string; lines: readonly TokenLine[] }>()
  readonly #shown = new WeakMap<Node, string>()
  readonly #caller = uuid()
  #timer: ReturnType<typeof setTimeout> | undefined
  #isBusy = false

  constructor(
    readonly view: EditorView,
    readonly typeName: string,
    readonly theme: () => string,
  ) {
    document.addEventListener('scroll', this.#follow, { capture: true, passive: true })
    this.#follow()
  }

  /** After the last letter. */
  update = (): void => {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#follow()
  }

  destroy(): void {
    document.removeEventListener('scroll', this.#follow, { capture: true })
    clearTimeout(this.#timer)
    shikiStreamService.cleanupTokenizers(this.#caller)
  }

  #follow = (): void => {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      void this.#colour()
    }, PAUSE_MS)
  }

  async #colour(): Promise<void> {
    if (this.#isBusy || this.view.isDestroyed) return
    const theme = this.theme()
    const waiting = this.#findWaiting(theme)
    if (waiting.size === 0) return
    this.#isBusy = true
    for (const node of waiting.keys()) {
      if (this.#read.get(node)?.theme !== theme)
        this.#read.set(node, { theme, lines: await this.#readLines(node, theme) })
    }
    this.#isBusy = false
    if (!this.view.isDestroyed) this.#show(theme, waiting)
  }

  async #readLines(node: Node, theme: string): Promise<readonly TokenLine[]> {
    const language = String(node.attrs.language ?? '')
    if (SKIP_HIGHLIGHTING_LANGUAGES.has(language) || !node.textContent) return []
    // All lines at once: the block may be another one than last time.
    shikiStreamService.cleanupTokenizers(this.#caller)
    const { lines } = await shikiStreamService.highlightStreamingCode(
      node.textContent,
      language,
      theme,
      this.#caller,
    )
    return lines
  }

  #show(theme: string, waiting: ReadonlyMap<Node, LineRange>): void {
    const coloured: Coloured[] = []
    this.view.state.doc.descendants((node, position) => {
      const range = waiting.get(node)
      if (range) {
        coloured.push({ position, node, range, lines: this.#read.get(node)!.lines })
        this.#shown.set(node, `${theme} ${range.join()}`)
      }
      return !node.isTextblock
    })
    this.view.dispatch(this.view.state.tr.setMeta(key, coloured).setMeta('addToHistory', false))
  }

  #findWaiting(theme: string): ReadonlyMap<Node, LineRange> {
    const waiting = new Map<Node, LineRange>()
    this.view.state.doc.descendants((node, position) => {
      const range = node.type.name === this.typeName && this.#findNear(node, position)
      if (range && this.#shown.get(node) !== `${theme} ${range.join()}`) waiting.set(node, range)
      return !node.isTextblock
    })
    return waiting
  }

  /** The lines that are in sight or near. */
  #findNear(node: Node, position: number): LineRange | undefined {
    const element = this.view.nodeDOM(position)
    if (!(element instanceof HTMLElement)) return undefined
    const { top, bottom, height } = element.getBoundingClientRect()
    if (height === 0 || bottom < -NEAR || top > innerHeight + NEAR) return undefined
    const count = node.textContent.split('\n').length
    const lineAt = (y: number) => (((y - top) / height) * count) / STEP
    return [Math.max(0, Math.floor(lineAt(-NEAR))) * STEP, Math.ceil(lineAt(innerHeight + NEAR)) * STEP]
  }
}
