import { createContext, useContext } from 'react'

/** Whether a page stands in a tab of the main window or in a window of its own. */
export const WindowFrameContext = createContext<{ mode: 'embedded' | 'window' }>({ mode: 'embedded' })

export const useWindowFrame = () => useContext(WindowFrameContext)
