import { EditorState, type Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import type { TFunction } from 'i18next'

/** Translations of CodeMirror's own texts, also of those for screen readers. */
export const phrases = (t: TFunction): Extension =>
  EditorState.phrases.of({
    Find: t('common.search'),
    Replace: t('code_block.replace'),
    next: t('common.next'),
    previous: t('common.previous'),
    all: t('common.all'),
    'match case': t('chat.message.search.case_sensitive'),
    regexp: t('code_block.regular_expression'),
    'by word': t('chat.message.search.whole_word'),
    replace: t('code_block.replace'),
    'replace all': t('code_block.replace_all'),
    close: t('common.close'),
    'Fold line': t('code_block.collapse'),
    'Unfold line': t('code_block.expand'),
    'folded code': t('code_block.expand'),
    unfold: t('code_block.expand'),
  })

const control = { height: '28px', margin: '3px 6px 3px 0', borderRadius: '6px', fontSize: 'var(--text-xs)' }

/** Styles that make CodeMirror's search panel look like the kit's fields and buttons. */
export const searchPanelLook = EditorView.theme({
  '.cm-panels': { fontFamily: 'var(--font-family)' },
  '.cm-panels-top': { borderBottom: '1px solid var(--border)' },
  '.cm-panels-bottom': { borderTop: '1px solid var(--border)' },
  '.cm-panel.cm-search': { padding: '5px 36px 5px 8px' },
  '.cm-panel.cm-search .cm-textfield': {
    ...control,
    width: '14rem',
    padding: '0 8px',
    border: '1px solid var(--input)',
    backgroundColor: 'var(--field)',
  },
  '.cm-panel.cm-search .cm-button': {
    ...control,
    padding: '0 10px',
    border: '1px solid var(--border)',
    background: 'none',
    '&:hover': { backgroundColor: 'var(--accent)' },
  },
  '.cm-panel.cm-search label': {
    ...control,
    display: 'inline-flex',
    alignItems: 'center',
    gap: '4px',
    verticalAlign: 'middle',
  },
  '.cm-panel.cm-search [type=checkbox]': { margin: '0', accentColor: 'var(--primary)' },
  '.cm-panel.cm-search [name=close]': {
    top: '8px',
    right: '8px',
    width: '24px',
    height: '24px',
    borderRadius: '6px',
    fontSize: '18px',
    lineHeight: '1',
    '&:hover': { backgroundColor: 'var(--accent)' },
  },
})
