import { useTranslation } from 'react-i18next'

import { LabelledRule } from './LabelledRule'

/** From here on the agent remembers nothing of what was said before. */
export function ConversationResetBlock() {
  const { t } = useTranslation()
  return (
    <LabelledRule role="separator" data-ui="chat.conversation-reset-block.separator">
      {t('message.conversation_reset')}
    </LabelledRule>
  )
}
