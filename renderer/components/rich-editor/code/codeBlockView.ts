import type { NodeViewRenderer } from '@tiptap/core'

import i18n from '@renderer/i18n'

const LANGUAGES_ID = 'note-code-languages'

/** The names that can be chosen; loaded when somebody looks for one. */
async function offerLanguages(): Promise<void> {
  if (document.getElementById(LANGUAGES_ID)) return
  const list = document.createElement('datalist')
  list.id = LANGUAGES_ID
  document.body.append(list)
  const { bundledLanguagesInfo } = await import('shiki/langs')
  list.append(...bundledLanguagesInfo.map(({ id, name }) => new Option(name, id)))
}

/** The code, with its language in the corner. */
export const createCodeBlockView: NodeViewRenderer = ({ node, editor, getPos }) => {
  const dom = document.createElement('div')
  dom.className = 'codeBlockShiki'
  const language = document.createElement('input')
  Object.assign(language, { className: 'code-language', spellcheck: false, autocomplete: 'off' })
  language.setAttribute('list', LANGUAGES_ID)
  language.ariaLabel = language.placeholder = i18n.t('richEditor.code.language')
  const pre = document.createElement('pre')
  pre.spellcheck = false
  const contentDOM = pre.appendChild(document.createElement('code'))
  // Arrows would stop at it on their way through the text.
  const corner = document.createElement('div')
  corner.contentEditable = 'false'
  corner.append(language)
  dom.append(corner, pre)

  const show = ({ attrs }: typeof node) => {
    if (document.activeElement !== language) language.value = String(attrs.language ?? '')
    language.readOnly = !editor.isEditable
  }
  const store = () => {
    const position = getPos()
    const current = position === undefined ? null : editor.state.doc.nodeAt(position)
    const name = language.value.trim().toLowerCase() || null
    if (current?.type !== node.type || current.attrs.language === name) return
    editor.view.dispatch(editor.state.tr.setNodeMarkup(position!, null, { ...current.attrs, language: name }))
  }
  language.addEventListener('focus', () => void offerLanguages())
  language.addEventListener('change', store)
  language.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter' || key === 'Escape') editor.view.focus()
  })
  show(node)
  return {
    dom,
    contentDOM,
    update: (next) => {
      if (next.type !== node.type) return false
      show(next)
      return true
    },
    // The field of its language has its events for itself.
    stopEvent: ({ target }) => target instanceof Node && target !== dom && !pre.contains(target),
    // A cursor beside the code must be led into the text: what is typed there would be seen, but not stored.
    ignoreMutation: ({ type, target }) => type !== 'selection' && !contentDOM.contains(target),
  }
}
