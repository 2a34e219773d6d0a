import { createContext, type ReactNode, use } from 'react'

import { SkeletonSpan } from '@renderer/components/kit'

/** Whether the call around a view is still being written. */
export const ToolStreamingContext = createContext(false)

interface SkeletonValueProps {
  value: ReactNode
  width?: string
}

/** A value, or its place while it may still come. */
export function SkeletonValue({ value, width }: SkeletonValueProps) {
  const isStreaming = use(ToolStreamingContext)
  if (value !== undefined && value !== null && value !== '') return value
  return isStreaming ? <SkeletonSpan width={width} /> : null
}
