import { Outlet } from '@tanstack/react-router'
import { Activity, createContext, type ReactNode, use, useEffect, useRef, useState } from 'react'

import { DialogPortalContainerProvider, PortalContainerProvider } from '@renderer/components/kit'

/** Whether the tab of a router is the active one. */
export const ShownContext = createContext(true)

/**
 * What every tab draws. A hidden one keeps its state and costs nothing: its effects stop. `Activity` stands inside
 * the router, since a router that is hidden itself doesn't follow its history.
 */
export function TabPage() {
  return (
    <Activity mode={use(ShownContext) ? 'visible' : 'hidden'}>
      <TabFrame>
        <Outlet />
      </TabFrame>
    </Activity>
  )
}

/** Menus and dialogs lie in the tab, so that they hide with it. */
function TabFrame({ children }: { children: ReactNode }) {
  const [layers, setLayers] = useState<HTMLElement | null>(null)
  const lastFocus = useRef<HTMLElement>(null)
  useEffect(() => {
    if (lastFocus.current?.isConnected) lastFocus.current.focus({ preventScroll: true })
  }, [])
  return (
    <div
      data-ui="app.tab"
      className="absolute inset-0"
      onFocus={(event) => {
        lastFocus.current = event.target
      }}
    >
      <PortalContainerProvider container={layers}>
        <DialogPortalContainerProvider container={layers}>
          <div className="size-full">{children}</div>
        </DialogPortalContainerProvider>
      </PortalContainerProvider>
      {/* A hidden tab takes its refs back, and an open dialog would be built anew. */}
      <div
        ref={(element) => {
          if (element) setLayers(element)
        }}
      />
    </div>
  )
}
