import { type Dispatch, type SetStateAction, useCallback, useEffect } from 'react'

import type { CodeTool } from './toolSpecs'

export type SetTools = Dispatch<SetStateAction<CodeTool[]>>

/** Puts tools into a toolbar's list and takes them out; the list stays in its order. */
export function useToolManager(setTools?: SetTools) {
  const registerTool = useCallback(
    (tool: CodeTool) =>
      setTools?.((tools) =>
        [...tools.filter(({ id }) => id !== tool.id), tool].toSorted((a, b) => b.order - a.order),
      ),
    [setTools],
  )
  const removeTool = useCallback(
    (id: string) => setTools?.((tools) => tools.filter((tool) => tool.id !== id)),
    [setTools],
  )
  return { registerTool, removeTool }
}

/** Keeps a tool in the list as long as it is given; it has to stay the same object until it changes. */
export function useTool(setTools: SetTools | undefined, tool: CodeTool | null): void {
  const { registerTool, removeTool } = useToolManager(setTools)
  useEffect(() => {
    if (!tool) return
    registerTool(tool)
    return () => removeTool(tool.id)
  }, [tool, registerTool, removeTool])
}
