import { type AppWindow, createWindow, type MessageEvent, messages, type WindowOptions } from '@runtime'

import { bridgePath } from './pages'
import { placeInMiddle } from './windowBounds'
import { windowColors } from './windowOptions'

/** The only window of its start: services and their windows wait for the next one. */
export function createLoneWindow(width: number, height: number): AppWindow {
  const options: WindowOptions = {
    title: 'Vorelith',
    width,
    height,
    useContentSize: true,
    ...windowColors(),
    webPreferences: { bridge: bridgePath() },
  }
  placeInMiddle(options)
  return createWindow(options)
}

/** Answers on a channel, and the page of this window alone. */
export function answerPageOf(window: AppWindow, channel: string, answer: (value?: unknown) => unknown): void {
  messages.handle(channel, ({ sender }: MessageEvent, value?: unknown) => {
    if (sender !== window.page) throw new Error(`Rejected request from untrusted sender: ${channel}`)
    return answer(value)
  })
}
