import { parentPort, receiveMessageOnPort } from 'node:worker_threads'

import { END } from './endThread.ts'

/** For threads that `endThread` ends: they import this before everything else. */
parentPort!.on('message', (message) => message === END && process.exit())

/** For work without a pause, between two of its steps. The thread must get no other messages. */
export const endIfAsked = (): void => {
  if (receiveMessageOnPort(parentPort!)) process.exit()
}
