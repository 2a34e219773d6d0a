import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  CodeEditor,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  UnsavedInput,
} from '@renderer/components/kit'
import { useSetting } from '@renderer/components/settings'

/** The button that opens the person's own style sheet. */
export function CustomCssDialog() {
  const { t } = useTranslation()
  const [css, store] = useSetting('ui.custom_css')
  const [isOpen, setIsOpen] = useState(false)
  const [draft, setDraft] = useState(css)

  const changeOpen = (open: boolean) => {
    if (open) setDraft(css)
    setIsOpen(open)
  }
  const save = async () => {
    if (await store(draft)) setIsOpen(false)
  }
  return (
    <Dialog open={isOpen} onOpenChange={changeOpen}>
      <DialogTrigger asChild>
        <Button size="sm" variant="outline">
          {t('common.edit')}
        </Button>
      </DialogTrigger>
      <DialogContent size="xl" closeOnOverlayClick={false}>
        <UnsavedInput when={draft !== css} />
        <DialogHeader>
          <DialogTitle>{t('settings.appearance.css')}</DialogTitle>
          <DialogDescription>{t('settings.appearance.css_help')}</DialogDescription>
        </DialogHeader>
        <CodeEditor
          aria-label={t('settings.appearance.css')}
          language="css"
          value={css}
          onChange={setDraft}
          height="min(24rem, 50vh)"
          options={{ lineNumbers: true, keymap: true }}
          className="overflow-hidden rounded-lg border"
        />
        <DialogFooter>
          <Button variant="outline" onClick={() => setIsOpen(false)}>
            {t('common.cancel')}
          </Button>
          <Button onClick={() => void save()}>{t('common.save')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
