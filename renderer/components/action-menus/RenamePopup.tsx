import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { createPopup, FormDialog, Input, type PopupComponentProps } from '../kit'

interface RenameProps extends PopupComponentProps<string | null> {
  title: string
  /** Stands below the field. */
  tip?: string
  name: string
}

function RenameDialog({ open, resolve, title, tip, name }: RenameProps) {
  const { t } = useTranslation()
  const [text, setText] = useState(name)
  return (
    <FormDialog
      open={open}
      title={title}
      aria-describedby={tip && 'rename-tip'}
      onSubmit={() => resolve(text.trim() || null)}
      onClose={() => resolve(null)}
    >
      <div className="flex flex-col gap-2">
        <Input
          autoFocus
          aria-label={t('common.name')}
          value={text}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setText(event.target.value)}
        />
        {tip && (
          <p id="rename-tip" className="text-xs text-muted-foreground">
            {tip}
          </p>
        )}
      </div>
    </FormDialog>
  )
}

/** Asks for another name; null when it shall stay. */
export const RenamePopup = createPopup(RenameDialog, { dismissResult: null })
