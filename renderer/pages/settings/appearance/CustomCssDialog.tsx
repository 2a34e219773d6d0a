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
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { tryStyles } from '@renderer/shell/theme/tryStyles'

/** The button that opens the person's own style sheet. */
export function CustomCssDialog() {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <Dialog open={isOpen} onOpenChange={setIsOpen}>
      <DialogTrigger asChild>
        <Button size="sm" variant="outline">
          {t('common.edit')}
        </Button>
      </DialogTrigger>
      <DialogContent size="xl" closeOnOverlayClick={false}>
        <DialogHeader>
          <DialogTitle>{t('settings.appearance.css')}</DialogTitle>
          <DialogDescription>{t('settings.appearance.css_help')}</DialogDescription>
        </DialogHeader>
        <CssForm onClose={() => setIsOpen(false)} />
      </DialogContent>
    </Dialog>
  )
}

function CssForm({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const [css, store] = useSetting('ui.custom_css')
  const [{ draft }, setValues] = useFormDraft('css', { draft: css })
  const [start] = useState(draft)
  const save = async () => {
    const isHarmless = draft === css || draft.trim() === ''
    if ((isHarmless || (await tryStyles(draft))) && (await store(draft))) onClose()
  }
  return (
    <>
      <UnsavedInput when={draft !== css} />
      <CodeEditor
        aria-label={t('settings.appearance.css')}
        language="css"
        value={start}
        onChange={(next) => setValues({ draft: next })}
        height="min(24rem, 50vh)"
        options={{ lineNumbers: true, keymap: true }}
        className="overflow-hidden rounded-lg border"
      />
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button onClick={() => void save()}>{t('common.save')}</Button>
      </DialogFooter>
    </>
  )
}
