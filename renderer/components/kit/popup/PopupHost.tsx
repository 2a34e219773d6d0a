import { useSyncExternalStore } from 'react'

import { LayerScope } from '../layers'
import { ConfirmPopupItem } from './ConfirmPopupItem'
import { popupService } from './PopupService'

/** Renders the popups that code has opened; mounted once in the root of each window. */
export function PopupHost() {
  const entries = useSyncExternalStore(popupService.subscribe, popupService.getSnapshot)
  return entries.map((entry) => (
    <LayerScope key={entry.instanceId} level={entry.level}>
      {entry.kind === 'confirm' ? (
        <ConfirmPopupItem entry={entry} />
      ) : (
        <entry.Component
          {...entry.props}
          open={entry.open}
          resolve={(result) => popupService.settle(entry.instanceId, result)}
        />
      )}
    </LayerScope>
  ))
}
