import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  createPopup,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogTitle,
  Input,
  type PopupComponentProps,
} from '../kit'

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
    <Dialog open={open} onOpenChange={(next) => next || resolve(null)}>
      <DialogContent closeOnOverlayClick={false} aria-describedby={tip && 'rename-tip'}>
        <DialogTitle>{title}</DialogTitle>
        <form
          className="flex flex-col gap-4"
          onSubmit={(event) => {
            event.preventDefault()
            resolve(text.trim() || null)
          }}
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
          <DialogFooter>
            <Button type="button" variant="outline" onClick={() => resolve(null)}>
              {t('common.cancel')}
            </Button>
            <Button type="submit">{t('common.confirm')}</Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/** Asks for another name; null when it shall stay. */
export const RenamePopup = createPopup(RenameDialog, { dismissResult: null })
