import { ChevronDownIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { useDraftEditor } from '@renderer/components/composer/drafts'
import type { ComposerDraft } from '@renderer/components/composer/document/draft'
import { ComposerSurface } from '@renderer/components/composer/surface/ComposerSurface'
import { Button } from '@renderer/components/kit'
import { AgentSelector } from '@renderer/components/assistants/selector'
import { ConversationGreeting, ConversationStageCenter } from '@renderer/shell/conversation-shell'

/** Not the id of any session. */
const HOME = 'agent-home'
const NO_FILES: readonly string[] = []

interface AgentHomeProps {
  /** What was written goes with the person. */
  onChoose: (agentId: string, draft: ComposerDraft) => Promise<unknown>
}

/** Where there is no session yet: a task can be written, and whoever is chosen gets it. */
export function AgentHome({ onChoose }: AgentHomeProps) {
  const { t } = useTranslation()
  const editor = useDraftEditor(HOME)
  const choose = async (agentId: string) => {
    if (await onChoose(agentId, editor.draft)) editor.clear()
  }
  return (
    <ConversationStageCenter
      placement="home"
      greeting={<ConversationGreeting title={t('agent.session.greeting')} />}
      composer={
        <ComposerSurface
          editor={editor}
          placeholder={t('agent.input.placeholder')}
          supportedExts={NO_FILES}
          sendDisabled
          sendBlockedReason={t('history.records.filter.selectAgent')}
          onSendDraft={() => {}}
          controls={
            <AgentSelector
              value={null}
              side="top"
              onChange={(agentId) => void choose(agentId)}
              trigger={
                <Button variant="ghost" size="sm" className="gap-1.5 px-2 font-normal">
                  {t('history.records.filter.selectAgent')}
                  <ChevronDownIcon aria-hidden size={14} className="text-icon" />
                </Button>
              }
            />
          }
        />
      }
    />
  )
}
