/** The folder in which sessions work: one of the user's, or one that was made for a single session ("system"). */
export interface AgentWorkspace {
  id: string
  name: string
  /** Absolute. No two workspaces share one. */
  path: string
  type: 'user' | 'system'
  orderKey: string
  createdAt: string
  updatedAt: string
}
