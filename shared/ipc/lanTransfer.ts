import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** A device on the same network that accepts backups. */
const lanPeerSchema = z.object({
  id: z.string(),
  name: z.string(),
  host: z.string(),
  fqdn: z.string(),
  port: z.number(),
  type: z.string(),
  protocol: z.string(),
  addresses: z.array(z.string()),
  txt: z.record(z.string(), z.string()).optional(),
  updatedAt: z.number(),
})
export type LanPeer = z.infer<typeof lanPeerSchema>

const fileCompleteSchema = z.object({
  type: z.literal('file_complete'),
  transferId: z.string(),
  success: z.boolean(),
  /** Path of the file on the other device. */
  filePath: z.string().optional(),
  error: z.string().optional(),
})
export type LanFileComplete = z.infer<typeof fileCompleteSchema>

export const lanTransferRoutes = {
  /** Clears the list of devices and searches again. */
  'lan_transfer.start_scan': defineRoute({ input: nothing, output: nothing }),
  'lan_transfer.stop_scan': defineRoute({ input: nothing, output: nothing }),
  'lan_transfer.connect': defineRoute({
    input: z.object({
      peerId: z.string(),
      /** Code that the other device shows. Nothing is sent with a wrong one. */
      pairingCode: z.string(),
      timeoutMs: z.number().positive().optional(),
    }),
    output: z.object({
      type: z.literal('handshake_ack'),
      accepted: z.boolean(),
      message: z.string().optional(),
    }),
  }),
  'lan_transfer.disconnect': defineRoute({ input: nothing, output: nothing }),
  'lan_transfer.send_file': defineRoute({
    input: z.object({ filePath: z.string() }),
    output: fileCompleteSchema,
  }),
  'lan_transfer.cancel': defineRoute({ input: nothing, output: nothing }),
  /** Creates the archive to send; the caller deletes it afterwards. */
  'lan_transfer.create_backup': defineRoute({ input: nothing, output: z.object({ path: z.string() }) }),
  /** Returns false when the file does not exist, or is not one of these archives. */
  'lan_transfer.delete_backup': defineRoute({ input: z.object({ path: z.string() }), output: z.boolean() }),
}

export interface LanTransferState {
  peers: LanPeer[]
  lastUpdatedAt?: number
  lastError?: string
}

export type LanTransferEvent = { timestamp: number } & (
  | { type: 'ping_sent'; payload: string }
  | { type: 'pong'; payload: unknown; received: unknown }
  | { type: 'error'; message: string }
  | { type: 'socket_closed'; reason: 'connection_closed' }
  | {
      type: 'file_transfer_progress'
      transferId: string
      fileName: string
      bytesSent: number
      totalBytes: number
      chunkIndex: number
      totalChunks: number
      /** In percent. */
      progress: number
      /** In bytes a second. */
      speed: number
    }
  | {
      type: 'file_transfer_complete'
      transferId: string
      fileName: string
      success: boolean
      filePath?: string
      error?: string
    }
)

export interface LanTransferEvents {
  'lan_transfer.state_changed': LanTransferState
  'lan_transfer.event': LanTransferEvent
}
