import { useCallback, useState, useSyncExternalStore } from 'react'

import {
  getCachedMessageUiState,
  subscribeMessageUiState,
  updateCachedMessageUiState,
  useMessagePartsScopeId,
} from '@renderer/components/message-list'

type Update = boolean | ((isOpen: boolean) => boolean)

const resolve = (update: Update, isOpen: boolean) => (typeof update === 'function' ? update(isOpen) : update)

/**
 * Whether something in a message is open. Within a message that is remembered under the id, because a long list takes
 * down what is scrolled away; elsewhere it lasts as long as the component.
 */
export function useMessageDisclosureState(
  disclosureId: string | undefined,
  isOpenAtFirst = false,
): [isOpen: boolean, setOpen: (update: Update) => void] {
  const messageId = useMessagePartsScopeId()
  const isRemembered = messageId !== undefined && disclosureId !== undefined
  const [local, setLocal] = useState(isOpenAtFirst)

  const subscribe = useCallback(
    (listener: () => void) => (isRemembered ? subscribeMessageUiState(messageId, listener) : () => {}),
    [isRemembered, messageId],
  )
  const stored = useSyncExternalStore(subscribe, () =>
    isRemembered ? getCachedMessageUiState(messageId).disclosures?.[disclosureId] : undefined,
  )

  const setOpen = useCallback(
    (update: Update) => {
      if (!isRemembered) return setLocal((isOpen) => resolve(update, isOpen))
      updateCachedMessageUiState(messageId, ({ disclosures }) => {
        const isOpen = resolve(update, disclosures?.[disclosureId] ?? isOpenAtFirst)
        return { disclosures: { ...disclosures, [disclosureId]: isOpen } }
      })
    },
    [isRemembered, messageId, disclosureId, isOpenAtFirst],
  )
  return [isRemembered ? (stored ?? isOpenAtFirst) : local, setOpen]
}
