import type { StreamAcknowledgement } from '@shared/ipc/aiStream'

import i18n from '@renderer/i18n'

type BlockedTurn = Extract<StreamAcknowledgement, { mode: 'blocked' }>

const KEY_BY_REASON: Readonly<Record<string, string>> = {
  paused: 'chat.input.blocked.paused',
  'agent-session-workspace': 'chat.input.blocked.agent_session_workspace',
}

/** Why a turn was refused, in words for the user. */
export function getBlockedTurnMessage({ reason, message }: BlockedTurn): string {
  return message || i18n.t(KEY_BY_REASON[reason] ?? 'chat.input.blocked.other')
}
