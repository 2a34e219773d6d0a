import type { LocalModelKind } from '@shared/data/localModel'
import { useState } from 'react'

import { useLocalModel } from '@renderer/hooks/localModels'

export type Notice = 'downloadFailed' | 'incompleteCache' | 'removeFailed' | 'inUse'

/** The model with what the person must be told about it. */
export function useLocalModelCard(kind: LocalModelKind) {
  const model = useLocalModel(kind)
  const [own, setOwn] = useState<Notice>()
  const { status, errorCode } = model
  const fault = errorCode === 'incomplete_cache' ? 'incompleteCache' : 'downloadFailed'
  return {
    ...model,
    notice: status === 'error' ? fault : own,
    async download() {
      setOwn(undefined)
      await model.download().catch(() => setOwn('downloadFailed'))
    },
    async remove() {
      setOwn(undefined)
      await model.remove().then(
        ({ removed }) => setOwn(removed ? undefined : 'inUse'),
        () => setOwn('removeFailed'),
      )
    },
  }
}
