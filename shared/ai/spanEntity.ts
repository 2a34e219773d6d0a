/** A span of a trace: one operation of a model call. Times are milliseconds since 1970. */
export interface SpanEntity {
  /** 16 hexadecimal digits. */
  id: string
  /** 32 hexadecimal digits; one trace holds all turns of a conversation. */
  traceId: string
  /** "" for a span without parent. */
  parentId: string
  name: string
  startTime: number
  endTime: number | null
  status: 'UNSET' | 'OK' | 'ERROR'
  kind: 'INTERNAL' | 'SERVER' | 'CLIENT' | 'PRODUCER' | 'CONSUMER'
  attributes: Record<string, unknown>
  isEnd: boolean
  events: SpanEvent[]
  links: { context: { traceId: string; spanId: string }; attributes?: Record<string, unknown> }[]
  topicId?: string
  modelName?: string
  usage?: {
    prompt_tokens: number
    completion_tokens: number
    total_tokens: number
    prompt_tokens_details?: Record<string, number>
    completion_tokens_details?: Record<string, number>
  }
}

export interface SpanEvent {
  name: string
  /** Seconds since 1970, and the nanoseconds within the last one. */
  time: [seconds: number, nanoseconds: number]
  attributes: Record<string, unknown>
  droppedAttributesCount: number
}
