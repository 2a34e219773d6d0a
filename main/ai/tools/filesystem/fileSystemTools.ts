import { deleteTool, editTool, writeTool } from './changeTools'
import { lsTool, readTool } from './readTools'
import { globTool, grepTool } from './searchTools'

/** In the order in which they are listed. */
export const fileSystemTools = [
  globTool,
  lsTool,
  grepTool,
  readTool,
  editTool,
  writeTool,
  deleteTool,
] as const
