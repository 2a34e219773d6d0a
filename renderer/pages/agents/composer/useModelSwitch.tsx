import type { Agent } from '@shared/data/agent'
import type { Model } from '@shared/data/model'
import { reconcileReasoningEffortForModel } from '@shared/data/provider/reconcileForModel'
import { useTranslation } from 'react-i18next'

import { Checkbox, popup } from '@renderer/components/kit'
import { useAgentMutations } from '@renderer/hooks/agents'
import { useSharedCache } from '@renderer/hooks/useCache'

/** Gives an agent another model. In the middle of a session that has a price, so the person is asked. */
export function useModelSwitch(agent: Agent, isNew: boolean) {
  const { t } = useTranslation()
  const { updateAgent } = useAgentMutations()
  const [isUnasked, setIsUnasked] = useSharedCache('agent.model_switch.is_unasked')

  return async (model: Model): Promise<void> => {
    if (model.id === agent.model) return
    let isLastQuestion = false
    if (!isNew && !isUnasked) {
      const isSure = await popup.confirm({
        title: t('agent.model_switch.title', { model: model.name }),
        content: (
          <div className="flex flex-col gap-3">
            <p>{t('agent.model_switch.content', { agent: agent.name })}</p>
            <label className="flex items-center gap-2">
              <Checkbox onCheckedChange={(isChecked) => (isLastQuestion = isChecked === true)} />
              {t('agent.model_switch.skip')}
            </label>
          </div>
        ),
        okText: t('agent.model_switch.confirm'),
      })
      if (!isSure) return
    }
    const effort = reconcileReasoningEffortForModel(model, agent.configuration?.reasoning_effort)
    await updateAgent(agent.id, { model: model.id, ...(effort && { configuration: effort }) })
    if (isLastQuestion) setIsUnasked(true)
  }
}
