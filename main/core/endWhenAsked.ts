import { parentPort, receiveMessageOnPort } from 'node:worker_threads'

import { END } from './endThread.ts'

/** Exits when `endThread` asks for it. Worker threads that it ends import this file before everything else. */
parentPort!.on('message', (message) => message === END && process.exit())

/**
 * Exits if `endThread` has asked for it. For work that never waits, between two of its steps; the thread must get no
 * other messages.
 */
export const endIfAsked = (): void => {
  if (receiveMessageOnPort(parentPort!)) process.exit()
}
