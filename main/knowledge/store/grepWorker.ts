import { parentPort, workerData } from 'node:worker_threads'

import { scanConceptMatches } from './grep.ts'

export interface GrepOrder {
  text: string
  pattern: RegExp
  limit: number
}

// One search, and its end: a pattern may keep a thread busy for ever.
const { text, pattern, limit } = workerData as GrepOrder
parentPort!.postMessage(scanConceptMatches(text, pattern, limit))
