import { InputRule, textblockTypeInputRule } from '@tiptap/core'
import type { CodeBlockOptions } from '@tiptap/extension-code-block'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

import { getDialect } from '../document/dialect'
import { NoteCodeBlock } from '../nodes'
import { outsideCells } from '../tables/keepOutOfCells'
import { createCodeBlockView } from './codeBlockView'
import { createHighlightPlugin } from './highlightPlugin'

interface CodeBlockShikiOptions extends CodeBlockOptions {
  /** Asked for at each colouring, so that it may change. */
  theme: () => string
}

const SHORTCUT = /^(?:```|~~~)([\w#+.-]+)\s$/

export const CodeBlockShiki = NoteCodeBlock.extend<CodeBlockShikiOptions>({
  addOptions() {
    return {
      ...this.parent!(),
      languageClassPrefix: 'language-',
      theme: () => 'one-light',
      HTMLAttributes: { class: 'codeBlockShiki' },
    }
  },
  addNodeView: () => createCodeBlockView,
  addCommands() {
    const { setCodeBlock, toggleCodeBlock } = this.parent!()
    return {
      setCodeBlock: (attributes) => (props) => writeOut(props.tr) && setCodeBlock!(attributes)(props),
      toggleCodeBlock: (attributes) => (props) => writeOut(props.tr) && toggleCodeBlock!(attributes)(props),
    }
  },
  addInputRules() {
    const getAttributes = (match: RegExpMatchArray) => ({ language: match[1]?.toLowerCase() })
    const rules = [
      ...(this.parent?.() ?? []),
      textblockTypeInputRule({ find: SHORTCUT, type: this.type, getAttributes }),
    ]
    return outsideCells(
      rules.map(
        ({ find, handler }) =>
          new InputRule({ find, handler: (props) => (writeOut(props.state.tr) ? handler(props) : null) }),
      ),
    )
  },
  addKeyboardShortcuts() {
    const isInside = () => this.editor.isActive(this.name)
    return {
      Tab: () => isInside() && this.editor.commands.insertContent('  '),
      'Shift-Tab': () => {
        const { selection, tr } = this.editor.state
        const start = selection.from - readLineBefore(this.editor.view).length
        if (!isInside() || !readLineBefore(this.editor.view).startsWith('  ')) return false
        this.editor.view.dispatch(tr.delete(start, start + 2))
        return true
      },
      // The ways out: on its last line, and where it is empty.
      ArrowDown: this.parent?.().ArrowDown ?? (() => false),
      Backspace: this.parent?.().Backspace ?? (() => false),
    }
  },
  addProseMirrorPlugins() {
    const events = new Plugin({
      key: new PluginKey('codeBlockEvents'),
      props: {
        handleKeyDown: (view, event) => {
          if (event.key !== 'Enter' || event.isComposing) return false
          if (view.state.selection.$from.parent.type !== this.type) return false
          const indent = /^[ \t]*/.exec(readLineBefore(view))![0]
          view.dispatch(view.state.tr.insertText(`\n${indent}`).scrollIntoView())
          return true
        },
      },
    })
    return [...(this.parent?.() ?? []), createHighlightPlugin(this.name, this.options.theme), events]
  },
})

/** Code holds text alone: formulas, pictures and the ends of lines stand in it as they are written. */
function writeOut(tr: Transaction): true {
  const { $from, $to } = tr.selection
  const leaves: { node: Node; position: number }[] = []
  tr.doc.nodesBetween($from.start(), $to.end(), (node, position) => {
    if (node.isInline && !node.isText) leaves.push({ node, position })
  })
  for (const { node, position } of leaves.toReversed()) {
    const isBreak = node.type.name.endsWith('Break')
    const text = isBreak
      ? '\n'
      : getDialect().write([node.type.schema.nodes.paragraph!.create(null, node.mark([]))])
    tr.replaceWith(position, position + 1, text ? node.type.schema.text(text) : [])
  }
  return true
}

/** From the last line break to the cursor. */
function readLineBefore({ state }: EditorView): string {
  const { $from } = state.selection
  const before = $from.parent.textBetween(0, $from.parentOffset)
  return before.slice(before.lastIndexOf('\n') + 1)
}
