import { type Editor, getMarkRange } from '@tiptap/core'

import { toPlainAddress } from '@renderer/services/webAddress'

import { type Anchor, anchorOfSelection } from '../views/anchor'

export interface LinkDialogRequest {
  defaultValue: string
  position: Anchor
  /** An empty address takes the link away. */
  onSubmit: (href: string) => void
  onCancel: () => void
}

/** For the link at the cursor, or a new one around what is selected. */
export function editLink(editor: Editor): void {
  const { selection, schema } = editor.state
  const type = schema.marks.enhancedLink!
  const link = editor.isActive('enhancedLink') ? getMarkRange(selection.$from, type) : undefined
  const { from, to } = link ?? selection
  const detail: LinkDialogRequest = {
    defaultValue: String(editor.getAttributes('enhancedLink').href ?? ''),
    position: anchorOfSelection(editor),
    onSubmit: (address) => {
      const href = completeAddress(toPlainAddress(address))
      const chain = editor.chain().focus().setTextSelection({ from, to })
      if (!href) chain.unsetEnhancedLink().run()
      else if (from < to) chain.setEnhancedLink({ href }).setTextSelection(to).run()
      else {
        const marks = [{ type: 'enhancedLink', attrs: { href } }]
        chain.insertContent({ type: 'text', text: address.trim(), marks }).run()
      }
    },
    onCancel: () => editor.view.focus(),
  }
  window.dispatchEvent(new CustomEvent('openLinkDialog', { detail }))
}

/** "example.com" is meant as a website; "notes/plan.md" and "#part" lead where they say. */
const completeAddress = (address: string): string =>
  /^[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?:[:/?#]|$)/i.test(address) && !/\.md(?:#|$)/i.test(address)
    ? `https://${address}`
    : address
