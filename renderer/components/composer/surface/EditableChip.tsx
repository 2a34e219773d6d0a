import { useTranslation } from 'react-i18next'

import { Button, toast } from '@renderer/components/kit'
import { tellFailure } from '@renderer/services/tellFailure'

import type { ComposerAttachment } from '../attachments/attachment'
import { createPastedContent } from '../clipboard/paste'
import type { ComposerChip, ComposerEditor } from '../editor/ComposerEditor'
import { COMPOSER_INPUT_MAX_LENGTH } from '../tokenPolicy'
import { ComposerTokenView } from '../tokens/ComposerTokenView'
import { PromptVariableField } from './PromptVariableField'

interface EditableChipProps {
  editor: ComposerEditor
  chip: ComposerChip
}

/** A token in the text that is being written. */
export function EditableChip({ editor, chip }: EditableChipProps) {
  const { t } = useTranslation()
  const { token, isSelected } = chip
  if (token.kind === 'promptVariable') {
    return <PromptVariableField editor={editor} chip={chip} />
  }
  return (
    <ComposerTokenView
      token={token}
      selected={isSelected}
      className={editor.isAwaited(token) ? 'animate-pulse' : undefined}
      onRemove={() => editor.removeChip(chip)}
      removeLabel={t('chat.input.remove_token', { name: token.label })}
      secondaryAction={<PasteAsTextButton editor={editor} chip={chip} />}
    />
  )
}

/** Of a pasted text that has become a file. */
function PasteAsTextButton({ editor, chip }: EditableChipProps) {
  const { t } = useTranslation()
  const paste = async () => {
    try {
      const text = await window.api.fs.readText((chip.token.payload as ComposerAttachment).path)
      if (text.length > editor.getRoom()) {
        const max = COMPOSER_INPUT_MAX_LENGTH
        return void toast.warning(t('chat.input.paste_text_too_long', { max }))
      }
      editor.replaceChip(chip, createPastedContent(text))
    } catch (error) {
      tellFailure(error, 'chat.input.file_error') // The file stays attached.
    }
  }
  return (
    <Button variant="ghost" size="sm" disabled={editor.isAwaited(chip.token)} onClick={() => void paste()}>
      {t('chat.input.paste_text_file')}
    </Button>
  )
}
