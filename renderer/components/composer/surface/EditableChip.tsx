import { useTranslation } from 'react-i18next'

import type { ComposerChip, ComposerEditor } from '../editor/ComposerEditor'
import { ComposerTokenView } from '../tokens/ComposerTokenView'

/** A token in the text that is being written. */
export function EditableChip({ editor, chip }: { editor: ComposerEditor; chip: ComposerChip }) {
  const { t } = useTranslation()
  const { token, isSelected } = chip
  return (
    <ComposerTokenView
      token={token}
      selected={isSelected}
      onRemove={() => editor.removeChip(chip)}
      removeLabel={t('chat.input.remove_token', { name: token.label })}
    />
  )
}
