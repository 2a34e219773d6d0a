import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { uuid } from '@renderer/components/kit'
import { takeQuotes } from '@renderer/services/quotes'

import { createComposerTokenNode } from '../document/composerDocument'
import type { ComposerToken } from '../document/composerToken'
import type { ComposerEditor } from '../editor/ComposerEditor'

const createQuoteToken = (text: string, label: string): ComposerToken => ({
  id: `quote:${uuid()}`,
  kind: 'quote',
  label,
  // What is selected with three clicks ends in empty lines.
  promptText: `${text.replaceAll(/^\s*\n|\s+$/g, '').replaceAll(/^/gm, '> ')}\n\n`,
})

/** Text that the user quotes, here or in another window, stands at the cursor. */
export function useQuoteInsertion(editor: ComposerEditor): void {
  const { t } = useTranslation()
  useEffect(
    () =>
      takeQuotes((text) => {
        const token = createComposerTokenNode(createQuoteToken(text, t('chat.input.quotation')))
        // Within a line, it would be no quotation.
        const isWithinLine = /[^\n]$/.test(editor.getText().slice(0, editor.getCursorOffset()))
        editor.insertContent(isWithinLine ? [{ type: 'hardBreak' }, token] : [token])
        editor.focus()
      }),
    [editor, t],
  )
}
