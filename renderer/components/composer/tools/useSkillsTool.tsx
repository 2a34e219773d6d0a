import type { LocalSkill } from '@shared/ipc/skills'
import { SettingsIcon, ToolCaseIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useQuery } from '@renderer/hooks/dataApi'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'

import type { ComposerToken } from '../document/composerToken'
import type { ComposerTool } from '../panel/items'
import { agentComposerTokenId } from '../tokenPolicy'

interface SkillsToolOptions {
  agentId: string
  /** The folder of the session, which may bring skills of its own. */
  workdir: string
}

/** What the agent has learned, to be named in a message: each skill is a token in its text. */
export function useSkillsTool({ agentId, workdir }: SkillsToolOptions): {
  tool: ComposerTool
  /** By the name of its folder, or its own. */
  resolveSkill: (name: string) => ComposerToken | undefined
} {
  const { t } = useTranslation()
  const { data: library } = useQuery('/skills', { query: { agentId } })
  const { data: local = NONE } = useIpcQuery('skill.list_local', { workdir })
  return useMemo(() => {
    const own = (library ?? [])
      .filter(({ isEnabled }) => isEnabled)
      .map(({ name, description, folderName }) => ({ name, description, filename: folderName }))
    const skills = [
      ...own,
      ...local.filter(({ filename }) => !own.some((skill) => skill.filename === filename)),
    ]
    const toToken = ({ name, filename }: Pick<LocalSkill, 'name' | 'filename'>): ComposerToken => ({
      id: agentComposerTokenId.skill({ id: filename, name }),
      kind: 'skill',
      label: name,
      promptText: `Use the skill "${filename}".`,
    })
    const label = t('plugins.skills')
    const tool: ComposerTool = {
      id: 'skills',
      label,
      icon: <ToolCaseIcon aria-hidden />,
      description: skills.length === 0 ? t('agent.input.no_skills') : undefined,
      items: [
        ...skills.map((skill): ComposerTool => ({
          id: toToken(skill).id,
          label: skill.name,
          description: skill.description ?? undefined,
          icon: <ToolCaseIcon aria-hidden />,
          suffix: label,
          searchAliases: [label],
          run: ({ editor }) => editor.insertToken(toToken(skill)),
        })),
        {
          id: 'skills:add',
          label: t('library.skill_add.add'),
          icon: <SettingsIcon aria-hidden />,
          isFixedToBottom: true,
          run: () =>
            void EventEmitter.emit(EVENT_NAMES.OPEN_RESOURCE_EDIT_DIALOG, {
              kind: 'agent',
              id: agentId,
              initialTab: 'skills',
            }),
        },
      ],
    }
    const resolveSkill = (name: string) => {
      const skill = skills.find(({ filename, ...named }) => [filename, named.name].includes(name))
      return skill && toToken(skill)
    }
    return { tool, resolveSkill }
  }, [library, local, agentId, t])
}

const NONE: readonly LocalSkill[] = []
