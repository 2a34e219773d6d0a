import { TRANSLATE_PROMPT } from '@shared/ai/prompts'
import { useTranslation } from 'react-i18next'

import { Button, PageSidePanelSection, TextareaInput } from '@renderer/components/kit'
import { SettingHelpText, useLongText } from '@renderer/components/settings'

/** What models are told when they translate. */
export function TranslatePromptField() {
  const { t } = useTranslation()
  const [text, change] = useLongText('feature.translate.model_prompt')
  return (
    <PageSidePanelSection
      title={t('settings.translate.prompt')}
      actions={
        text !== TRANSLATE_PROMPT && (
          <Button variant="ghost" size="sm" onClick={() => change(TRANSLATE_PROMPT)}>
            {t('common.reset')}
          </Button>
        )
      }
    >
      <SettingHelpText>
        {t('settings.translate.prompt_help', { language: '{{target_language}}', text: '{{text}}' })}
      </SettingHelpText>
      <TextareaInput
        aria-label={t('settings.translate.prompt')}
        value={text}
        onValueChange={change}
        className="max-h-80 min-h-32 text-sm"
      />
    </PageSidePanelSection>
  )
}
