import { BookOpenIcon } from 'lucide-react'
import { useEffect, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'

import type { ComposerToken } from '../document/composerToken'
import type { ComposerEditor } from '../editor/ComposerEditor'
import { useComposer } from '../editor/ComposerField'
import type { ComposerTool } from '../panel/items'
import { chatComposerTokenId } from '../tokenPolicy'

interface KnowledgeToolOptions {
  editor: ComposerEditor
  /** The bases of the assistant or agent; none means that any may be chosen. */
  configuredIds?: readonly string[]
  /** The model can call tools. */
  isAvailable: boolean
}

/** The knowledge bases that the next message may search: each is a token in its text. */
export function useKnowledgeTool({ editor, configuredIds, isAvailable }: KnowledgeToolOptions): {
  tool: ComposerTool
  /** By name or id. */
  resolveKnowledgeBase: (name: string) => ComposerToken | undefined
} {
  const { t } = useTranslation()
  const { data, isRefreshing } = useQuery('/knowledge-bases', { query: { limit: 100 } })
  const tokens = useComposer(editor, (field) => field.tokens)
  useEffect(() => {
    if (!data || isRefreshing) return
    // A base may get another name while the message waits, or be deleted.
    const names = new Map(data.items.map((base) => [chatComposerTokenId.knowledge(base), base.name]))
    for (const { id, kind, label } of tokens) {
      const name = names.get(id)
      if (name !== undefined) {
        if (name !== label) editor.updateToken(id, { label: name })
      } else if (kind === 'knowledge' && data.items.length === data.total) {
        editor.removeTokens((token) => token.id === id)
      }
    }
  }, [data, isRefreshing, tokens, editor])
  return useMemo(() => {
    const bases = (data?.items ?? []).filter(
      ({ id, status }) => status === 'completed' && (!configuredIds?.length || configuredIds.includes(id)),
    )
    const toToken = (base: { id: string; name: string }): ComposerToken => ({
      id: chatComposerTokenId.knowledge(base),
      kind: 'knowledge',
      label: base.name,
    })
    const chosen = new Set(tokens.map(({ id }) => id))
    const tool: ComposerTool = {
      id: 'knowledge-base',
      label: t('chat.input.knowledge_base'),
      searchAliases: ['knowledge base'],
      icon: <BookOpenIcon aria-hidden />,
      isDisabled: !isAvailable || bases.length === 0 || tokens.some(({ kind }) => kind === 'file'),
      disabledReason: isAvailable
        ? data?.items.length === 0
          ? t('knowledge.empty')
          : undefined
        : t('chat.input.knowledge_base_unavailable'),
      items: bases.map((base) => {
        const token = toToken(base)
        const isActive = chosen.has(token.id)
        return {
          id: token.id,
          label: base.name,
          isActive,
          keepsPanelOpen: true,
          run: () =>
            isActive ? editor.removeTokens(({ id }) => id === token.id) : editor.insertToken(token),
        }
      }),
    }
    const resolveKnowledgeBase = (name: string) => {
      const base = bases.find((candidate) => [candidate.id, candidate.name].includes(name))
      return base && toToken(base)
    }
    return { tool, resolveKnowledgeBase }
  }, [data, configuredIds, isAvailable, tokens, editor, t])
}
