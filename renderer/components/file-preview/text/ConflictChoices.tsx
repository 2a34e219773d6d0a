import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import type { FileEditSession } from '@renderer/hooks/fileEdit'

/** For a text that another program has changed in its file meanwhile. */
export function ConflictChoices({ session }: { session: FileEditSession }) {
  const { t } = useTranslation()
  return (
    <>
      <Button size="sm" variant="outline" onClick={() => void session.overwrite()}>
        {t('notes.conflict.keep_mine')}
      </Button>
      <Button size="sm" variant="outline" onClick={() => void session.reload()}>
        {t('notes.conflict.take_other')}
      </Button>
    </>
  )
}
