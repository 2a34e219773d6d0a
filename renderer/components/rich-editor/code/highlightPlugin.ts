import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'

import { uuid } from '../../kit'
import { shikiStreamService } from '../../message/code/highlight/ShikiStreamService'
import type { TokenLine } from '../../message/code/highlight/types'

const SKIP_HIGHLIGHTING_LANGUAGES = new Set(['text', 'plain', 'plaintext', 'txt', ''])
/** After the last letter. */
const PAUSE_MS = 150
/** Blocks this far from sight are coloured, too. */
const NEAR = 600

interface Coloured {
  position: number
  node: Node
  lines: readonly TokenLine[]
}

const key = new PluginKey<DecorationSet>('codeBlockColours')

/**
 * Colours the code that is in sight. Another thread reads it when the user pauses, so that a letter never waits for its
 * colour.
 */
export function createHighlightPlugin(typeName: string, theme: () => string): Plugin {
  return new Plugin<DecorationSet>({
    key,
    state: {
      init: () => DecorationSet.empty,
      apply: (tr, set, _, { doc }) => {
        const coloured = tr.getMeta(key) as Coloured[] | undefined
        let next = tr.docChanged ? set.map(tr.mapping, doc) : set
        for (const { position, node, lines } of coloured ?? []) {
          next = next
            .remove(next.find(position, position + node.nodeSize))
            .add(doc, getDecorations(position + 1, lines))
        }
        return next
      },
    },
    props: { decorations: (state) => key.getState(state) },
    view: (view) => new Colourist(view, typeName, theme),
  })
}

function getDecorations(start: number, lines: readonly TokenLine[]): Decoration[] {
  const decorations: Decoration[] = []
  let position = start
  for (const line of lines) {
    for (const { content, color } of line) {
      const end = position + content.length
      if (color && content.trim())
        decorations.push(Decoration.inline(position, end, { style: `color: ${color}` }))
      position = end
    }
    position++
  }
  return decorations
}

class Colourist {
  /** Which node was coloured in which theme. */
  readonly #done = new WeakMap<Node, string>()
  readonly #caller = uuid()
  #timer: ReturnType<typeof setTimeout> | undefined
  #isBusy = false

  constructor(
    readonly view: EditorView,
    readonly typeName: string,
    readonly theme: () => string,
  ) {
    document.addEventListener('scroll', this.#plan, { capture: true, passive: true })
    this.#plan()
  }

  update = (): void => this.#plan()

  destroy(): void {
    document.removeEventListener('scroll', this.#plan, { capture: true })
    clearTimeout(this.#timer)
    shikiStreamService.cleanupTokenizers(this.#caller)
  }

  #plan = (): void => {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => void this.#colour(), PAUSE_MS)
  }

  async #colour(): Promise<void> {
    if (this.#isBusy || this.view.isDestroyed) return
    const theme = this.theme()
    const waiting = this.#findWaiting(theme)
    if (waiting.length === 0) return
    this.#isBusy = true
    const found = new Map<Node, readonly TokenLine[]>()
    for (const node of waiting) {
      const language = String(node.attrs.language ?? '')
      const isPlain = SKIP_HIGHLIGHTING_LANGUAGES.has(language) || !node.textContent
      // All lines at once: the block may be another one than last time.
      shikiStreamService.cleanupTokenizers(this.#caller)
      const { lines } = isPlain
        ? { lines: [] }
        : await shikiStreamService.highlightStreamingCode(node.textContent, language, theme, this.#caller)
      found.set(node, lines)
      this.#done.set(node, theme)
    }
    this.#isBusy = false
    if (!this.view.isDestroyed) this.#show(found)
  }

  #show(found: ReadonlyMap<Node, readonly TokenLine[]>): void {
    const coloured: Coloured[] = []
    this.view.state.doc.descendants((node, position) => {
      const lines = found.get(node)
      if (lines) coloured.push({ position, node, lines })
      return !node.isTextblock
    })
    this.view.dispatch(this.view.state.tr.setMeta(key, coloured).setMeta('addToHistory', false))
  }

  #findWaiting(theme: string): Node[] {
    const waiting: Node[] = []
    this.view.state.doc.descendants((node, position) => {
      if (node.type.name === this.typeName && this.#done.get(node) !== theme && this.#isNear(position)) {
        waiting.push(node)
      }
      return !node.isTextblock
    })
    return waiting
  }

  #isNear(position: number): boolean {
    const element = this.view.nodeDOM(position)
    if (!(element instanceof HTMLElement)) return false
    const { top, bottom, height } = element.getBoundingClientRect()
    return height > 0 && bottom > -NEAR && top < innerHeight + NEAR
  }
}
