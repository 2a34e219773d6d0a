import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSendKey } from '@renderer/components/composer/sendKey'
import { Button } from '@renderer/components/kit'

interface QuestionEditorProps {
  text: string
  onCancel: () => void
  onSend: (text: string) => void
}

export function QuestionEditor({ text, onCancel, onSend }: QuestionEditorProps) {
  const { t } = useTranslation()
  const isSendKey = useSendKey()
  const [draft, setDraft] = useState(text)
  const send = () => (draft.trim() ? onSend(draft.trim()) : undefined)
  return (
    <form
      className="my-4 flex flex-col gap-2 rounded-2xl bg-secondary p-2"
      onSubmit={(event) => {
        event.preventDefault()
        send()
      }}
    >
      <textarea
        autoFocus
        dir="auto"
        aria-label={t('chat.input.editing')}
        className="field-sizing-content max-h-[50vh] resize-none bg-transparent px-2 py-1 text-base outline-none"
        value={draft}
        onFocus={({ currentTarget }) => currentTarget.setSelectionRange(text.length, text.length)}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.nativeEvent.isComposing) onCancel()
          if (!isSendKey(event.nativeEvent)) return
          event.preventDefault()
          send()
        }}
      />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onCancel} type="button">
          {t('common.cancel')}
        </Button>
        <Button size="sm" type="submit" disabled={!draft.trim()}>
          {t('chat.input.send')}
        </Button>
      </div>
    </form>
  )
}
