import { GitBranchIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { StatusButton, StatusHeader } from '@renderer/components/composer/surface/StatusHeader'
import { Button } from '@renderer/components/kit'
import { useTopicBranchActions } from '@renderer/conversation/actions/useTopicBranchActions'
import { telling } from '@renderer/services/tellFailure'
import { useRightPanelActions, useRightPanelState } from '@renderer/shell/conversation-shell'

import { BRANCH_PANEL_ID } from '../panelIds'

interface BranchHeaderProps {
  topicId: string
  /** The empty question that waits for its text. */
  messageId: string
  /** The reader goes on writing. */
  onLeave: () => void
}

/** Says that a branch has begun, where the others are, and leads back. */
export function BranchHeader({ topicId, messageId, onLeave }: BranchHeaderProps) {
  const { t } = useTranslation()
  const { deleteReservedBranch } = useTopicBranchActions(topicId)
  const { isActive } = useRightPanelState()
  const { tryOpen } = useRightPanelActions()
  const discard = telling(async () => {
    await deleteReservedBranch(messageId)
    onLeave()
  })
  const showBranches = () => {
    tryOpen(BRANCH_PANEL_ID, { userInitiated: true })
    onLeave()
  }
  return (
    <StatusHeader icon={GitBranchIcon} text={t('chat.message.new.branch.next')}>
      {!isActive(BRANCH_PANEL_ID) && (
        <Button variant="ghost" size="sm" className="h-7" onClick={showBranches}>
          {t('chat.message.flow.title')}
        </Button>
      )}
      <StatusButton
        icon={XIcon}
        label={t('chat.message.new.branch.discard')}
        onClick={() => void discard()}
      />
    </StatusHeader>
  )
}
