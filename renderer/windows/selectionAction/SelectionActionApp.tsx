import type { SelectionActionInitData } from '@shared/ipc/selection'

import { useWindowInitData } from '@renderer/shell/window/useWindowInitData'

import { AnswerAction } from './AnswerAction'
import { TranslateAction } from './TranslateAction'

/** Does one action with one text. The window may be used again for others. */
export function SelectionActionApp() {
  const initData = useWindowInitData<SelectionActionInitData>()
  if (!initData) return null
  const { actionItem, selectedText, runId } = initData
  const Action = actionItem.isBuiltIn && actionItem.id === 'translate' ? TranslateAction : AnswerAction
  return <Action key={runId} action={actionItem} text={selectedText} />
}
