import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, CodeEditor, FormDialog, UnsavedInput } from '@renderer/components/kit'
import { useSetting } from '@renderer/components/settings'
import { useFormDraft } from '@renderer/hooks/useFormDraft'
import { tryStyles } from '@renderer/shell/theme/tryStyles'

/** The button that opens the person's own style sheet. */
export function CustomCssDialog() {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <Button size="sm" variant="outline" onClick={() => setIsOpen(true)}>
        {t('common.edit')}
      </Button>
      {isOpen && <CssDialog onClose={() => setIsOpen(false)} />}
    </>
  )
}

function CssDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const [css, store] = useSetting('ui.custom_css')
  const [{ draft }, setValues] = useFormDraft('css', { draft: css })
  const [start] = useState(draft)
  const save = async () => {
    const isHarmless = draft === css || draft.trim() === ''
    if ((isHarmless || (await tryStyles(draft))) && (await store(draft))) onClose()
  }
  return (
    <FormDialog
      size="xl"
      title={t('settings.appearance.css')}
      description={t('settings.appearance.css_help')}
      submitLabel={t('common.save')}
      onSubmit={save}
      onClose={onClose}
    >
      <UnsavedInput when={draft !== css} />
      <CodeEditor
        aria-label={t('settings.appearance.css')}
        autoFocus
        language="css"
        value={start}
        onChange={(next) => setValues({ draft: next })}
        height="min(24rem, 50vh)"
        options={{ lineNumbers: true, keymap: true }}
        className="overflow-hidden rounded-lg border"
      />
    </FormDialog>
  )
}
