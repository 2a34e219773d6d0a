import { withoutSourceMarks } from '@shared/markdown/sourceMarks'
import { MessageSquareIcon, MousePointerClickIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import type { ComposerToken } from '@renderer/components/composer/document/composerToken'
import type { ComposerEditor } from '@renderer/components/composer/editor/ComposerEditor'
import type { ComposerMenu, ComposerTool } from '@renderer/components/composer/panel/items'
import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { tellFailure } from '@renderer/services/tellFailure'

import { getAgentSessionMessagesForExport } from '../export/agentSessions'
import { getMainTextContent } from '../export/messageMarkdown'
import { getTopicMessagesForExport } from '../export/saveMarkdown'
import { buildEntityReferencePromptText } from './transcript'

type EntityType = 'topic' | 'session'

interface ReferenceHit {
  id: string
  title: string
  subtitle?: string
  agentId: string | null
}

const MOST_LISTED = 50
const MOST_RESULTS = 20
const MOST_MESSAGES = 50
/** Less says nothing. */
const LEAST_ROOM = 200

/** "@" names another conversation, and the model reads the end of it. `excludeId`: the one that is written in. */
export function useReferenceMenu(
  editor: ComposerEditor,
  entityType: EntityType,
  excludeId: string,
): readonly ComposerMenu[] {
  const { t } = useTranslation()
  return useMemo(() => {
    const isTopic = entityType === 'topic'
    const icon = isTopic ? <MessageSquareIcon aria-hidden /> : <MousePointerClickIcon aria-hidden />
    const untitled = isTopic ? t('chat.conversation.new') : t('agent.session.new')
    const toTool = (hit: ReferenceHit): ComposerTool => {
      const label = hit.title.trim() || untitled
      const token: ComposerToken = {
        id: `reference:${entityType}:${hit.id}`,
        kind: 'reference',
        label,
        description: [label, hit.subtitle].filter(Boolean).join(' · '),
        payload: { entityType, id: hit.id, name: label },
      }
      const isThere = editor.tokens.some(({ id }) => id === token.id)
      return {
        id: token.id,
        label,
        description: hit.subtitle,
        icon,
        isDisabled: isThere,
        run: () => addReference(editor, token, entityType, hit),
      }
    }
    const search = async (query: string): Promise<readonly ComposerTool[]> => {
      const hits = (await fetchReferenceHits(entityType, query)).filter(({ id }) => id !== excludeId)
      if (hits.length > 0) return hits.map(toTool)
      const key = `chat.input.reference_panel.${entityType}.no_results` as const
      return [
        {
          id: 'entity-reference:no-results',
          label: t(`${key}.label`),
          description: query ? t(`${key}.description`) : undefined,
          icon,
          isDisabled: true,
        },
      ]
    }
    return [{ trigger: '@', label: t(`chat.input.reference_panel.${entityType}.title`), search }]
  }, [editor, entityType, excludeId, t])
}

/** The token stands at once; the message waits for what the other conversation says. */
function addReference(
  editor: ComposerEditor,
  token: ComposerToken,
  entityType: EntityType,
  hit: ReferenceHit,
): void {
  if (editor.getRoom() < LEAST_ROOM) {
    void toast.error(i18n.t('chat.input.reference_panel.no_room'))
    return
  }
  const settled = readTranscript(entityType, hit)
    .then((entries) => ({
      payload: token.payload,
      promptText: buildEntityReferencePromptText({
        name: token.label,
        entityType,
        entries,
        room: editor.getRoom(),
      }),
    }))
    .catch((error: unknown) => {
      tellFailure(error, 'chat.input.reference_panel.load_failed', 'A conversation could not be read')
      return undefined
    })
  // First, or an earlier failure would take the token away again.
  editor.settleToken(token.id, settled)
  editor.insertToken(token)
}

async function readTranscript(entityType: EntityType, { id, agentId }: ReferenceHit) {
  const messages =
    entityType === 'topic'
      ? await getTopicMessagesForExport(id, { maxMessages: MOST_MESSAGES })
      : await getAgentSessionMessagesForExport({ id, agentId }, { maxMessages: MOST_MESSAGES })
  return messages.map((message) => ({
    role: message.role,
    text: withoutSourceMarks(getMainTextContent(message)),
  }))
}

async function fetchReferenceHits(entityType: EntityType, q: string): Promise<ReferenceHit[]> {
  if (q) {
    const query = { q, types: [entityType], limitPerType: MOST_RESULTS }
    const { groups } = await dataApiService.get('/search/entities', { query })
    return groups.flatMap(({ items }) =>
      items.map(({ id, title, subtitle, target }) => ({
        id,
        title,
        subtitle,
        agentId: 'agentId' in target ? target.agentId : null,
      })),
    )
  }
  const query = { limit: MOST_LISTED }
  const { items } = await (entityType === 'topic'
    ? dataApiService.get('/topics', { query })
    : dataApiService.get('/agent-sessions', { query }))
  return items
    .toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, MOST_RESULTS)
    .map((item) => ({
      id: item.id,
      title: item.name ?? '',
      agentId: 'agentId' in item ? item.agentId : null,
    }))
}
