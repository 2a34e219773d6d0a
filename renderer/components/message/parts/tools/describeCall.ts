import { getToolNameFromPart, readZentriMeta, type ToolPart } from '@shared/data/message'

/** "read_file" for "mcp__files__read_file", unless the tool says itself how it is called. */
export function getToolLabel(part: ToolPart): string {
  const name = getToolNameFromPart(part)
  return part.title || readZentriMeta(part)?.tool?.name || /^mcp__.+__(.+)$/.exec(name)?.[1] || name
}

const PRIMARY_PARAM_KEYS = 'query path file_path url command pattern name prompt id'.split(' ')

/** The argument that says most about the call, on one line. */
export function getToolSubject({ input }: ToolPart): string {
  if (typeof input !== 'object' || input === null) return ''
  const values = PRIMARY_PARAM_KEYS.map((key) => (input as Record<string, unknown>)[key])
  const subject = values.find((value): value is string => typeof value === 'string' && value.trim() !== '')
  return subject?.trim().replaceAll(/\s+/g, ' ').slice(0, 200) ?? ''
}

const STATUS_TEXT_KEYS = {
  'input-streaming': 'message.tools.streaming',
  'input-available': 'message.tools.invoking',
  'approval-requested': 'message.tools.pending',
  'approval-responded': 'message.tools.invoking',
  'output-available': 'message.tools.completed',
  'output-error': 'message.tools.error',
  'output-denied': 'message.tools.cancelled',
  cancelled: 'message.tools.cancelled',
} as const satisfies Record<ToolPart['state'], string>

export const isToolActive = ({ state }: ToolPart): boolean =>
  state === 'input-streaming' || state === 'input-available' || state === 'approval-responded'

/** `isRunOver`: a call that looks busy was left behind. */
export const getToolStatusKey = (part: ToolPart, isRunOver = false): string =>
  isRunOver && isToolActive(part) ? STATUS_TEXT_KEYS.cancelled : STATUS_TEXT_KEYS[part.state]
